/** Stock that will expire before it sells, batch by batch, and what has expired on the shelf. */
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Db } from '../../database/tables.ts'
import { inTurns } from '../../database/turns.ts'
import { byCodeUnits } from '../../log/position.ts'
import { readPharmacySettings } from '../../people/pharmacy-settings.ts'
import { daysLookedAhead } from '../../stock/expiry/expiry-lists.ts'
import { addCalendarDays, daysBetween } from '../../vocabulary/calendar.ts'
import {
  EXPIRY_RISK_FILTERS,
  EXPIRY_RISK_SORTS,
  EXPIRY_RISK_STOCK,
  type ListPage,
  readChoice,
} from '../../vocabulary/lists.ts'
import { costOf } from '../cost-rate.ts'
import { heldAtClose } from '../stock-facts.ts'
import { hasHistory, readFigures, wholeTimes } from './demand-figures.ts'
import { type HeldStock, readHeldStock } from './held-stock.ts'
import type { ExpiryRiskQuestion, ExpiryRiskRow } from './questions.ts'
import {
  askedOf,
  dayAsked,
  type Item,
  itemsAsked,
  mostFirst,
  pageOf,
  type Reading,
  type ReadOptions,
  rowsOf,
} from './stock-lists.ts'

/**
 * One batch with stock left of one item. It extends `Item`, so a batch can itself be handed to
 * `readFigures` or `rowsOf`.
 */
interface HeldBatch extends Item {
  batchId: string
  batchNumber: string | null
  expiry: string
  quantity: number
  rate: number | null
}

/**
 * `atRisk` is the part of `quantity` expected to be left at expiry; for expired stock it is the
 * whole quantity.
 */
type AtRisk = HeldBatch & { atRisk: number }

export const readExpiryRisk = async (
  reading: Reading,
  question: ExpiryRiskQuestion,
  options: ReadOptions = {},
): Promise<ListPage<ExpiryRiskRow>> => {
  const { db, scope } = reading
  const stock = readChoice(EXPIRY_RISK_STOCK, question.stock, 'expiring', 'kind of stock for Expiry Risk')
  const filter = readChoice(EXPIRY_RISK_FILTERS, question.filter, 'atRisk', 'filter of Expiry Risk')
  const sort = readChoice(EXPIRY_RISK_SORTS, question.sort, 'expiry', 'order of Expiry Risk')
  const day = dayAsked(question)
  const { expiringSoonDays } = await readPharmacySettings(db, scope.pharmacyId)
  const ahead = stock === 'expired' ? 0 : daysLookedAhead(question.withinDays, expiringSoonDays)
  const asked = askedOf(question, options)

  // Both ends belong to the range. A batch that expires on the day asked for is still in date: it
  // is listed as expiring with 0 days left, and as expired from the next day on.
  const range =
    stock === 'expired' ? { from: '', to: addCalendarDays(day, -1) } : { from: day, to: addCalendarDays(day, ahead) }
  const items = await itemsAsked(reading, asked)
  // Stock handed in by the caller must be that of the same day and cover these items:
  // `readBatches` takes an item missing from the map as holding nothing.
  const held = options.held ?? (await readHeldStock(db, day, idsOf(items)))
  const batches = await readBatches(db, held, items, range)
  // `unsold` leaves out items without enough history, so their batches are missing from the
  // expiring list even when the filter is 'all'. Expired batches need no history and are all kept.
  const risks =
    stock === 'expired'
      ? batches.map(batch => ({ ...batch, atRisk: batch.quantity }))
      : await unsold(reading, day, batches)
  const found = stock === 'expired' || filter === 'all' ? risks : risks.filter(({ atRisk }) => atRisk > 0)
  // `toSorted` copies `found` and is stable, so batches with the same expiry stay in the order of
  // their items.
  const byExpiry = () => found.toSorted((a, b) => byCodeUnits(a.expiry, b.expiry))
  const inOrder = {
    expiry: byExpiry,
    atRisk: () => mostFirst(byExpiry(), ({ atRisk }) => atRisk),
    name: () => found,
  }[sort]
  return pageOf(inOrder(), asked, page =>
    rowsOf(reading, page, ({ batchId, batchNumber, expiry, quantity, atRisk, rate }) => ({
      batchId,
      batchNumber,
      expiry,
      daysLeft: daysBetween(day, expiry),
      quantity,
      atRisk,
      ...(options.costs && { value: costOf(atRisk, rate) }),
    })),
  )
}

