/**
 * Medicines sold without a pharmacist on duty, or without a prescription: one warning for each stretch without a
 * pharmacist and for each day, however many sales there were and on however many PCs.
 *
 * A PC warns at the first such sale that it knows of. PCs that were apart may each do so: the first warning by position is
 * the exception that stays.
 */
import { sql } from 'kysely'
import { greatest, least } from '../database/dialect.ts'
import { prepared } from '../database/prepared.ts'
import { earliestStands } from '../database/standing.ts'
import { bigint, index, integer, type Row, table, text } from '../database/table.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { unflagDerived } from '../oversight/exceptions.ts'
import type { Step } from '../projections/engine.ts'
import { entryType } from '../projections/entry-type.ts'
import { fields, isText } from '../projections/payload-fields.ts'
import { isCalendarDate, nextCalendarDate, startOfDay } from '../vocabulary/calendar.ts'

type FlagKind = 'noPharmacistOnDuty' | 'noPrescriptionDay'

export const medicineFlags = table(
  'medicine_flags',
  {
    entry_id: text,
    /** The entry's type. */
    kind: text,
    /** The pharmacy, "|", and the stretch or the day. */
    key: text,
    position: text,
  },
  ['entry_id'],
  { indexes: [index('medicine_flags_key', ['kind', 'key', 'position'])] },
)

/**
 * The sums of what was sold in each stretch without a pharmacist. They are kept, since a stretch lasts for years where nobody
 * ever goes on duty.
 */
export const unsupervisedStretches = table(
  'unsupervised_stretches',
  { key: text, first_at: bigint, last_at: bigint, lines: integer, sales: integer },
  ['key'],
)

export interface NoPharmacistOnDuty {
  stretchId: string
  saleId: string
  receiptNumber: string
  by: string
}

export interface NoPrescriptionDay {
  day: string
  saleId: string
  receiptNumber: string
  by: string
}

export const spanKey = (pharmacyId: string, stretchOrDay: string): string => `${pharmacyId}|${stretchOrDay}`

const flagsOf = prepared((db, p: { kind: string; key: string }) =>
  db
    .selectFrom('medicine_flags')
    .select(['entry_id', 'position'])
    .where('kind', '=', p.kind)
    .where('key', '=', p.key)
    .orderBy('position')
    .limit(sql.lit(2)),
)

export const isFlagged = async (trx: Transaction, kind: FlagKind, key: string): Promise<boolean> =>
  (await flagsOf.first(trx, { kind, key })) !== undefined

const noteFlag = earliestStands(medicineFlags, 'position')

const ofSale = { saleId: isText, receiptNumber: isText, by: isText }

export const medicineFlagEntries = {
  noPharmacistOnDuty: entryType<NoPharmacistOnDuty>({
    version: 1,
    carries: fields<NoPharmacistOnDuty>({ ...ofSale, stretchId: isText }),
    needs: null,
    exception: ({ pharmacyId, payload: { stretchId, receiptNumber, by } }) => ({
      kind: 'noPharmacistOnDuty',
      staffMemberId: by,
      spanKey: spanKey(pharmacyId, stretchId),
      receiptNumber,
    }),
    activity: ({ by, receiptNumber }) => ({ activityType: 'dispensing', staffMemberId: by, receiptNumber }),
    apply: async (trx, { id, type, pharmacyId, payload: { stretchId } }, position) => {
      await noteFlag(trx, { entry_id: id, kind: type, key: spanKey(pharmacyId, stretchId), position })
    },
  }),

  noPrescriptionDay: entryType<NoPrescriptionDay>({
    version: 1,
    carries: fields<NoPrescriptionDay>({ ...ofSale, day: isCalendarDate }),
    needs: null,
    exception: ({ pharmacyId, payload: { day, receiptNumber, by } }) => ({
      kind: 'noPrescriptionDay',
      staffMemberId: by,
      spanKey: spanKey(pharmacyId, day),
      receiptNumber,
      subject: day,
    }),
    activity: ({ by, receiptNumber }) => ({ activityType: 'dispensing', staffMemberId: by, receiptNumber }),
    apply: async (trx, { id, type, pharmacyId, payload: { day } }, position) => {
      await noteFlag(trx, { entry_id: id, kind: type, key: spanKey(pharmacyId, day), position })
    },
  }),
}

/**
 * Of all warnings of one stretch or day only the first by position keeps its exception. Removes that of the new warning, or
 * of the one that was the first until now.
 */
