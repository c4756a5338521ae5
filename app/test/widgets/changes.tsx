/** What is read, typed and changed, against records that answer when the test says so. */
import { useState } from 'react'
import { ChoicesField } from '../../src/page/kit/inputs/choices.tsx'
import { ConfirmDrawer } from '../../src/page/kit/inputs/dialogs.tsx'
import { CheckField, DayField, Field, SelectField } from '../../src/page/kit/inputs/field.tsx'
import { FindBox } from '../../src/page/kit/inputs/find-box.tsx'
import { SideFormDrawer } from '../../src/page/kit/inputs/form-drawer.tsx'
import { refuseForm } from '../../src/page/kit/inputs/sending.ts'
import { SettingLine, useSettings } from '../../src/page/kit/inputs/setting-line.tsx'
import { useForm } from '../../src/page/kit/inputs/use-form.ts'
import { DeedNotice } from '../../src/page/kit/reads/deed-notice.tsx'
import { ReadPlace } from '../../src/page/kit/reads/read-place.tsx'
import { useDeeds } from '../../src/page/kit/reads/use-deeds.ts'
import { useRead, useReadRows } from '../../src/page/kit/reads/use-read.ts'
import { later } from './later.ts'

declare global {
  /** Whether the records can't be reached. */
  var shut: boolean
}
globalThis.shut = false

const answered = async <Answer,>(answer: () => Answer): Promise<Answer> => {
  await later()
  if (globalThis.shut) throw new Error('The records are shut.')
  return answer()
}

let supplier = { name: 'Volta Wholesale', phone: '030 1', notes: '', since: '', pays: 'cash', delivers: false }
let sent: unknown = null

const SupplierForm = ({ onClose }: { onClose: () => void }) => {
  const read = useRead(async () => supplier)
  const form = useForm(read.latest ?? supplier)
  const save = async () => {
    if (form.typed.name.trim() === '') refuseForm('A Supplier has a name.', 'name')
    await answered(() => {
      sent = form.changed
    })
  }
  return (
    <SideFormDrawer
      form={form}
      icon="truck"
      title="Change the Supplier"
      confirmLabel="Save"
      busyLabel="Saving…"
      cancelLabel="Cancel"
      onConfirm={() => form.send(save, onClose)}
      onCancel={onClose}
      beside={
        <button
          type="button"
          className="button"
          onClick={() => {
            supplier = { ...supplier, phone: '030 2' }
            void read.refresh()
          }}
        >
          Another PC changes the phone
        </button>
      }
    >
      <Field label="Name" {...form.box('name')} />
      <Field label="Phone" {...form.box('phone')} />
      <Field label="Notes" note="Optional" {...form.box('notes')} />
      <DayField label="Since" {...form.box('since')} />
      <SelectField
        label="Pays"
        options={['cash', 'credit'].map(value => ({ value, label: value }))}
        {...form.box('pays')}
      />
      <CheckField label="Delivers" help="To the door." {...form.box('delivers')} />
    </SideFormDrawer>
  )
}

let kept = { splits: false, layout: 'drawer' }

const Settings = ({ values, refresh }: { values: typeof kept; refresh: () => Promise<boolean> }) => {
  const settings = useSettings(values, {
    save: changes =>
      answered(() => {
        kept = { ...kept, ...changes }
      }),
    refresh,
  })
  const till = settings.line('till')
  return (
    <SettingLine title="Till Sessions" saving={till.saving}>
      <CheckField label="Split at handovers" {...till.box('splits')} />
      <ChoicesField
        label="Where payment opens"
        choices={[
          { value: 'drawer', name: 'In a drawer', help: 'Over the screen.' },
          { value: 'inline', name: 'Under the basket', help: 'Always showing.' },
        ]}
        {...till.box('layout')}
      />
    </SettingLine>
  )
}

const waiting = ['Aspirin', 'Bandage', 'Cetirizine', 'Dextrose', 'Ephedrine']

/** Prices that are looked over one by one. */
const Prices = () => {
  const list = useReadRows(
    useRead(() => answered(() => [...waiting])),
    name => name,
  )
  const { rows } = list
  const [asking, ask] = useState(false)
  const deeds = useDeeds(list)
  const decide = (name: string) =>
    deeds.run(() =>
      answered(() => {
        waiting.splice(waiting.indexOf(name), 1)
        return `${name} was looked over.`
      }),
    )
  return (
    <section ref={deeds.placeRef}>
      <input type="search" className="field" aria-label="Find a price" />
      <table className="table" aria-label="Prices">
        <tbody>
          {rows.map(name => (
            <tr key={name}>
              <th scope="row">{name}</th>
              <td>
                <button type="button" className="button" onClick={() => ask(true)}>
                  Ask about {name}
                </button>
                <button type="button" className="button" disabled={deeds.busy} onClick={() => decide(name)}>
                  {name} looks right
                </button>
              </td>
            </tr>
          ))}
        </tbody>
      </table>
      <button
        type="button"
        className="button"
        disabled={deeds.busy}
        onClick={() => deeds.run(() => answered(() => 'The order is kept.'), 'order')}
      >
        Keep this order
      </button>
      <DeedNotice deeds={deeds} at="order" />
      <button type="button" className="button" onClick={() => deeds.forget('supplier')}>
        Leave another part
      </button>
      <DeedNotice deeds={deeds} />
      {asking && (
        <ConfirmDrawer
          title="Is the first one right?"
          body="It is not looked at again."
          confirmLabel="Yes"
          cancelLabel="No"
          onConfirm={() => {
            ask(false)
            decide(rows[0] ?? '')
          }}
          onCancel={() => ask(false)}
        />
      )}
    </section>
  )
}

export const Changes = () => {
  const [said, say] = useState('')
  const [open, setOpen] = useState(false)
  const settings = useRead(() => answered(() => kept))
  return (
    <main className="side-ground">
      <h1>Changes</h1>
      <output aria-label="Said">{said}</output>
      <ReadPlace read={settings}>{values => <Settings values={values} refresh={settings.refresh} />}</ReadPlace>
      <button type="button" className="button" onClick={() => setOpen(true)}>
        Change the Supplier
      </button>
      <FindBox
        label="Find a product"
        find={text => answered(() => ['Paracetamol', 'Parsley'].filter(name => name.toLowerCase().startsWith(text)))}
        idOf={name => name}
        onPick={name => say(`picked ${name}`)}
        onScan={gtin => say(`scanned ${gtin}`)}
        none={text => `Add “${text}”`}
        onNone={text => say(`adds ${text}`)}
      >
        {name => name}
      </FindBox>
      <Prices />
      {open && (
        <SupplierForm
          onClose={() => {
            setOpen(false)
            say(JSON.stringify(sent))
          }}
        />
      )}
    </main>
  )
}
