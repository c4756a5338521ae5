/** The form that corrects a batch's number or expiry. */
import type { ProtectedAction } from '@corvessa/domain-core/rules'
import { monthFromTyped, typedFromMonth } from '../../../../kit/formats/typed-months.ts'

interface BatchDetails {
  batchId: string
  batchNumber: string | null
  expiry: string | null
}

type Typed = Record<'batchNumber' | 'expiry', string>

/** The month of an expiry: only that is printed on packs. */
const monthOf = (day: string): string => day.slice(0, 7)

export const batchCorrectionForm = ({ batchNumber, expiry }: BatchDetails): Typed => ({
  batchNumber: batchNumber ?? '',
  expiry: expiry === null ? '' : typedFromMonth(monthOf(expiry)),
})

type Correction = Extract<ProtectedAction, { kind: 'batchCorrection' }>

type Corrected =
  { ok: true; action: Correction } | { ok: false; problem: 'noNumber' | 'noExpiry' | 'badExpiry' | 'unchanged' }

/** The correction to approve, or what is wrong. An expiry whose month wasn't changed keeps its day. */
export const batchCorrectionAction = (batch: BatchDetails, typed: Typed): Corrected => {
  const batchNumber = typed.batchNumber.trim() || null
  const month = typed.expiry.trim() === '' ? null : monthFromTyped(typed.expiry)
  if (batchNumber === null && batch.batchNumber !== null) return { ok: false, problem: 'noNumber' }
  if (typed.expiry.trim() === '' && batch.expiry !== null) return { ok: false, problem: 'noExpiry' }
  if (typed.expiry.trim() !== '' && month === null) return { ok: false, problem: 'badExpiry' }
  const expiry = batch.expiry !== null && month === monthOf(batch.expiry) ? batch.expiry : month
  if (batchNumber === batch.batchNumber && expiry === batch.expiry) return { ok: false, problem: 'unchanged' }
  return { ok: true, action: { kind: 'batchCorrection', batchId: batch.batchId, batchNumber, expiry } }
}
