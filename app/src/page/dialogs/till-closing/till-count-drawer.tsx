import { type Dispatch, type SetStateAction, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../../shared/texts/index.ts'
import { type AnswerOf, errorCodeOf, writerClient } from '../../kit/clients/writer-client.ts'
import { CURRENCY, TIME_ZONE } from '../../kit/formats/country.ts'
import { formatTime } from '../../kit/formats/days.ts'
import { LocalMoney } from '../../kit/formats/local-money.tsx'
import { formatLocalMoney } from '../../kit/formats/money.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import { MoneyKeypad } from '../../kit/inputs/money-keypad.tsx'
import { ErrorLine } from '../../kit/inputs/notice.tsx'
import { refuseForm, useSending } from '../../kit/inputs/sending.ts'
import { SideDrawer } from '../../kit/inputs/side-drawer.tsx'
import { useRefusedScan } from '../../kit/keys/use-refused-scan.ts'
import { type CountBox, checkTillCount, countedOf, type TillCount, wholeCountOf } from './cash-count.ts'
import { CloseTillSteps } from './close-till-steps.tsx'
import { CountRows } from './count-rows.tsx'
import { type DrawerToCount, DrawerToCountProblem, OpenToCount } from './drawer-to-count.tsx'
import './closing.css'

/** A retired PC whose till was still open: another PC counts its cash. */
export interface RetiredPc {
  deviceId: string
  name: string
}

const closeTill = (counted: NonNullable<ReturnType<typeof countedOf>>, retired: RetiredPc | undefined) =>
  writerClient
    .execute({
      type: 'closeTillSession',
      ...counted,
      ...(retired && { retiredDeviceId: retired.deviceId }),
    })
    .catch(error => {
      // Another PC has counted it meanwhile.
      if (retired && errorCodeOf(error) === 'noOpenTillSession') refuseForm(t('retired.putRight.tillNone'))
      throw error
    })

export type TillClose = Awaited<ReturnType<typeof closeTill>>

interface TillCountDrawerProps {
  till: NonNullable<AnswerOf<'tillSession'>>
  retired: RetiredPc | undefined
  /** Whether missing MoMo References were the step before this one. */
  steps: boolean
  /** What was counted so far. It is kept when somebody goes back to the references. */
  count: TillCount
  onCount: Dispatch<SetStateAction<TillCount>>
  drawer: DrawerToCount
  onDrawer: (drawer: DrawerToCount) => void
  onBack: () => void
  onClosed: (close: TillClose) => void
}

/** Counts the cash of a till, before anybody sees how much was expected. */
export const TillCountDrawer = ({
  till: { tillSessionId, openedByName, openedAt },
  retired,
  steps,
  count,
  onCount,
  drawer,
  onDrawer,
  onBack,
  onClosed,
}: TillCountDrawerProps) => {
  const { byNote, form, total } = count
  const boxes: readonly CountBox[] = byNote ? [...form.notes.map(({ note }) => note), 'coins'] : ['total']
  /** The box chosen last. If this way of counting doesn't have it, the first box is active. */
  const [chosen, setActive] = useState<CountBox>('total')
  const active = boxes.includes(chosen) ? chosen : (boxes[0] ?? 'coins')
  const activeField = useRef<HTMLInputElement>(null)
  const closeButton = useRef<HTMLButtonElement>(null)
  /** Whether the drawer asks if the till shall be closed. */
  const [confirming, confirm] = useState(false)
  const [wrong, setWrong] = useState<CountBox | null>(null)
  const counted = countedOf(count, CURRENCY)

  const goTo = (box: CountBox) => {
    // The focus makes the field that has been counted the active one again.
    activeField.current?.focus()
    setActive(box)
  }
  const keepCounting = () => {
    confirm(false)
    goTo(active)
  }
  const { busy, problem, say, send } = useSending({
    onRefused: keepCounting,
    meanwhile: 'keysAreDropped',
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: the focus goes to the box that is counted now
  useLayoutEffect(() => {
    activeField.current?.focus()
    // Selected, so that typing replaces it.
    if (wrong !== null) activeField.current?.select()
  }, [active, wrong])
  useRefusedScan(() => say(t('till.scannedIntoCount')))

  const change = (next: Partial<TillCount>) => {
    onCount(before => ({ ...before, ...next }))
    confirm(false)
    setWrong(null)
    say(null)
  }
  const textOf = (box: CountBox): string => {
    if (box === 'total') return total
    return box === 'coins' ? form.coinsText : (form.notes.find(({ note }) => note === box)?.text ?? '')
  }
  const type = (box: CountBox, text: string) => {
    if (box === 'total') change({ total: text })
    else if (box === 'coins') change({ form: { ...form, coinsText: text } })
    else change({ form: { ...form, notes: form.notes.map(row => (row.note === box ? { ...row, text } : row)) } })
  }
  const step = (note: number, by: 1 | -1) => {
    const notes = wholeCountOf(textOf(note))
    flushSync(() => {
      // "−" on an empty row must not count as zero notes.
      if (notes !== null && notes + by >= 0) type(note, String(notes + by))
      goTo(note)
    })
    activeField.current?.select()
  }

  const closeOrCheck = () => {
    if (busy) return
    if (confirming && counted) return send(() => closeTill(counted, retired), onClosed)
    const refusal = checkTillCount(count, CURRENCY)
    say(refusal?.text ?? null)
    setWrong(refusal?.box ?? null)
    confirm(refusal === null)
    if (refusal) goTo(refusal.box)
    else closeButton.current?.focus()
  }

  const move = (by: 1 | -1) => {
    confirm(false)
    flushSync(() => goTo(boxes[boxes.indexOf(active) + by] ?? active))
    // Who goes back to a count corrects it: selected, as Tab leaves it, it isn't added to.
    activeField.current?.select()
  }

  const tillCountKeys = (event: KeyboardEvent) => {
    if (busy || event.ctrlKey || event.altKey || event.metaKey) return
    const { key, target } = event
    if (key === 'Escape') return confirming ? keepCounting() : onBack()
    if (key === 'Enter') {
      if (target instanceof HTMLButtonElement && target !== closeButton.current) return
      if (!confirming && typeof active === 'number' && target !== closeButton.current) move(1)
      else closeOrCheck()
    } else if (byNote && (key === 'ArrowDown' || key === 'ArrowUp')) move(key === 'ArrowDown' ? 1 : -1)
    else if (typeof active === 'number' && (key === '+' || key === '-')) step(active, key === '+' ? 1 : -1)
    else return
    event.preventDefault()
  }

  const closeLabel = () => {
    if (busy) return t('till.closing')
    return confirming && counted
      ? t('till.confirmClose', { amount: formatLocalMoney(counted.countedCash) })
      : t('till.close')
  }

  return (
    <SideDrawer
      icon="cash"
      title={retired ? t('till.countRetiredTitle', { name: retired.name }) : t('till.countTitle')}
      subtitle={t('till.countSubtitle', { name: openedByName, time: formatTime(openedAt, TIME_ZONE) })}
      backLabel={t('till.back')}
      busy={busy}
      onBack={onBack}
      onKey={tillCountKeys}
      initialFocus={activeField}
    >
      <section className="side-ground">
        <div className="count-head">
          {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see */}
          <div className="switch" role="group" aria-label={t('till.countMode')}>
            {([true, false] as const).map(notes => (
              <button
                key={String(notes)}
                type="button"
                className="button"
                aria-pressed={notes === byNote}
                disabled={busy}
                onClick={() => {
                  change({ byNote: notes })
                  goTo('total')
                }}
              >
                {t(notes ? 'till.byNote' : 'till.byTotal')}
              </button>
            ))}
          </div>
          <OpenToCount
            {...{ drawer, tillSessionId }}
            disabled={busy}
            onDrawer={next => {
              onDrawer(next)
              // The button that opens the drawer disappears: the focus goes to the count.
              if (next === 'opening') goTo(active)
            }}
          />
        </div>
        {byNote ? (
          <CountRows {...{ form, active, activeField, wrong, busy }} onActive={setActive} onType={type} onStep={step} />
        ) : (
          <label className="labelled">
            {t('till.totalLabel')}
            <span className="amount">
              {CURRENCY.code}
              <input
                ref={activeField}
                inputMode="decimal"
                autoComplete="off"
                placeholder={t('till.totalPlaceholder')}
                readOnly={busy}
                aria-invalid={wrong === 'total'}
                value={total}
                onChange={event => type('total', event.target.value)}
              />
            </span>
          </label>
        )}
        <DrawerToCountProblem {...{ drawer, onDrawer }} />
        <p className="key-hint">
          <Icon name="keyboard" />
          {t(byNote ? 'till.countByNoteKeys' : 'till.countTotalKeys')}
        </p>
      </section>
      <section className="side-paper">
        <div className="side-body close-body">
          {steps && <CloseTillSteps current="till.countStep" />}
          <div className="close-word">
            {confirming ? (
              <p className="warning" role="status">
                {t('till.confirmNote')}
              </p>
            ) : (
              <ErrorLine>{problem}</ErrorLine>
            )}
          </div>
          <MoneyKeypad
            field={activeField}
            whole={typeof active === 'number'}
            disabled={busy}
            text={textOf(active)}
            onText={text => {
              type(active, text)
              goTo(active)
            }}
          />
        </div>
        <footer className="side-foot">
          <div className="sum">
            <span>{t('till.counted')}</span>
            {counted ? <LocalMoney>{counted.countedCash}</LocalMoney> : <span className="money">–</span>}
          </div>
          <p className="help">{t('till.blind')}</p>
          <button ref={closeButton} type="button" className="button button-go" disabled={busy} onClick={closeOrCheck}>
            {closeLabel()}
            {!busy && <KeyCap>Enter</KeyCap>}
          </button>
        </footer>
      </section>
    </SideDrawer>
  )
}
