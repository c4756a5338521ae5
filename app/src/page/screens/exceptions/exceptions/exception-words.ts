/** The sentences for exceptions, and the names of who asked and who approved. */
import {
  type ExceptionKind,
  isProtectedActionKind,
  PERMISSIONS,
  type ProtectedActionKind,
} from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import type { RowOf } from '../../../kit/clients/writer-client.ts'
import { formatCount, formatDay } from '../../../kit/formats/days.ts'
import { labelOf } from '../../../kit/formats/labels.ts'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import { reasonWithNote } from '../../../words/approvals.ts'
import { pcDisplayName } from '../../../words/pcs.ts'
import { permissionLabel } from '../../../words/people.ts'
import { settingName } from '../../../words/settings.ts'
import { dateAndTime, type PcOf, whenText } from '../oversight.ts'

export type Exception = RowOf<'exceptions'>

const someone = (name: string | null): string => name ?? t('exceptions.nobody')

const money = (minor: number | null): string => formatLocalMoney(Math.abs(minor ?? 0))

/** A number of goods, people or entries, without its sign. */
const size = (count: number | null): string => formatCount(Math.abs(count ?? 0))

type Sentence = (exception: Exception, pcOf: PcOf) => string

const receiptOf = ({ receiptNumber }: Exception): string => receiptNumber ?? ''
const nameOf = ({ subject }: Exception): string => subject ?? ''
const batchOf = ({ batchNumber }: Exception): string => batchNumber ?? t('batch.noNumber')
const pcNameOf = ({ deviceId, retirement }: Exception, pcOf: PcOf): string =>
  pcDisplayName(pcOf(retirement?.deviceId ?? deviceId))

/** Whether stock was adjusted by an approved count. Otherwise it was written off. */
const ofCount = ({ raisedBy }: Exception): boolean => raisedBy === 'stockCountApproved'

const spanText = ({ from, to }: NonNullable<Exception['span']>): string => {
  const [first, last] = [dateAndTime(from), dateAndTime(to)]
  if (!first || !last) return t('date.unknownTime')
  return first.date === last.date
    ? t('exceptions.spanSameDay', { date: first.date, from: first.time, to: last.time })
    : t('exceptions.spanDays', { fromDate: first.date, from: first.time, toDate: last.date, to: last.time })
}

const catalogueChangeText: Sentence = ({ count, subject, detail }) => {
  const of = detail === 'class' ? 'exceptions.kind.catalogueClass' : 'exceptions.kind.catalogueDetails'
  const names = subject ?? ''
  if (count === 1) return t(`${of}One`, { names })
  return t((count ?? 0) > 3 ? (`${of}Many` as const) : of, { count: size(count), names })
}

const LACKED = 'lacked:'

const actionAfterRemovalText: Sentence = ({ staffName, detail }) => {
  const name = someone(staffName)
  if (detail === 'owner') return t('exceptions.kind.didAsOwner', { name })
  const permission = PERMISSIONS.find(one => detail === one || detail === LACKED + one)
  if (!permission) return t('exceptions.kind.didAfterRemoval', { name })
  return t(detail === permission ? 'exceptions.kind.didAfterLosing' : 'exceptions.kind.didWithout', {
    name,
    permission: permissionLabel(permission),
  })
}

/** Says which PC found the wrong clock, and whether it was fast or slow. */
const clockDriftText: Sentence = (exception, pcOf) => {
  const { detail, count } = exception
  const ahead = (count ?? 0) < 0
  const found = { pc: pcNameOf(exception, pcOf), minutes: size(count) }
  if (detail === 'own') return t('exceptions.kind.clockJumpedAhead', found)
  if (detail === 'hub') return t(ahead ? 'exceptions.kind.clockOffAhead' : 'exceptions.kind.clockOffBehind', found)
  return t(ahead ? 'exceptions.kind.clockDriftAhead' : 'exceptions.kind.clockDriftBehind', found)
}

const dataLossText: Sentence = (exception, pcOf) => {
  const pc = pcNameOf(exception, pcOf)
  const { wholeBefore = false, from = null } = exception.retirement ?? {}
  if (wholeBefore) return t('exceptions.kind.dataLossUsedAfter', { pc })
  return from === null
    ? t('exceptions.kind.dataLossAll', { pc })
    : t('exceptions.kind.dataLoss', { pc, from: whenText(from) })
}