export const keepFirstOfSpan: Step = async (trx, { id, type, pharmacyId, payload }) => {
  if (type !== 'noPharmacistOnDuty' && type !== 'noPrescriptionDay') return
  const { stretchId, day } = payload as Partial<NoPharmacistOnDuty & NoPrescriptionDay>
  const key = spanKey(pharmacyId, (type === 'noPharmacistOnDuty' ? stretchId : day) ?? '')
  const [first, second] = await flagsOf(trx, { kind: type, key })
  const replaced = first?.entry_id === id ? second?.entry_id : id
  if (replaced !== undefined) await unflagDerived(trx, replaced)
}

const growStretch = prepared((db, row: Row<typeof unsupervisedStretches>) =>
  db
    .insertInto('unsupervised_stretches')
    .values(row)
    .onConflict(conflict =>
      conflict.column('key').doUpdateSet(({ eb, ref }) => ({
        first_at: least(db, ref('unsupervised_stretches.first_at'), ref('excluded.first_at')),
        last_at: greatest(db, ref('unsupervised_stretches.last_at'), ref('excluded.last_at')),
        lines: eb('unsupervised_stretches.lines', '+', ref('excluded.lines')),
        sales: eb('unsupervised_stretches.sales', '+', ref('excluded.sales')),
      })),
    ),
)

/** Adds a sale to a stretch, with the number of its lines that lacked a pharmacist. */
export const addToStretch = async (trx: Transaction, key: string, at: number, lines: number): Promise<void> => {
  await growStretch(trx, { key, first_at: at, last_at: at, lines, sales: 1 })
}

const forgetStretch = prepared((db, p: { key: string }) =>
  db.deleteFrom('unsupervised_stretches').where('key', '=', p.key),
)

const sumUpStretch = prepared((db, p: { key: string }) =>
  db
    .insertInto('unsupervised_stretches')
    .columns(['key', 'first_at', 'last_at', 'lines', 'sales'])
    .expression(({ selectFrom }) =>
      selectFrom('medicine_lines')
        .select(({ fn }) => [
          sql.ref<string>('stretch_id').as('key'),
          fn.min('at').as('first_at'),
          fn.max('at').as('last_at'),
          fn.countAll<number>().as('lines'),
          fn.count<number>('sale_id').distinct().as('sales'),
        ])
        .where('stretch_id', '=', p.key)
        .groupBy('stretch_id'),
    ),
)

/** Sums a stretch up anew from the sales that are left, after one was taken back. */
export const measureStretch = async (trx: Transaction, key: string): Promise<void> => {
  await forgetStretch(trx, { key })
  await sumUpStretch(trx, { key })
}

/** The sales of a stretch or a day, on all PCs. */
export interface Span {
  /** The times of the first and the last sale. */
  from: number
  to: number
  lines: number
  sales: number
}

const spanOfStretch = prepared((db, p: { key: string }) =>
  db
    .selectFrom('unsupervised_stretches')
    .select(['first_at as from', 'last_at as to', 'lines', 'sales'])
    .where('key', '=', p.key),
)

const dispensedWithoutPrescription = prepared((db, p: { pharmacy: string; from: number; before: number }) =>
  db
    .selectFrom('dispensings')
    .select(['at', 'line_count'])
    .where('pharmacy_id', '=', p.pharmacy)
    .where('no_prescription', '=', sql.lit(1))
    .where('at', '>=', p.from)
    .where('at', '<', p.before)
    .orderBy('at'),
)

const spanOfDay = async (db: Db, timeZone: string, key: string): Promise<Span | undefined> => {
  const cut = key.lastIndexOf('|')
  const day = key.slice(cut + 1)
  const records = await dispensedWithoutPrescription(db, {
    pharmacy: key.slice(0, cut),
    from: startOfDay(day, timeZone),
    before: startOfDay(nextCalendarDate(day), timeZone),
  })
  const [first] = records
  const last = records.at(-1)
  if (!first || !last) return undefined
  const lines = records.reduce((sum, record) => sum + record.line_count, 0)
  return { from: first.at, to: last.at, lines, sales: records.length }
}

/**
 * The sales of each exception's stretch or day, by the exception's id. An exception whose sales haven't come yet is left out.
 */
export const readSpans = async (
  db: Db,
  timeZone: string,
  exceptions: readonly { entryId: string; kind: string; spanKey: string | null }[],
): Promise<Map<string, Span>> => {
  const spans = new Map<string, Span>()
  for (const { entryId, kind, spanKey: key } of exceptions) {
    if (key === null) continue
    const span =
      kind === 'noPharmacistOnDuty'
        ? await spanOfStretch.first(db, { key })
        : kind === 'noPrescriptionDay' && (await spanOfDay(db, timeZone, key))
    if (span) spans.set(entryId, span)
  }
  return spans
}
