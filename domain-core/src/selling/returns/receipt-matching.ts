/**
 * Brings returns and their sale together by the receipt number, on whichever PCs they were made and in whatever order their
 * entries come, and flags those that don't match. See mismatches.ts for what matches.
 *
 * A receipt is gone through again whenever an entry of it comes. While one of its returns waits for the sale, it also is when
 * an entry proves that the 7 days for that are over.
 */
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import { bigint, index, orNull, type Row, table, text } from '../../database/table.ts'
import type { Transaction } from '../../database/tables.ts'
import type { Entry } from '../../log/entry.ts'
import { END, replayPosition } from '../../log/position.ts'
import { notTimedAhead } from '../../oversight/clock-skew.ts'
import { flagDerived, unflagDerivedMany } from '../../oversight/exceptions.ts'
import type { DueReceipts, Receipt } from '../../projections/engine.ts'
import type { Sale } from '../sales/sales.ts'
import { countReturnedTaxes } from '../tax/tax-records.ts'
import {
  type MatchedReturn,
  MISMATCHES,
  type Mismatch,
  matchReturns,
  type Occasion,
  type ReceiptEvent,
} from './mismatches.ts'
import { insertReturnedLine } from './return-entries.ts'
import type { ReturnLine, ReturnMade, SaleReturned } from './returns.ts'
import { type UnseenSaleReturned, unseenSaleId, WAITING_DETAIL } from './unseen-returns.ts'

/** The sale, returns and voids of each receipt number: a row for each entry. */
export const receiptPoints = table(
  'receipt_points',
  {
    pharmacy_id: text,
    receipt_number: text,
    position: text,
    entry_id: text,
    /** "sale", "return", "unseenReturn" or "void". */
    kind: text,
    at: bigint,
    device_id: text,
    /**
     * For an unseen return: the position at which it met its sale, or was too late for it, whichever comes first; `END` while
     * it waits. No entry after that changes anything about it.
     */
    settled_at: orNull(text),
  },
  ['pharmacy_id', 'receipt_number', 'position', 'entry_id'],
  { indexes: [index('receipt_points_settled', ['pharmacy_id', 'settled_at'], 'settled_at is not null')] },
)

const MATCH_WITHIN_DAYS = 7
const MATCH_WITHIN_MS = MATCH_WITHIN_DAYS * 86_400_000

type PointKind = ReceiptEvent['kind']

const POINT_KINDS: ReadonlyMap<string, PointKind> = new Map([
  ['sale', 'sale'],
  ['saleReturned', 'return'],
  ['unseenSaleReturned', 'unseenReturn'],
  ['saleVoided', 'void'],
])

/** Notes an entry under its receipt number. Answers the receipt if it has returns, which must then be matched anew. */
export const noteReceipt = async (trx: Transaction, entry: Entry, position: string): Promise<Receipt | null> => {
  const kind = POINT_KINDS.get(entry.type)
  if (!kind) return null
  const { id: entryId, pharmacyId, deviceId, correctedTime: at, payload } = entry as Entry<{ receiptNumber: string }>
  const receipt = { pharmacyId, receiptNumber: payload.receiptNumber }
  await insertPoint(trx, {
    pharmacy_id: pharmacyId,
    receipt_number: receipt.receiptNumber,
    position,
    entry_id: entryId,
    kind,
    at,
    device_id: deviceId,
    settled_at: kind === 'unseenReturn' ? END : null,
  })
  return (await someReturnOf.first(trx, receipt)) ? receipt : null
}

/** Forgets an entry that is taken back. Answers the receipt if it has returns, which must then be matched anew. */
export const forgetReceipt = async (trx: Transaction, entry: Entry, position: string): Promise<Receipt | null> => {
  if (!POINT_KINDS.has(entry.type)) return null
  const { id: entryId, pharmacyId, payload } = entry as Entry<{ receiptNumber: string }>
  const receipt = { pharmacyId, receiptNumber: payload.receiptNumber }
  await deletePoint(trx, { ...receipt, position, entryId })
  return (await someReturnOf.first(trx, receipt)) ? receipt : null
}

/** The receipts whose unseen returns may be too late because of an entry that was just logged, or may no longer be. */
export const dueReceipts = async (
  trx: Transaction,
  { pharmacyId, attestedTime, position, clockPutBack }: DueReceipts,
): Promise<Receipt[]> => {
  const due = { pharmacyId, position: '', before: Number.MAX_SAFE_INTEGER }
  if (!clockPutBack) {
    if (attestedTime === null) return []
    due.position = position
    due.before = attestedTime - MATCH_WITHIN_MS
  }
  const receiptNumbers = new Set((await waitingAt(trx, due)).map(({ receipt_number }) => receipt_number))
  return [...receiptNumbers].map(receiptNumber => ({ pharmacyId, receiptNumber }))
}