const SENTENCES: Readonly<Record<ExceptionKind, Sentence>> = {
  void: row => t('exceptions.kind.void', { receiptNumber: receiptOf(row), amount: money(row.amount) }),
  return: row =>
    t(row.detail === 'waitingToMatch' ? 'exceptions.kind.returnWaiting' : 'exceptions.kind.return', {
      subject: nameOf(row),
      receiptNumber: receiptOf(row),
      amount: money(row.amount),
    }),
  returnMismatch: row =>
    t('exceptions.kind.returnMismatch', {
      subject: nameOf(row),
      receiptNumber: receiptOf(row),
      problem: labelOf('returnMismatch', row.detail ?? ''),
    }),
  taxMismatch: row => t('exceptions.kind.taxMismatch', { receiptNumber: receiptOf(row), amount: money(row.amount) }),
  creditOvershoot: row => t('exceptions.kind.creditOvershoot', { name: nameOf(row), amount: money(row.amount) }),
  repaidCreditInCash: row =>
    t('exceptions.kind.repaidCreditInCash', {
      subject: nameOf(row),
      receiptNumber: receiptOf(row),
      amount: money(row.amount),
    }),
  priceChange: row =>
    t('exceptions.kind.priceChange', {
      receiptNumber: receiptOf(row),
      change: t((row.amount ?? 0) < 0 ? 'exceptions.kind.priceUp' : 'exceptions.kind.priceDown', {
        amount: money(row.amount),
        share: `${Math.abs(row.percent ?? 0)}%`,
      }),
    }),
  cashPayout: row => t('exceptions.kind.cashPayout', { amount: money(row.amount) }),
  overCreditLimit: row => {
    const over = { name: nameOf(row), amount: money(row.amount) }
    return row.receiptNumber === null
      ? t('exceptions.kind.overCreditLimit', over)
      : t('exceptions.kind.overCreditLimitOn', { ...over, receiptNumber: row.receiptNumber })
  },
  supplierBalanceCorrection: row =>
    t((row.amount ?? 0) < 0 ? 'exceptions.kind.supplierBalanceDown' : 'exceptions.kind.supplierBalanceUp', {
      name: nameOf(row),
      amount: money(row.amount),
    }),
  tillVariance: row =>
    t((row.amount ?? 0) < 0 ? 'exceptions.kind.tillShort' : 'exceptions.kind.tillOver', { amount: money(row.amount) }),
  tillClosedTwice: row =>
    t('exceptions.kind.tillClosedTwice', { first: money(Number(row.detail)), next: money(row.amount) }),
  momoReferencesMissing: row =>
    row.count === 1
      ? t('exceptions.kind.momoReferencesMissingOne', { amount: money(row.amount) })
      : t('exceptions.kind.momoReferencesMissing', { count: size(row.count), amount: money(row.amount) }),

  stockAdjustment: row => {
    if (!ofCount(row)) return t('exceptions.kind.stockAdjustment', { name: nameOf(row), count: size(row.count) })
    return row.subject === null
      ? t('exceptions.kind.countAdjusted', { count: size(row.count) })
      : t('exceptions.kind.countAdjustedOne', { name: row.subject })
  },
  batchCorrection: row => t('exceptions.kind.batchCorrection', { batch: batchOf(row), name: nameOf(row) }),
  expiryCheckDifference: row =>
    t((row.count ?? 0) < 0 ? 'exceptions.kind.expiryCheckFewer' : 'exceptions.kind.expiryCheckMore', {
      name: nameOf(row),
      batch: batchOf(row),
      count: size(row.count),
    }),
  missingStock: row =>
    t(row.detail === 'afterSync' ? 'exceptions.kind.missingStockAfterSync' : 'exceptions.kind.missingStock', {
      name: nameOf(row),
      count: size(row.count),
      receiptNumber: receiptOf(row),
    }),
  catalogueChange: catalogueChangeText,
  lateSyncCorrection: row =>
    t((row.count ?? 0) < 0 ? 'exceptions.kind.lateSyncOff' : 'exceptions.kind.lateSyncBack', {
      name: nameOf(row),
      count: size(row.count),
    }),

  noPharmacistOnDuty: ({ span }) => {
    if (!span) return t('exceptions.kind.noPharmacistOnDuty')
    const when = spanText(span)
    return span.lines === 1
      ? t('exceptions.kind.noPharmacistOnDutyOne', { when })
      : t('exceptions.kind.noPharmacistOnDutyLines', { when, count: formatCount(span.lines) })
  },
  noPrescriptionDay: ({ subject, span }) => {
    const date = formatDay(subject ?? '')
    return span?.sales === 1
      ? t('exceptions.kind.noPrescriptionDayOne', { date })
      : t('exceptions.kind.noPrescriptionDay', { date, count: formatCount(span?.sales ?? 0) })
  },
  dispensing: row =>
    t(row.detail === 'controlled' ? 'exceptions.kind.dispensingControlled' : 'exceptions.kind.dispensing', {
      name: nameOf(row),
      receiptNumber: receiptOf(row),
    }),
  precursorSale: row =>
    t('exceptions.kind.precursorSale', {
      name: nameOf(row),
      count: size(row.count),
      receiptNumber: receiptOf(row),
    }),

  staffChange: ({ staffName }) => t('exceptions.kind.staffChange', { name: someone(staffName) }),
  roleChange: () => t('exceptions.kind.roleChange'),
  pinReset: ({ staffName }) => t('exceptions.kind.pinReset', { name: someone(staffName) }),
  repeatedLockouts: ({ staffName }) => t('exceptions.kind.repeatedLockouts', { name: someone(staffName) }),
  actionAfterRemoval: actionAfterRemovalText,

  clockRollback: (row, pcOf) =>
    t('exceptions.kind.clockRollback', { pc: pcNameOf(row, pcOf), minutes: size(row.count) }),
  clockDrift: clockDriftText,
  clockSkew: (row, pcOf) =>
    t('exceptions.kind.clockSkew', { pc: pcNameOf(row, pcOf), minutes: formatCount(row.count ?? 0) }),
  deviceUnseen: () => t('exceptions.kind.other'),
  unsentEntries: (row, pcOf) => {
    const kept = { pc: pcNameOf(row, pcOf), entries: formatCount(Number(row.detail)) }
    return row.count === 1
      ? t('exceptions.kind.unsentEntriesOne', kept)
      : t('exceptions.kind.unsentEntries', { ...kept, count: size(row.count) })
  },
  dataLoss: dataLossText,
  afterRetirement: (row, pcOf) =>
    row.count === 1
      ? t('exceptions.kind.afterRetirementOne', { pc: pcNameOf(row, pcOf) })
      : t('exceptions.kind.afterRetirement', { pc: pcNameOf(row, pcOf), count: size(row.count) }),
  chainSplit: (row, pcOf) => t('exceptions.kind.chainSplit', { pc: pcNameOf(row, pcOf) }),
  lostChange: ({ subject, detail }) => {
    const setting = settingName(detail ?? '')
    return subject === null
      ? t('exceptions.kind.lostChange', { setting })
      : t('exceptions.kind.lostChangeOf', { setting, name: subject })
  },
  mergeProblem: (row, pcOf) => t('exceptions.kind.mergeProblem', { pc: pcNameOf(row, pcOf) }),
  newerVersion: (row, pcOf) => {
    const entry = { type: nameOf(row), version: row.detail ?? '' }
    return (row.count ?? 1) === 1
      ? t('exceptions.kind.newerVersionOne', { ...entry, pc: pcNameOf(row, pcOf) })
      : t('exceptions.kind.newerVersion', { ...entry, count: size(row.count) })
  },
  unprojectable: (row, pcOf) => {
    const [type = '', version = ''] = (row.detail ?? '').split('@')
    return t('exceptions.kind.unprojectable', { pc: pcNameOf(row, pcOf), type, version })
  },
}

