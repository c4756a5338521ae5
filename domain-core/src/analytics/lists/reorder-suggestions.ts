/*
 * Answers a page of items whose stock in date is below their target, each with an order in whole
 * packs. Figures, reorder levels and the pharmacy's settings decide what is short. The short items
 * are put in order, those of the supplier asked for are moved to the front, and only then is the
 * page cut. Prices and packs are read for that page alone.
 */
import { packLevelNamed } from '../../catalogue/pack-levels/pack-levels.ts'
import { inTurns } from '../../database/turns.ts'
import { readPharmacySettings } from '../../people/pharmacy-settings.ts'
import { readReorderLevels } from '../../stock/orders/reorder-levels.ts'
import { type ListPage, optionalText, REORDER_SORTS, readChoice } from '../../vocabulary/lists.ts'
import { daysOfCover, demandOf, type Figures, hasHistory, readFigures } from './demand-figures.ts'
import { largestSoldPack, lastDelivered, readPrices } from './packs.ts'
import type { ReorderQuestion, ReorderRow } from './questions.ts'
import { askedOf, itemsAsked, leastFirst, pageOf, type Reading, type ReadOptions, rowsOf } from './stock-lists.ts'

/** How many stock items are read in one question, for which a sale waits. */
const ITEMS = 100

/** What should be ordered now, and in which packs. */
export const readReorderSuggestions = async (
  reading: Reading,
  question: ReorderQuestion,
  options: ReadOptions = {},
): Promise<ListPage<ReorderRow>> => {
  const { db, scope } = reading
  const sort = readChoice(REORDER_SORTS, question.sort, 'cover', 'order of reorder suggestions')
  const supplierId = optionalText(question.supplierId, 'Supplier')
  const asked = askedOf(question, options)
  const { day } = asked
  const { coverTargetDays } = await readPharmacySettings(db, scope.pharmacyId)
  const figures = await readFigures(reading, day, await itemsAsked(reading, asked))
  const levels = await readReorderLevels(db, scope, idsOf(figures))
  const short = figures.flatMap(item => {
    const level = levels.get(item.stockItemId) ?? null
    const shortBy = shortOf(item, level, coverTargetDays)
    return shortBy > 0 ? [{ ...item, level, shortBy }] : []
  })
  const inOrder = sort === 'name' ? short : leastFirst(short, daysOfCover)
  const theirs = new Set<string>()
  // Only a question with a supplier needs the last delivery of every short item. Otherwise
  // `theirs` stays empty, all items rank alike below, and no row is marked as from the supplier.
  if (supplierId !== null) {
    const delivered = await inTurns(idsOf(short), ITEMS, part => lastDelivered(db, { day }, part))
    for (const { id, supplier_id } of delivered) if (supplier_id === supplierId) theirs.add(id)
  }
  // This second sort relies on `leastFirst` leaving equal items in their places; else the order by
  // cover or name would be lost within each group.
  const theirsFirst = leastFirst(inOrder, ({ stockItemId }) => (theirs.has(stockItemId) ? 0 : 1))

  return pageOf(theirsFirst, asked, async page => {
    const prices = await readPrices(db, idsOf(page))
    const packs = new Map((await lastDelivered(db, { day }, idsOf(page))).map(row => [row.id, row.pack_level]))
    return rowsOf(reading, page, item => {
      const { stockItemId, onHand, unexpired, level, shortBy, packLevels } = item
      // The pack of the last delivery comes first, if the product still has it; only then does the
      // choice fall to the prices. Packs are rounded up: 45 units short in packs of 20 make 3
      // packs.
      const deliveredIn = packLevelNamed(packLevels, packs.get(stockItemId) ?? '')
      const { name, baseUnits } = deliveredIn ?? largestSoldPack(item, prices.get(stockItemId) ?? [])
      return {
        onHand,
        unexpired,
        demand: demandOf(item),
        daysOfCover: daysOfCover(item),
        target:
          level === null
            ? ({ kind: 'coverTarget', days: coverTargetDays } as const)
            : ({ kind: 'reorderLevel', baseUnits: level } as const),
        shortBy,
        order: { packLevel: name, baseUnits, packs: Math.ceil(shortBy / baseUnits) },
        packLevels,
        fromSupplier: theirs.has(stockItemId),
      }
    })
  })
}

/**
 * How much is missing up to the item's own reorder level or, without one, up to the pharmacy's cover target. Without a level
 * and enough history nothing is missing.
 */
const shortOf = (item: Figures, level: number | null, coverTargetDays: number): number => {
  // A level of 0 is still a level and keeps the cover target out. The result is zero or less when
  // there is enough, which the caller filters out.
  if (level !== null) return level - item.unexpired
  // With 60 units sold in 80 days in stock and a target of 30 days, 22.5 is rounded up to 23; 10
  // in date leave 13 missing.
  return hasHistory(item) ? Math.ceil((coverTargetDays * item.units) / item.inStockDays) - item.unexpired : 0
}

const idsOf = (items: readonly Figures[]): string[] => items.map(({ stockItemId }) => stockItemId)