/**
 * Matches the returns of a receipt with its sale. `added` holds the positions of the new entries: then only what these change
 * is written. Null writes everything.
 */
export const matchReceipt = async (
  trx: Transaction,
  receipt: Receipt,
  added: ReadonlySet<string> | null,
): Promise<void> => {
  const points = await pointsOf(trx, receipt)
  const entryIds = points.map(({ entry_id }) => entry_id)
  const payloads = new Map((await payloadsOf(trx, {}, entryIds)).map(({ id, payload }) => [id, JSON.parse(payload)]))

  let saleId: string | null = null
  const returns = new Map<string, { point: Point; made: ReturnMade }>()
  const returnedFrom = new Set<string>()
  const events: ReceiptEvent[] = []
  for (const point of points) {
    const { kind, entry_id, position, at: correctedTime, device_id: deviceId } = point
    const occasion = { position, correctedTime, deviceId }
    if (kind === 'void') events.push({ ...occasion, kind })
    else if (kind === 'sale') {
      const sold: Sale = payloads.get(entry_id)
      saleId ??= sold.saleId
      events.push({ ...occasion, kind, lines: sold.lines })
    } else {
      const made: SaleReturned | UnseenSaleReturned = payloads.get(entry_id)
      if ('saleId' in made && (added?.has(position) ?? true)) returnedFrom.add(made.saleId)
      const overdue = kind === 'unseenReturn' ? await firstHeldAfter(trx, correctedTime + MATCH_WITHIN_MS) : null
      returns.set(made.returnId, { point, made })
      events.push({ ...occasion, kind, returned: made, overdue })
    }
  }
  for (const sale of returnedFrom) await countReturnedTaxes(trx, sale)
  const isNewSale = events.some(({ kind, position }) => kind === 'sale' && added?.has(position))
  const earlier = added === null || isNewSale ? [] : matchReturns(events.filter(({ position }) => !added.has(position)))
  const known = new Map(earlier.map(match => [match.returnId, JSON.stringify(match)]))
  for (const match of matchReturns(events)) {
    if (known.get(match.returnId) === JSON.stringify(match)) continue
    const { point, made } = returns.get(match.returnId)!
    if (point.kind === 'unseenReturn') await keepMatch(trx, point, match, match.matchedAt === null ? null : saleId)
    await keepMismatches(trx, match, made)
  }
}

const flagId = (returnId: string, mismatch: Mismatch): string => `mismatch:${returnId}:${mismatch}`

const keepMismatches = async (
  trx: Transaction,
  { returnId, mismatches }: MatchedReturn,
  { receiptNumber, returnNumber, total, approval }: ReturnMade,
): Promise<void> => {
  const kinds = mismatches.map(([mismatch]) => mismatch)
  await setMismatches(trx, { returnId, mismatch: kinds[0] ?? null, mismatches: JSON.stringify(kinds) })
  await unflagDerivedMany(
    trx,
    MISMATCHES.map(mismatch => flagId(returnId, mismatch)),
  )
  for (const [mismatch, found] of mismatches) {
    await flagDerived(trx, flagId(returnId, mismatch), found, found.position, {
      kind: 'returnMismatch',
      staffMemberId: approval.requestedBy,
      by: approval.approvedBy,
      amount: total,
      receiptNumber,
      subject: returnNumber,
      detail: mismatch,
    })
  }
}

/** Writes whether an unseen return has met its sale, and from which of the sale's lines each of its lines came. */
const keepMatch = async (
  trx: Transaction,
  { entry_id: entryId, pharmacy_id: pharmacyId, receipt_number: receiptNumber }: Point,
  { returnId, lines: found, matchedAt, mismatches }: MatchedReturn,
  saleId: string | null,
): Promise<void> => {
  const tooLate = mismatches.find(([mismatch]) => mismatch === 'noMatch')?.[1].position
  const settledAt = [matchedAt ?? END, tooLate ?? END].sort()[0]!
  await settlePoint(trx, { pharmacyId, receiptNumber, entryId, settledAt })

  const held = await linesOf.first(trx, { returnId })
  const lines = (JSON.parse(held!.lines) as ReturnLine[]).map((line, place) => ({ ...line, line: found[place]! }))
  await forgetLines(trx, { returnId })
  for (const { line, stockItemId, quantity, restock } of lines) {
    if (saleId === null || line < 0) continue
    const returned = { return_id: returnId, line, sale_id: saleId, stock_item_id: stockItemId, quantity }
    await insertReturnedLine(trx, { ...returned, restock: Number(restock) })
  }
  await setMatch(trx, {
    returnId,
    saleId: saleId ?? unseenSaleId(receiptNumber),
    waiting: saleId === null ? 1 : 0,
    lines: JSON.stringify(lines),
    noMatch: tooLate === undefined ? 0 : 1,
  })
  await tellOfMatch(trx, { entryId, saleId, detail: saleId === null ? WAITING_DETAIL : null })
}

