/** The exceptions register: everything that an owner should look at, until somebody marks it as seen. */
import { prepared } from '../database/prepared.ts'
import { bigint, index, integer, orNull, type Row, real, table, text } from '../database/table.ts'
import type { Db, Transaction } from '../database/tables.ts'
import type { WordIndex } from '../database/words.ts'
import type { Entry } from '../log/entry.ts'
import type { EntryType } from '../projections/entry-type.ts'
import { categoryOf, type ExceptionFacts } from './exception-kinds.ts'

/** An exception comes from an entry, or is a flag that a rule derives and withdraws again when it no longer holds. */
export const exceptions = table(
  'exceptions',
  {
    /** The entry that raised it; for a derived flag, the flag's own id. */
    entry_id: text,
    kind: text,
    category: text,
    at: bigint,
    /** For a derived flag: the position it stands at, "|" and the flag's id. */
    position: text,
    device_id: text,
    /** The person who acted, or asked. */
    staff_member_id: orNull(text),
    /** The person who approved or recorded it. */
    by: orNull(text),
    amount: orNull(bigint),
    percent: orNull(real),
    receipt_number: orNull(text),
    count: orNull(integer),
    subject: orNull(text),
    stock_item_id: orNull(text),
    product_id: orNull(text),
    sale_id: orNull(text),
    reason: orNull(text),
    note: orNull(text),
    batch_number: orNull(text),
    /** Names a stretch of time, a day or a catalogue copy: only its first exception is kept. */
    span_key: orNull(text),
    detail: orNull(text),
    /** The person who marked it as seen, as in `exceptions_seen`; null when nobody has. */
    seen_by: orNull(text),
    /** The row's own texts, in lower case. */
    search: text,
  },
  ['entry_id'],
  {
    indexes: [
      index('exceptions_position', ['position']),
      // For counting and listing exceptions that nobody has seen, however many others there are.
      index('exceptions_seen_by', ['seen_by', 'position']),
      index('exceptions_kind', ['kind', 'seen_by', 'position']),
      // By size, whichever way the money went; those without an amount come before all others.
      index('exceptions_amount', ['(coalesce(abs("amount"), -1))', 'position']),
      index('exceptions_span', ['span_key'], 'span_key is not null'),
      ...['staff_member_id', 'by', 'stock_item_id', 'product_id'].map(column =>
        index(`exceptions_${column}`, [column], `"${column}" is not null`),
      ),
      // Only for exceptions that don't hold their sale's receipt number.
      index('exceptions_sale_id', ['sale_id'], 'sale_id is not null and receipt_number is null'),
      // For judging anew what a person did, when it turns out that their rights were others.
      index('exceptions_after_removal', ['staff_member_id', 'position'], "kind = 'actionAfterRemoval'"),
    ],
  },
)

export const exceptionWords = { name: 'exception_words', of: exceptions, column: 'search' } as const satisfies WordIndex

/** The members of the entry that an exception needs. */
export interface Raiser {
  readonly correctedTime: number
  readonly deviceId: string
}

const seenBy = (db: Db, id: string) =>
  db.selectFrom('exceptions_seen').select('seen_by').where('exceptions_seen.entry_id', '=', id)

const insertRow = prepared((db, row: Omit<Row<typeof exceptions>, 'seen_by'>) =>
  db
    .insertInto('exceptions')
    .values({ ...row, seen_by: seenBy(db, row.entry_id) })
    .onConflict(conflict => conflict.column('entry_id').doNothing()),
)

/** Writes an exception under its id. If there is one already, that stays: to replace it, delete it first. */
export const insertException = async (
  trx: Transaction,
  id: string,
  raiser: Raiser,
  position: string,
  facts: ExceptionFacts,
): Promise<void> => {
  await insertRow(trx, {
    entry_id: id,
    kind: facts.kind,
    category: categoryOf(facts.kind),
    at: raiser.correctedTime,
    position,
    device_id: raiser.deviceId,
    staff_member_id: facts.staffMemberId ?? null,
    by: facts.by ?? null,
    amount: facts.amount ?? null,
    percent: facts.percent ?? null,
    receipt_number: facts.receiptNumber ?? null,
    count: facts.count ?? null,
    subject: facts.subject ?? null,
    stock_item_id: facts.stockItemId ?? null,
    product_id: facts.productId ?? null,
    sale_id: facts.saleId ?? null,
    reason: facts.reason ?? null,
    note: facts.note ?? null,
    batch_number: facts.batchNumber ?? null,
    span_key: facts.spanKey ?? null,
    detail: facts.detail ?? null,
    search: exceptionSearch(facts),
  })
}

export const exceptionSearch = ({ receiptNumber, subject, batchNumber, note }: Partial<ExceptionFacts>): string =>
  [receiptNumber, subject, batchNumber, note].filter(Boolean).join(' ').toLowerCase()

/** Writes into the exception's row who has seen it. To be called when a mark has come. */
export const noteSeen = prepared((db, p: { id: string }) =>
  db
    .updateTable('exceptions')
    .set({ seen_by: seenBy(db, p.id) })
    .where('entry_id', '=', p.id),
)

/** A derived flag stands right after the entry at its position, and before the next one. */
export const flagPosition = (position: string, id: string): string => `${position}|${id}`

/** Raises an exception that a rule derived, under an id of its own. */
export const flagDerived = (
  trx: Transaction,
  id: string,
  raiser: Raiser,
  position: string,
  facts: ExceptionFacts,
): Promise<void> => insertException(trx, id, raiser, flagPosition(position, id), facts)

const deleteRow = prepared((db, p: { id: string }) => db.deleteFrom('exceptions').where('entry_id', '=', p.id))

export const unflagDerived = async (trx: Transaction, id: string): Promise<void> => {
  await deleteRow(trx, { id })
}

const IDS_A_STATEMENT = 500

/** Takes flags back; with a position, only those that stand at or after it. */
export const unflagDerivedMany = async (trx: Transaction, ids: readonly string[], from?: string): Promise<void> => {
  for (let at = 0; at < ids.length; at += IDS_A_STATEMENT) {
    const some = trx.deleteFrom('exceptions').where('entry_id', 'in', ids.slice(at, at + IDS_A_STATEMENT))
    await (from === undefined ? some : some.where('position', '>=', from)).execute()
  }
}

/** Writes the exception that a projected entry raises, if any. */
export const exceptionsStep =
  (types: ReadonlyMap<string, EntryType<never>>) =>
  async (trx: Transaction, entry: Entry, position: string): Promise<void> => {
    const facts = types.get(entry.type)?.exception?.(entry as Entry<never>)
    if (!facts) return
    await insertException(trx, entry.id, entry, position, facts)
    if (facts.kind === 'catalogueChange' && facts.spanKey) await keepFirstOfCopy(trx, facts.spanKey)
  }

/** One catalogue copy makes one exception, however many PCs loaded it: the first by position. */
const keepFirstOfCopy = async (trx: Transaction, spanKey: string): Promise<void> => {
  const copies = trx
    .selectFrom('exceptions')
    .select('entry_id')
    .where('kind', '=', 'catalogueChange')
    .where('span_key', '=', spanKey)
  const [, ...later] = await copies.orderBy('position').execute()
  await unflagDerivedMany(
    trx,
    later.map(row => row.entry_id),
  )
}