/** How many batches are read in one question, for which a sale waits. */
const BATCHES = 1000

const idsOf = (items: readonly Item[]): string[] => items.map(({ stockItemId }) => stockItemId)

/** The batches of these stock items that expire within the range, each item's by expiry. */
const readBatches = async (
  db: Db,
  held: ReadonlyMap<string, HeldStock>,
  items: readonly Item[],
  range: { from: string; to: string },
): Promise<HeldBatch[]> => {
  // Units that belong to no batch have no expiry to go by, and batches that are empty or below
  // zero have nothing to lose; both are dropped here.
  const holding = items.flatMap(item => {
    const { rate = null, batches = '[]' } = held.get(item.stockItemId) ?? {}
    return heldAtClose(batches).flatMap(([batchId, quantity]) =>
      batchId !== null && quantity > 0 ? [{ ...item, batchId, quantity, rate }] : [],
    )
  })
  const ids = holding.map(({ batchId }) => batchId)
  // The query answers only batches within the range. The others get no details, so their expiry
  // stays null and the next step drops them.
  const details = new Map((await inTurns(ids, BATCHES, part => expiringOf(db, range, part))).map(row => [row.id, row]))
  const expiring = holding.flatMap(batch => {
    const { stock_item_id, batchNumber = null, expiry = null } = details.get(batch.batchId) ?? {}
    // A broken PC may have moved another stock item's batch. That isn't stock of this item.
    return expiry !== null && stock_item_id === batch.stockItemId ? [{ ...batch, batchNumber, expiry }] : []
  })
  // Groups come in the order in which their items first appear, so the list keeps the order of the
  // items. `unsold` adds up batches one after another and needs them by expiry; the id settles
  // ties, so that the same batch gets the same share each time.
  return [...Map.groupBy(expiring, ({ stockItemId }) => stockItemId).values()].flatMap(batches =>
    batches.sort((a, b) => byCodeUnits(a.expiry, b.expiry) || byCodeUnits(a.batchId, b.batchId)),
  )
}

const expiringOf = preparedForTexts((db, p: { from: string; to: string }, batchIds) =>
  db
    .selectFrom('batches')
    .select(['id', 'stock_item_id', 'batch_number as batchNumber', 'expiry'])
    .where('id', 'in', batchIds)
    .where('expiry', '>=', p.from)
    .where('expiry', '<=', p.to),
)

/**
 * How much will be left of each batch when it expires, for stock items with enough history to tell. The batch that expires
 * first sells first. What is left of earlier batches isn't counted again.
 */
const unsold = async (reading: Reading, day: string, batches: readonly HeldBatch[]): Promise<AtRisk[]> => {
  const ofItem = Map.groupBy(batches, ({ stockItemId }) => stockItemId)
  // One batch of each item stands for the item, so that its figures are read once.
  const items = await readFigures(
    reading,
    day,
    [...ofItem.values()].map(([first]) => first!),
  )
  return items.filter(hasHistory).flatMap(({ stockItemId, units, inStockDays }) => {
    let held = 0
    let left = 0
    // With 1 unit sold a day, take batches of 20, 30 and 10 that expire in 10, 30 and 70 days.
    // After the first, 20 - 10 leaves 10. After the second, 50 - 30 leaves 20, of which 10 are
    // new. After the third, 60 - 70 is below zero, so `left` stays 20 and nothing of that batch is
    // at risk.
    return ofItem.get(stockItemId)!.map(batch => {
      held += batch.quantity
      const sold = wholeTimes(units, daysBetween(day, batch.expiry), inStockDays)
      const leftBefore = left
      // `left` may never fall: units that expired in an earlier batch can't be sold later, and a
      // fall would put `atRisk` below zero.
      left = Math.max(left, held - sold)
      return { ...batch, atRisk: left - leftBefore }
    })
  })
}
