/** The page's controls that no screen shows yet, on a page of their own. */

import { type ReactNode, useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { ChoicePicker } from '../../src/page/kit/inputs/choice-picker.tsx'
import { ConfirmDrawer, ModalDialog } from '../../src/page/kit/inputs/dialogs.tsx'
import { Field } from '../../src/page/kit/inputs/field.tsx'
import { selectClickedFigures } from '../../src/page/kit/inputs/focus.ts'
import { FormDrawer } from '../../src/page/kit/inputs/form-drawer.tsx'
import { Icon, type IconName, iconPaths } from '../../src/page/kit/inputs/icon.tsx'
import { MoneyKeypad } from '../../src/page/kit/inputs/money-keypad.tsx'
import { NumberSetting } from '../../src/page/kit/inputs/number-setting.tsx'
import { useForm } from '../../src/page/kit/inputs/use-form.ts'
import { openDoor } from '../../src/page/kit/keys/door.ts'
import { marks } from '../../src/page/kit/keys/marks.ts'
import { scannedText } from '../../src/page/kit/keys/rules/scans.ts'
import { useHoldUntilReady, useKeyHold } from '../../src/page/kit/keys/use-key-hold.ts'
import { useWindowKeys } from '../../src/page/kit/keys/use-window-keys.ts'
import { Changes } from './changes.tsx'
import { later } from './later.ts'
import { StockScreen } from './stock-list.tsx'
import '../../src/page/kit/look/fonts.css'
import '../../src/page/kit/look/tokens.css'
import '../../src/page/kit/look/pieces.css'
import '../../src/page/kit/look/sides.css'
import '../../src/page/kit/look/lists.css'
import '../../src/page/kit/look/tables.css'
import '../../src/page/kit/look/forms.css'

/** Asks who approves, and then for their PIN. Both can be typed before the list of people is there. */
const Approval = ({ onApproved }: { onApproved: (by: string) => void }) => {
  const [people, setPeople] = useState<string[]>([])
  const keyHold = useKeyHold({ escapeGoesThrough: true, ready: people.length > 0 })
  const [typed, setTyped] = useState('')

  useEffect(() => {
    void later().then(() => setPeople(['Ama', 'Kofi']))
  }, [])

  const onKey = async (event: KeyboardEvent) => {
    event.preventDefault()
    if (event.key !== 'Enter') return setTyped(typed + event.key)
    const release = keyHold.hold()
    await later()
    if (typed.slice(1) === '4071') keyHold.handOver(() => onApproved(people[Number(typed[0]) - 1] ?? 'nobody'))
    else {
      flushSync(() => setTyped(''))
      keyHold.replay(release)
    }
  }

  return (
    <ModalDialog className="dialog" labelledBy="approval" onKey={event => void onKey(event)}>
      <h2 id="approval">Who approves?</h2>
      <ul>
        {people.map(name => (
          <li key={name}>{name}</li>
        ))}
      </ul>
      <output>{typed}</output>
    </ModalDialog>
  )
}

const Search = () => {
  const keyHold = useKeyHold()
  const [rows, setRows] = useState<string[] | null>(null)
  const [picked, setPicked] = useState('')
  const holdUntilReady = useHoldUntilReady(keyHold, rows !== null)
  return (
    <>
      <input
        className="field"
        aria-label="Search"
        {...marks({ takesScans: true })}
        onChange={() => void later().then(() => setRows(['Paracetamol']))}
        onKeyDown={event => {
          if (event.key !== 'Enter') return
          if (scannedText() !== null) setPicked(`scanned ${event.currentTarget.value}`)
          else if (!holdUntilReady('Enter')) setPicked(rows?.[0] ?? '')
        }}
      />
      <output aria-label="Picked">{picked}</output>
    </>
  )
}

const Amount = () => {
  const field = useRef<HTMLInputElement>(null)
  const [text, setText] = useState('')
  return (
    <>
      <Field ref={field} label="Amount" inputMode="decimal" value={text} onChange={setText} />
      <MoneyKeypad field={field} text={text} onText={setText} />
    </>
  )
}

const Payout = ({ onPaid, onCancel }: { onPaid: () => void; onCancel: () => void }) => {
  const form = useForm({ reason: '' })
  return (
    <FormDrawer
      form={form}
      title="Pay out cash"
      intro="It leaves the till now."
      confirmLabel="Pay out"
      cancelLabel="Cancel"
      onConfirm={() => form.send(async () => {}, onPaid)}
      onCancel={onCancel}
    >
      <Field label="For what" {...form.box('reason')} />
    </FormDrawer>
  )
}

const Widgets = () => {
  const [open, setOpen] = useState<'question' | 'form' | 'approval' | null>(null)
  const [said, setSaid] = useState('')
  const [pack, setPack] = useState<string | null>(null)
  const [level, setLevel] = useState<number | null>(20)
  useWindowKeys(event => {
    if (event.key === 'F4') setOpen('approval')
  })

  const close = (text: string) => {
    setSaid(text)
    setOpen(null)
  }

  return (
    <main className="centred">
      <section className="card">
        <h1>Widgets</h1>
        <input
          className="field"
          aria-label="Below"
          onKeyDown={event => {
            if (event.key === 'Enter') setOpen('question')
          }}
        />
        <button type="button" className="button" onClick={() => setOpen('form')}>
          Open the form
        </button>
        <output aria-label="Said">{said}</output>
        <ChoicePicker
          label="Pack"
          placeholder="Choose a pack"
          choices={['Ampoule', 'Bandage', 'Bottle', 'Strip'].map(label => ({ value: label.toLowerCase(), label }))}
          value={pack}
          onChange={setPack}
        />
        <Search />
        <NumberSetting
          label="Reorder level"
          unit="tablets"
          help="It is suggested for ordering below this."
          value={level}
          min={1}
          max={1000}
          onSave={async value => {
            if (value === 13) return false
            setLevel(value)
            return true
          }}
          onClear={async () => {
            setLevel(null)
            return true
          }}
        />
        <Amount />
        <p>
          {Object.keys(iconPaths).map(name => (
            <Icon key={name} name={name as IconName} size={28} />
          ))}
        </p>
      </section>
      {open === 'question' && (
        <ConfirmDrawer
          title="There is an ongoing sale. Are you sure?"
          body="Switching staff signs you out and clears the basket."
          confirmLabel="Switch staff"
          cancelLabel="Keep the Sale"
          onConfirm={() => close('confirmed')}
          onCancel={() => close('cancelled')}
        />
      )}
      {open === 'form' && <Payout onPaid={() => close('paid out')} onCancel={() => close('cancelled')} />}
      {open === 'approval' && <Approval onApproved={by => close(`approved by ${by}`)} />}
    </main>
  )
}

openDoor()
selectClickedFigures()
const pages: Record<string, ReactNode> = {
  '': <Widgets />,
  '#list': <StockScreen as="list" />,
  '#pages': <StockScreen as="pages" />,
  '#table': <StockScreen as="table" />,
  '#changes': <Changes />,
}
createRoot(document.getElementById('root') ?? document.body).render(pages[location.hash])
