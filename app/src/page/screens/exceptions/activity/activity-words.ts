/** The sentences for the lines of the activity log. */
import { hasMessage, t } from '../../../../shared/texts/index.ts'
import type { RowOf } from '../../../kit/clients/writer-client.ts'
import { labelOf } from '../../../kit/formats/labels.ts'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import { ENTRY_APPROVAL_KINDS, reasonWithNote } from '../../../words/approvals.ts'

export type ActivityLine = RowOf<'activity'>

/** The name of the line's sentence: some types of entries have several. */
const variantOf = ({ entryType, subject, note, amount }: ActivityLine): string => {
  if (entryType === 'salePayment') {
    if (subject === 'momo') return 'salePaymentMomo'
    return subject === 'credit' ? 'salePaymentCredit' : 'salePayment'
  }
  if (entryType === 'delivery' && note) return amount === null ? 'deliveryFrom' : 'deliveryCredit'
  if (entryType === 'dispensing' && !subject) return 'dispensingUnnamed'
  if (entryType === 'patientChanged' && !subject) return 'patientPhoneChanged'
  if (entryType === 'pharmacistRegistrationSet' && !subject) return 'pharmacistRegistrationRemoved'
  if (entryType === 'dutyEnded' && hasMessage(`activity.entry.dutyEnded.${note}`)) return `dutyEnded.${note}`
  if (entryType !== 'tilePlacementSet') return entryType
  return hasMessage(`activity.entry.tilePlacementSet.${note}`) ? `tilePlacementSet.${note}` : 'unknown'
}

const approvalKindOf = ({ entryType, subject }: ActivityLine): string | null => {
  if (entryType === 'protectedActionApproved') return subject
  const kinds: Readonly<Record<string, string>> = ENTRY_APPROVAL_KINDS
  return Object.hasOwn(kinds, entryType) ? (kinds[entryType] ?? null) : null
}

export const activityEntryText = (line: ActivityLine): string => {
  const { entryType, subject, receiptNumber, amount, aboutName, creditAccountName, reason, note, batchNumber } = line
  const key = `activity.entry.${variantOf(line)}`
  if (!hasMessage(key)) return t('entry.unknownKind', { kind: entryType })
  const approvalKind = approvalKindOf(line)
  const why = approvalKind === null ? '' : reasonWithNote(approvalKind, reason, note)
  const text = t(key, {
    subject: entryType === 'protectedActionApproved' && subject ? labelOf('protected', subject) : (subject ?? ''),
    receiptNumber: receiptNumber ?? '',
    amount: amount === null ? '' : formatLocalMoney(amount),
    about: aboutName ?? t('exceptions.nobody'),
    account: creditAccountName ?? '',
    reason: why,
    note: note ?? '',
    batch: batchNumber ?? t('batch.noNumber'),
  } as never)
  // The reason comes last, and a broken PC may have left it out.
  return why === '' ? text.replace(/, $/, '') : text
}
