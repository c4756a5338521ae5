import { MOMO_REFERENCE_MAX } from '@corvessa/domain-core/rules'
import { useLayoutEffect, useRef, useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { type AnswerOf, type RowOf, writerClient } from '../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../kit/formats/country.ts'
import { formatCount, formatTime } from '../../kit/formats/days.ts'
import { LocalMoney } from '../../kit/formats/local-money.tsx'
import { formatLocalMoney } from '../../kit/formats/money.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import { isScannedProduct } from '../../kit/inputs/momo-reference.ts'
import { ErrorLine } from '../../kit/inputs/notice.tsx'
import { refuseForm, useSending } from '../../kit/inputs/sending.ts'
import { SideDrawer } from '../../kit/inputs/side-drawer.tsx'
import { marks } from '../../kit/keys/marks.ts'
import { useRefusedScan } from '../../kit/keys/use-refused-scan.ts'
import { CloseTillSteps } from './close-till-steps.tsx'
import './closing.css'

type Payment = RowOf<'momoPaymentsMissingReference'>

interface MomoReferencesStepProps {
  till: NonNullable<AnswerOf<'tillSession'>>
  payments: readonly Payment[]
  /** The references saved by now, by their payments. */
  saved: ReadonlyMap<string, string>
  onSaved: (paymentId: string, reference: string) => void
  onBack: () => void
  onDone: () => void
}

/** MoMo payments that were taken without their reference: it is typed from the customers' SMS. */
export const MomoReferencesStep = ({ till, payments, saved, onSaved, onBack, onDone }: MomoReferencesStepProps) => {
  const end = payments.length
  const unsaved = (place: number): boolean => !saved.has(payments[place]?.paymentId ?? '')
  /** The next row that still lacks its reference, or the end. */
  const nextAfter = (place: number): number => {
    const next = payments.findIndex((_, other) => other > place && unsaved(other))
    return next === -1 ? end : next
  }

  const [active, setActive] = useState(() => nextAfter(-1))
  const [typed, setTyped] = useState<Readonly<Record<string, string>>>({})
  const { busy, problem, say, send } = useSending({ meanwhile: 'escapeWaits' })
  const current = useRef<HTMLElement>(null)
  const atCurrent = (element: HTMLElement | null) => {
    current.current = element
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: the focus goes to the row that is typed now
  useLayoutEffect(() => current.current?.focus(), [active])
  useRefusedScan(() => say(t('till.momoScanned')))

  const typedFor = ({ paymentId }: Payment): string => (typed[paymentId] ?? '').trim()

  const save = async (payment: Payment): Promise<void> => {
    const { paymentId } = payment
    const reference = typedFor(payment)
    if (await isScannedProduct(reference)) {
      setTyped(all => ({ ...all, [paymentId]: '' }))
      refuseForm(t('till.momoScanned'))
    }
    await writerClient.execute({ type: 'addMomoReference', paymentId, reference })
    onSaved(paymentId, reference)
  }

  const enter = () => {
    const payment = payments[active]
    const next = () => setActive(nextAfter(active))
    if (!payment || typedFor(payment) === '' || !unsaved(active)) return next()
    send(() => save(payment), next)
  }

  /** What was typed without Enter is saved too: the owner must not hear that it is missing. */
  const goOn = () => {
    const left = payments.filter((payment, place) => unsaved(place) && typedFor(payment) !== '')
    if (left.length === 0) return onDone()
    send(async () => {
      for (const payment of left) await save(payment)
    }, onDone)
  }

  const onKey = (event: KeyboardEvent) => {
    if (busy || event.ctrlKey || event.altKey || event.metaKey) return
    if (event.key === 'Escape') return onBack()
    if (event.key === 'Enter') {
      if (event.target instanceof HTMLButtonElement) return
      if (active === end) goOn()
      else enter()
    } else if (event.key === 'ArrowDown') setActive(nextAfter(active))
    else if (event.key === 'ArrowUp') {
      const before = payments.findLastIndex((_, place) => place < active && unsaved(place))
      if (before !== -1) setActive(before)
    } else return
    event.preventDefault()
  }

  const missing = payments.filter(({ paymentId }) => !saved.has(paymentId))
  const howMany = () => {
    if (missing.length === 0) return t('till.momoAllIn')
    return missing.length === 1 ? t('till.momoLeftOne') : t('till.momoLeft', { count: formatCount(missing.length) })
  }
  const goOnLabel = () => {
    if (busy) return t('till.momoSaving')
    return t(missing.length > 0 ? 'till.momoSkip' : 'till.momoContinue')
  }

  return (
    <SideDrawer
      icon="momo"
      title={t('till.momoTitle')}
      subtitle={t('till.countSubtitle', { name: till.openedByName, time: formatTime(till.openedAt, TIME_ZONE) })}
      backLabel={t('till.back')}
      busy={busy}
      onBack={onBack}
      onKey={onKey}
      initialFocus={current}
      steps="form"
    >
      <section className="side-ground">
        <p className="intro">{t('till.momoIntro')}</p>
        <div className="list momo-rows">
          <div className="rows">
            {payments.map((payment, place) => {
              const { paymentId, receiptNumber, completedAt, staffName, amount } = payment
              const reference = saved.get(paymentId)
              const when = formatTime(completedAt, TIME_ZONE)
              return (
                <div key={paymentId} className="row row-tall">
                  <span className="two-lines">
                    <b>{receiptNumber}</b>
                    <span className="help">{staffName ? [when, staffName].join(t('list.separator')) : when}</span>
                  </span>
                  <LocalMoney>{amount}</LocalMoney>
                  {reference === undefined ? (
                    <input
                      ref={place === active ? atCurrent : undefined}
                      className="field"
                      // Blank rows are passed by at once, but not by an Enter too many behind a reference.
                      {...marks({ steps: typedFor(payment) === '' ? undefined : 'reference' })}
                      aria-label={t('till.momoRow', { receiptNumber, amount: formatLocalMoney(amount) })}
                      placeholder={t('till.momoPlaceholder')}
                      maxLength={MOMO_REFERENCE_MAX}
                      autoComplete="off"
                      spellCheck={false}
                      readOnly={busy}
                      value={typed[paymentId] ?? ''}
                      onFocus={() => setActive(place)}
                      onChange={event => {
                        say(null)
                        setTyped({ ...typed, [paymentId]: event.target.value })
                      }}
                    />
                  ) : (
                    <span className="momo-saved">
                      <Icon name="check" />
                      {reference}
                    </span>
                  )}
                </div>
              )
            })}
          </div>
        </div>
        <p className="key-hint">
          <Icon name="keyboard" />
          {t('till.momoKeys')}
        </p>
      </section>
      <section className="side-paper">
        <div className="side-body close-body">
          <CloseTillSteps current="till.momoStep" />
          <div className="close-word">
            <ErrorLine>{problem}</ErrorLine>
          </div>
        </div>
        <footer className="side-foot">
          <div className="sum" role="status">
            <span>{howMany()}</span>
            {missing.length > 0 && <LocalMoney>{missing.reduce((sum, { amount }) => sum + amount, 0)}</LocalMoney>}
          </div>
          <p className="help warning momo-blank">{missing.length > 0 && t('till.momoBlankNotice')}</p>
          <button
            ref={active === end ? atCurrent : undefined}
            type="button"
            className="button button-go"
            disabled={busy}
            onClick={goOn}
          >
            {goOnLabel()}
            {active === end && !busy && <KeyCap>Enter</KeyCap>}
          </button>
        </footer>
      </section>
    </SideDrawer>
  )
}
