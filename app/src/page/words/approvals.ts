/** Approvals in words: why they were asked for, and what is wrong with an approver's PIN. */
import { isProtectedActionKind, isReasonFor, type ProtectedActionKind } from '@corvessa/domain-core/rules'
import { t } from '../../shared/texts/index.ts'
import { TIME_ZONE } from '../kit/formats/country.ts'
import { formatTime } from '../kit/formats/days.ts'
import { labelOf } from '../kit/formats/labels.ts'

export const reasonText = (kind: string, reason: string): string =>
  isProtectedActionKind(kind) && isReasonFor(kind, reason)
    ? labelOf(`reason.${kind === 'unseenReturn' ? 'return' : kind}`, reason)
    : t('reason.unknown', { reason })

export const reasonWithNote = (kind: string, reason: string | null, note: string | null): string => {
  if (reason === null) return note ?? ''
  return note ? t('reason.withNote', { reason: reasonText(kind, reason), note }) : reasonText(kind, reason)
}

/** The entries that carry an approval, and the kind whose reasons it has. */
export const ENTRY_APPROVAL_KINDS = {
  saleVoided: 'void',
  saleReturned: 'return',
  unseenSaleReturned: 'unseenReturn',
  returnRefundedInCash: 'repaidCreditInCash',
  cashPayout: 'cashPayout',
  creditBalanceAdjusted: 'creditAdjustment',
  supplierBalanceAdjusted: 'supplierAdjustment',
  stockCountApproved: 'stockCount',
  stockAdjusted: 'stockAdjustment',
  batchCorrected: 'batchCorrection',
} as const satisfies Record<string, ProtectedActionKind>

type PinProblem = { outcome: 'wrongPin'; triesLeft: number } | { outcome: 'lockedOut'; lockedUntil: number }

export const approvalPinProblemText = (problem: PinProblem, name: string): string => {
  if (problem.outcome === 'lockedOut') {
    return t('approval.lockedOut', { name, time: formatTime(problem.lockedUntil, TIME_ZONE) })
  }
  return problem.triesLeft === 1 ? t('approval.wrongPinOne') : t('approval.wrongPin', { tries: problem.triesLeft })
}
