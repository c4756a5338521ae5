import { MOMO_REFERENCE_MAX } from '@corvessa/domain-core/rules'
import { type KeyboardEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { errorCodeOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { isScannedProduct } from '../../../kit/inputs/momo-reference.ts'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { refuseForm, useSending } from '../../../kit/inputs/sending.ts'
import { useRefusedScan } from '../../../kit/keys/use-refused-scan.ts'
import { whenText } from '../oversight.ts'
import { type Exception, lateMomoText } from './exception-words.ts'

type ClosePayment = NonNullable<Exception['momoPayments']>[number]
type AddedReference = ClosePayment['references'][number]

interface CloseMomoReferencesProps {
  payments: readonly ClosePayment[]
  /** The name of a PC. Null when the pharmacy has only one. */
  deviceLabel: ((deviceId: string) => string) | null
  canAdd: boolean
  /** Called with whether a reference is half typed. */
  onTyping: (isTyping: boolean) => void
  onAdded: () => void
}

/** MoMo payments that had no reference when their till was closed. The references can be added here. */
export const CloseMomoReferences = ({ payments, deviceLabel, canAdd, onTyping, onAdded }: CloseMomoReferencesProps) => {
  const [typed, setTyped] = useState<Readonly<Record<string, string>>>({})
  /** The references saved here, by their payments. They are needed until the list has them. */
  const [saved, setSaved] = useState<ReadonlyMap<string, string>>(new Map())
  const [saving, setSaving] = useState<string | null>(null)
  const { busy, problem, say, send } = useSending({ otherProblem: 'exceptions.momo.problem' })
  const block = useRef<HTMLElement>(null)
  useRefusedScan(() => {
    if (block.current?.contains(document.activeElement)) say(t('till.momoScanned'))
  })

  // Added references make the list above longer. The box that is typed in stays in sight.
  // biome-ignore lint/correctness/useExhaustiveDependencies: other payments are the reason
  useLayoutEffect(() => {
    const box = document.activeElement
    if (block.current?.contains(box)) box?.scrollIntoView({ block: 'nearest' })
  }, [payments, saved])

  const isMissing = ({ paymentId, references }: ClosePayment) => references.length === 0 && !saved.has(paymentId)
  const missing = payments.filter(isMissing).length
  const halfTyped = payments.some(payment => isMissing(payment) && (typed[payment.paymentId] ?? '').trim() !== '')
  const sayTyping = useEffectEvent(onTyping)
  useEffect(() => {
    sayTyping(halfTyped)
    return () => sayTyping(false)
  }, [halfTyped])
  const late = payments.filter(
    ({ paymentId, references }) => saved.has(paymentId) || references.some(({ afterClose }) => afterClose),
  ).length

  const save = (payment: ClosePayment) => {
    const { paymentId } = payment
    const reference = typed[paymentId]?.trim()
    if (!reference) return
    const place = payments.indexOf(payment)
    const next = [...payments.slice(place + 1), ...payments.slice(0, place)].find(isMissing)
    const goOn = () => {
      if (next) block.current?.querySelector<HTMLElement>(`[data-payment="${CSS.escape(next.paymentId)}"]`)?.focus()
      onAdded()
    }
    const add = async () => {
      if (await isScannedProduct(reference)) {
        setTyped(all => ({ ...all, [paymentId]: '' }))
        refuseForm(t('till.momoScanned'))
      }
      return writerClient.execute({ type: 'addMomoReference', paymentId, reference }).catch((error: unknown) => {
        if (errorCodeOf(error) !== 'momoReferenceAlreadyGiven') throw error
        // The box of the next payment takes the place of this one.
        goOn()
        return refuseForm(t('exceptions.momo.alreadyGiven'))
      })
    }
    setSaving(paymentId)
    send(add, () => {
      setSaved(all => new Map(all).set(paymentId, reference))
      goOn()
    })
  }

  const boxFor = (payment: ClosePayment) => {
    const { paymentId, receiptNumber, amount } = payment
    const text = typed[paymentId] ?? ''
    return (
      <div className="exceptions-momo-box">
        <input
          className="field"
          data-payment={paymentId}
          aria-label={t('till.momoRow', { receiptNumber, amount: formatLocalMoney(amount) })}
          placeholder={t('till.momoPlaceholder')}
          maxLength={MOMO_REFERENCE_MAX}
          autoComplete="off"
          spellCheck={false}
          readOnly={busy}
          value={text}
          onChange={event => {
            say(null)
            setTyped({ ...typed, [paymentId]: event.target.value })
          }}
          onKeyDown={(event: KeyboardEvent) => {
            if (event.key !== 'Enter') return
            event.preventDefault()
            save(payment)
          }}
        />
        <button type="button" className="button" disabled={busy || text.trim() === ''} onClick={() => save(payment)}>
          {busy && saving === paymentId ? t('exceptions.momo.saving') : t('exceptions.momo.add')}
        </button>
      </div>
    )
  }

  const standingOf = (payment: ClosePayment) => {
    const { paymentId, references } = payment
    if (references.length > 0) {
      return references.map(reference => (
        <div key={reference.entryId}>
          <MomoReferenceTag reference={reference.reference} afterClose={reference.afterClose} />
          <span className="help">{addedBy(reference, deviceLabel)}</span>
        </div>
      ))
    }
    const reference = saved.get(paymentId)
    if (reference !== undefined) return <MomoReferenceTag reference={reference} afterClose />
    return canAdd ? boxFor(payment) : <span className="warning">{t('exceptions.momo.stillMissing')}</span>
  }

  return (
    <section ref={block} className="part">
      <h2>{t('exceptions.momo.title')}</h2>
      <p role="status">
        {[late > 0 && lateMomoText(late), missingText(missing)].filter(Boolean).join(t('list.separator'))}
      </p>
      {canAdd && missing > 0 && <p className="help">{t('exceptions.momo.help')}</p>}
      <ul className="exceptions-momo">
        {payments.map(payment => (
          <li key={payment.paymentId}>
            <b>{payment.receiptNumber}</b>
            <LocalMoney>{payment.amount}</LocalMoney>
            {standingOf(payment)}
          </li>
        ))}
      </ul>
      {canAdd && <ErrorLine>{problem}</ErrorLine>}
    </section>
  )
}

const missingText = (missing: number): string => {
  if (missing === 0) return t('exceptions.momo.allIn')
  return missing === 1 ? t('exceptions.momo.missingOne') : t('exceptions.momo.missing', { count: formatCount(missing) })
}

const addedBy = (
  { byName, at, deviceId }: AddedReference,
  deviceLabel: CloseMomoReferencesProps['deviceLabel'],
): string => {
  const added = { name: byName ?? t('exceptions.nobody'), time: whenText(at) }
  return deviceLabel
    ? t('exceptions.momo.addedBy', { ...added, device: deviceLabel(deviceId) })
    : t('exceptions.momo.addedByAlone', added)
}

const MomoReferenceTag = ({ reference, afterClose }: { reference: string; afterClose: boolean }) => (
  <span className="exceptions-reference">
    <Icon name="check" size={16} />
    <span>{reference}</span>
    <span className="tag">{t(afterClose ? 'exceptions.momo.afterClose' : 'exceptions.momo.beforeClose')}</span>
  </span>
)