export const exceptionText: Sentence = (exception, pcOf) =>
  Object.hasOwn(SENTENCES, exception.kind)
    ? SENTENCES[exception.kind as ExceptionKind](exception, pcOf)
    : t('entry.unknownKind', { kind: exception.kind })

/** The kind of action whose reasons the approval has; null when no approval was needed. */
const approvalKindOf = (exception: Exception): ProtectedActionKind | null => {
  const { kind } = exception
  if (kind === 'supplierBalanceCorrection') return 'supplierAdjustment'
  if (kind === 'stockAdjustment' && ofCount(exception)) return 'stockCount'
  return isProtectedActionKind(kind) ? kind : null
}

/** Who asked for the action and who approved it, with the reason; else who did it. Empty when nobody did. */
export const exceptionApprovalLine = (exception: Exception): string => {
  const { by, byName, staffName, reason, note } = exception
  const kind = approvalKindOf(exception)
  if (kind === null) return by === null ? '' : t('exceptions.by', { name: someone(byName) })
  if (by === null) return t('exceptions.approvedLineByLine')
  return [
    t('exceptions.askedBy', { name: someone(staffName) }),
    t('activity.approvedBy', { name: someone(byName) }),
    reasonWithNote(kind, reason, note),
  ]
    .filter(Boolean)
    .join(t('list.separator'))
}

/** How many of the payments that had no MoMo Reference when the till was closed have one now. */
export const lateMomoCount = (payments: NonNullable<Exception['momoPayments']>): number =>
  payments.filter(({ references }) => references.some(({ afterClose }) => afterClose)).length

export const lateMomoText = (count: number): string =>
  count === 1 ? t('exceptions.momo.lateOne') : t('exceptions.momo.late', { count: formatCount(count) })
