import { cycleIndex } from '../../../../kit/keys/cycle-index.ts'
import { isWritten } from '../../../../kit/keys/text-fields.ts'
import { useHoldUntilReady, useKeyHold } from '../../../../kit/keys/use-key-hold.ts'
import { useWindowKeys } from '../../../../kit/keys/use-window-keys.ts'
import type { PaymentDraft } from '../payment/payment-draft.ts'
import { PAYMENT_METHODS } from '../payment/payment-methods.ts'
import { type StepProps, waitsForBasket } from '../step-props.ts'
import type { Prescription } from './use-prescription.ts'

/** These keys lead on as Enter does, and the payment that follows is the one that they stand for everywhere else. */
const WAYS_TO_PAY: Record<string, Partial<PaymentDraft>> = {
  ...Object.fromEntries(PAYMENT_METHODS.map(({ method, key }) => [key, { method }])),
  F5: { split: true },
}

/** The keys of the prescription. Letters and digits go into the current box, wherever the focus is. */
export const usePrescriptionKeys = (prescription: Prescription, box: StepProps['box']): void => {
  const { rx, landed, places, pharmacists, pharmacist, edit, next, payBy, authorise, back, withoutPrescription } =
    prescription
  const keyHold = useKeyHold({ escapeGoesThrough: true, withClicksOn: waitsForBasket })
  const waits = useHoldUntilReady(keyHold, landed)
  const authorising = rx.box === 'pin'

  const step = (down: boolean) => {
    if (authorising) {
      const at = pharmacist ? pharmacists.indexOf(pharmacist) : -1
      const to = pharmacists[cycleIndex(at, pharmacists.length, down)]
      if (to) edit({ pharmacistId: to.staffMemberId, pin: '' })
    } else edit({ highlight: cycleIndex(rx.highlight, places, down) })
  }

  /** Answers whether the key was one for this step. */
  const takes = ({ key }: KeyboardEvent): boolean => {
    // The PIN pad has the others.
    if (authorising && !/^(F\d+|Arrow(Up|Down))$/.test(key)) return false
    const way = WAYS_TO_PAY[key]
    if (key === 'Enter' || way) {
      if (way) payBy(way)
      if (authorising) authorise()
      else if (!waits(key)) next()
    } else if (key === 'ArrowDown' || key === 'ArrowUp') {
      if (!waits(key)) step(key === 'ArrowDown')
    } else if (key === 'Escape') back()
    else if (key === 'F6') withoutPrescription()
    else if (key === 'Backspace' && rx.box === 'patient' && rx.patient) edit({ patient: null, patientText: '' })
    else return /^F\d+$/.test(key)
    return true
  }

  useWindowKeys(
    event => {
      const { key, target } = event
      if (event.ctrlKey || event.altKey || event.metaKey) return
      // Enter or Space presses the button that has the focus.
      if (target instanceof HTMLButtonElement && (key === 'Enter' || key === ' ')) return
      if (takes(event)) event.preventDefault()
      else if (!authorising && (isWritten(event) || key === 'Backspace')) box.current?.focus()
    },
    { first: true },
  )
}
