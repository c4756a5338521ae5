/**
 * The activity log: who did what, when and on which PC, one line for each entry worth reading.
 */
import { prepared } from '../database/prepared.ts'
import { bigint, index, orNull, type Row, table, text } from '../database/table.ts'
import { ORDER_SHIFT } from '../log/position.ts'
import type { Step } from '../projections/engine.ts'
import type { EntryType } from '../projections/entry-type.ts'

/** How far an entry's `order` is ahead of its corrected time at most, unless a clock was put back. */
export const IN_STEP_MS = 3_600_000

/** Holds for the few lines whose position is too far from their time to find them by day. */
export const OUT_OF_STEP = `cast(substr(position, 1, 17) as bigint) - ${ORDER_SHIFT} - "at" not between 0 and ${IN_STEP_MS}`

/** Rows must never change, since those that are kept in memory would not follow (`kept-activity.ts`). */
export const activity = table(
  'activity',
  {
    entry_id: text,
    position: text,
    at: bigint,
    device_id: text,
    entry_type: text,
    activity_type: text,
    staff_member_id: orNull(text),
    approved_by: orNull(text),
    /** The staff member whom it was done to. */
    about: orNull(text),
    subject: orNull(text),
    receipt_number: orNull(text),
    amount: orNull(bigint),
    reason: orNull(text),
    note: orNull(text),
    sale_id: orNull(text),
    /** A product, or a stock item. */
    goods_id: orNull(text),
    role_id: orNull(text),
    credit_account_id: orNull(text),
    batch_number: orNull(text),
    owner_app_marked_at: orNull(bigint),
    /** The row's texts as written, in lower case: unlike other search columns not cut into words. */
    search: text,
  },
  // The time is in the key, as in the indexes by type and PC, so that the lines of some days are counted without reading a row.
  ['position', 'at'],
  {
    indexes: [
      // Without sales: they are most of the log, and so fill a page soon without an index.
      index('activity_type_position', ['activity_type', 'position', 'at'], "activity_type <> 'sale'"),
      index('activity_device_position', ['device_id', 'position', 'at']),
      index('activity_out_of_step', ['position', 'at'], OUT_OF_STEP),
      // For a word that many lines hold: it is looked for in every line's text and in who did it, which are close together
      // here. On SQLite both are searched in memory.
      { ...index('activity_search', ['search', 'staff_member_id']), onlyOn: 'postgres' },
      ...['staff_member_id', 'approved_by', 'about', 'goods_id', 'role_id', 'credit_account_id'].map(column =>
        index(`activity_${column}`, [column], `${column} is not null`),
      ),
      // Only for lines that don't hold their sale's receipt number, since the sale may come to this PC after them.
      index('activity_sale_id', ['sale_id'], 'sale_id is not null and receipt_number is null'),
    ],
  },
)

/** The seller and receipt number for a payment's line. The PC recorded the sale before its payments, so it is there. */
const saleOf = prepared((db, p: { sale: string; device: string }) =>
  db
    .selectFrom('sales')
    .select(['staff_member_id', 'receipt_number'])
    .where('id', '=', p.sale)
    .where('device_id', '=', p.device),
)

const insertRow = prepared((db, row: Row<typeof activity>) =>
  db
    .insertInto('activity')
    .values(row)
    .onConflict(conflict => conflict.columns(['position', 'at']).doNothing()),
)

/** Payloads of some entry types come here without a check of every field. */
const textOrNull = (value: unknown): string | null => (typeof value === 'string' ? value : null)
const wholeOrNull = (value: unknown): number | null => (Number.isSafeInteger(value) ? (value as number) : null)

const deleteRow = prepared((db, p: { position: string; at: number }) =>
  db.deleteFrom('activity').where('position', '=', p.position).where('at', '=', p.at),
)

/** For an entry that is taken back. */
export const forgetActivity: Step = async (trx, { correctedTime: at }, position) => {
  await deleteRow(trx, { position, at })
}

/** Writes the line of every projected entry, as its type tells it. */
export const activityStep =
  (types: ReadonlyMap<string, EntryType<never>>): Step =>
  async (trx, { id, type, deviceId, correctedTime, payload }, position) => {
    const line = types.get(type)?.activity?.(payload as never)
    if (!line) return
    const { saleId, subject, note, reason, batchNumber } = line
    const sale =
      line.staffMemberId === undefined && saleId
        ? await saleOf.first(trx, { sale: saleId, device: deviceId })
        : undefined
    const staffMemberId = line.staffMemberId ?? sale?.staff_member_id
    const receiptNumber = line.receiptNumber ?? sale?.receipt_number
    const texts = [subject, receiptNumber, note, reason, batchNumber].filter(text => typeof text === 'string')
    await insertRow(trx, {
      entry_id: id,
      position,
      at: correctedTime,
      device_id: deviceId,
      entry_type: type,
      activity_type: line.activityType,
      staff_member_id: textOrNull(staffMemberId),
      approved_by: textOrNull(line.approvedBy),
      about: textOrNull(line.about),
      subject: textOrNull(subject),
      receipt_number: textOrNull(receiptNumber),
      amount: wholeOrNull(line.amount),
      reason: textOrNull(reason),
      note: textOrNull(note),
      sale_id: textOrNull(saleId),
      goods_id: textOrNull(line.goodsId),
      role_id: textOrNull(line.roleId),
      credit_account_id: textOrNull(line.creditAccountId),
      batch_number: textOrNull(batchNumber),
      owner_app_marked_at: wholeOrNull(line.ownerAppMarkedAt),
      search: texts
        .filter(text => text !== '')
        .join(' ')
        .toLowerCase(),
    })
  }