/**
 * The first entry that was surely made at that time or later: the cloud proves it, and no later entry of the same PC shows
 * that the clock ran ahead.
 */
const firstHeldAfter = async (trx: Transaction, time: number): Promise<Occasion | null> => {
  const held = await heldAfter.first(trx, { time })
  if (!held) return null
  const { device_id: deviceId, sequence, order_key: order, corrected_time: correctedTime } = held
  return { position: replayPosition({ order, deviceId, sequence }), correctedTime, deviceId }
}

const heldAfter = prepared((db, p: { time: number }) =>
  db
    .selectFrom('entries')
    .select(['device_id', 'sequence', 'order_key', 'corrected_time'])
    .where('attested_time', 'is not', null)
    .where('attested_time', '>=', p.time)
    .where('order_key', '>=', p.time)
    .where(notTimedAhead)
    .orderBy('order_key')
    .orderBy('device_id')
    .orderBy('sequence')
    .limit(sql.lit(1)),
)

const insertPoint = prepared((db, row: Row<typeof receiptPoints>) => db.insertInto('receipt_points').values(row))

const deletePoint = prepared((db, p: Receipt & { position: string; entryId: string }) =>
  db
    .deleteFrom('receipt_points')
    .where('pharmacy_id', '=', p.pharmacyId)
    .where('receipt_number', '=', p.receiptNumber)
    .where('position', '=', p.position)
    .where('entry_id', '=', p.entryId),
)

const someReturnOf = prepared((db, p: Receipt) =>
  db
    .selectFrom('receipt_points')
    .select('entry_id')
    .where('pharmacy_id', '=', p.pharmacyId)
    .where('receipt_number', '=', p.receiptNumber)
    .where('kind', 'in', [sql.lit('return'), sql.lit('unseenReturn')])
    .limit(sql.lit(1)),
)

const pointsOf = prepared((db, p: Receipt) =>
  db
    .selectFrom('receipt_points')
    .selectAll()
    .where('pharmacy_id', '=', p.pharmacyId)
    .where('receipt_number', '=', p.receiptNumber)
    .orderBy('position')
    .$narrowType<{ kind: PointKind }>(),
)

type Point = Awaited<ReturnType<typeof pointsOf>>[number]

const payloadsOf = preparedForTexts((db, _: object, ids) =>
  db.selectFrom('entries').select(['id', 'payload']).where('id', 'in', ids),
)

const waitingAt = prepared((db, p: { pharmacyId: string; position: string; before: number }) =>
  db
    .selectFrom('receipt_points')
    .select('receipt_number')
    .where('pharmacy_id', '=', p.pharmacyId)
    .where('settled_at', 'is not', null)
    .where('settled_at', '>', p.position)
    .where('at', '<=', p.before),
)

const settlePoint = prepared(
  (db, p: { entryId: string; pharmacyId: string; receiptNumber: string; settledAt: string }) =>
    db
      .updateTable('receipt_points')
      .set({ settled_at: p.settledAt })
      .where('pharmacy_id', '=', p.pharmacyId)
      .where('receipt_number', '=', p.receiptNumber)
      .where('entry_id', '=', p.entryId),
)

const linesOf = prepared((db, p: { returnId: string }) =>
  db.selectFrom('sale_returns').select('lines').where('id', '=', p.returnId),
)

const forgetLines = prepared((db, p: { returnId: string }) =>
  db.deleteFrom('sale_return_lines').where('return_id', '=', p.returnId),
)

const setMatch = prepared(
  (db, p: { returnId: string; saleId: string; waiting: number; lines: string; noMatch: number }) =>
    db
      .updateTable('sale_returns')
      .set({ sale_id: p.saleId, waiting: p.waiting, lines: p.lines, no_match: p.noMatch })
      .where('id', '=', p.returnId),
)

const setMismatches = prepared((db, p: { returnId: string; mismatch: string | null; mismatches: string }) =>
  db.updateTable('sale_returns').set({ mismatch: p.mismatch, mismatches: p.mismatches }).where('id', '=', p.returnId),
)

/** Changes the exception that the return itself raised. */
const tellOfMatch = prepared((db, p: { entryId: string; saleId: string | null; detail: string | null }) =>
  db.updateTable('exceptions').set({ sale_id: p.saleId, detail: p.detail }).where('entry_id', '=', p.entryId),
)
