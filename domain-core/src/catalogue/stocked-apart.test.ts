/*
 * Checks that PCs which hear the same log entries in different orders end up with the same stock
 * items, prices and prices for review. Small builders make the entries, and a table of cases pairs
 * them with the expected outcome. One shared listener hears each case through `hearInEveryOrder`,
 * and two readers turn its tables into short strings to compare. The last two tests let PCs write
 * real entries and bring them to a fresh hearer, to see that a contradicting entry can't split the
 * PCs or swap two products.
 */
import {
  bring,
  compareRows,
  entriesOf,
  type Happening,
  hearInEveryOrder,
  openPc,
  openStaffedPcs,
  PHARMACY,
  type PharmacyPc,
  projectedRows,
  stockShelves,
} from '@corvessa/testing'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { asAdded, replayPosition } from '../log/position.ts'
import type { LevelPrice } from './products.ts'

/**
 * Both expectations are compared whole: a stock item or a waiting price that a case doesn't
 * mention makes it fail.
 */
interface Case {
  /**
   * The array order is only for reading. What counts is `at`, in minutes on the clock of the PC
   * that wrote the entry, so a "fast PC" is one with a large `at`, such as 500 beside the 1 and 2
   * of the others.
   */
  deeds: Happening[]
  /** The price list of each stock item. If a merge moved it, "on" and its product now follow its name. */
  stands: Record<string, string>
  /** The prices that wait for review, each with its rivals. */
  waits?: string[]
}

/**
 * One PC serves the whole table of cases. The readers below select without naming a stock item, so
 * rows that stayed behind from one case would show up in the next and fail it.
 */
let listener: PharmacyPc
beforeAll(async () => {
  listener = await openPc('listener')
})
afterAll(() => listener.close())

const { pharmacyId, businessId } = PHARMACY

type Packs = Record<string, number>
/**
 * Turns `{ box: 100, strip: 10 }` into a list with box at 100 base units and strip at 10, in the
 * order written. `stocks`, `accepts`, `addsProduct` and `merges` share it, so that packs have one
 * form in all payloads.
 */
const levelsOf = (packs: Packs) => Object.entries(packs).map(([name, baseUnits]) => ({ name, baseUnits }))

/** Prices by pack; the sizes are those of the packs given. */
const stocks = (stockItemId: string, prices: Packs, packs: Packs, more: object = {}) => ({
  type: 'stockItemAdded',
  version: 2,
  payload: {
    stockItemId,
    productId: `product of ${stockItemId}`,
    prices: Object.entries(prices).map(([packLevel, price]) => ({ packLevel, price, baseUnits: packs[packLevel] })),
    levels: levelsOf(packs),
    ...more,
  },
})
/**
 * A price set at a sale, always for stock item x. `baseUnits` is the pack size that the price was
 * meant for: 5000 for a box of 120 doesn't count once the box holds 100 again. `keptAt` names the
 * choice of packs that the PC knew when it priced. With it, a price given after a pack was dropped
 * can be told from one given in ignorance of that, even if the clocks disagree.
 */
const prices = (packLevel: string, price: number, baseUnits: number, keptAt: string | null = null) => ({
  type: 'packLevelPriced',
  version: 1,
  payload: { pharmacyId, stockItemId: 'x', packLevel, price, baseUnits, keptAt },
})
/**
 * Gives the position of a PC's entry at the given minute, to pass as `keptAt`. The minute must
 * equal the `at` of the `accepts` it refers to. `Date.UTC` counts months from 0 and carries
 * minutes over, so minute 0 is 08:00 on 1 September and minute 500 is 16:20 that day.
 */
const firstOf = (deviceId: string, minute: number) =>
  replayPosition({ order: Date.UTC(2026, 8, 1, 8, minute), deviceId, sequence: 1 })
/**
 * The full list of packs chosen for x, not a change to it: `accepts({ strip: 10 })` gives up the
 * box, and its price goes with it. A pack listed with another size stays, but loses the price of
 * its old size.
 */
const accepts = (packs: Packs) => ({
  type: 'packLevelsAccepted',
  version: 1,
  payload: { stockItemId: 'x', levels: levelsOf(packs) },
})
/**
 * A product of the pharmacy's own, which carries its packs itself. The cases pair it with `stocks`
 * whose `levels` are undefined, so that the stock item has to get its packs from the product.
 */
const addsProduct = (productId: string, packs: Packs) => ({
  type: 'localProductAdded',
  version: 3,
  payload: {
    productId,
    businessId,
    name: 'Gauze',
    strength: null,
    form: null,
    baseUnit: 'piece',
    packLevels: levelsOf(packs),
  },
})
/**
 * By default the merge names the product that `stocks` gives the item, so the two fit together.
 * Another `localProductId` makes a merge that contradicts the stocking and must move nothing. The
 * packs are always a box of 10, which is why the merge cases stock that size.
 */
const merges = (stockItemId: string, productId: string, localProductId = `product of ${stockItemId}`) => ({
  type: 'productMerged',
  version: 1,
  payload: { stockItemId, localProductId, productId, levels: levelsOf({ box: 10 }) },
})
/**
 * With `owner` left false, the rights of the staff member hang on `roleIds` alone. The cases use
 * that for "esi", whose role gains or loses `editStockItems`.
 */
const hires = (staffMemberId: string, roleIds: string[], owner = false) => ({
  type: 'staffMemberAdded',
  version: 1,
  payload: {
    staffMemberId,
    businessId,
    name: staffMemberId,
    owner,
    pharmacyId,
    roleIds,
    pinHash: 'hash',
    pinIsOneTime: true,
    by: null,
  },
})
/**
 * The role id is fixed, so `hires` must be given "keeper" for this role to apply, and `allows`
 * changes the same role.
 */
const defines = (permissions: string[]) => ({
  type: 'roleDefined',
  version: 1,
  payload: { roleId: 'keeper', businessId, name: 'Keeper', permissions, by: null },
})
/**
 * Carries the permissions of before as well as the new ones, so a case has to repeat in the second
 * argument what `defines` set.
 */
const allows = (permissions: string[], previousPermissions: string[]) => ({
  type: 'roleChanged',
  version: 2,
  payload: { roleId: 'keeper', permissions, previousPermissions },
})

/**
 * One owner for each PC, with the PC's letter as id. All three are entered by PC a at minute 0,
 * before what the cases do at minute 1 or later.
 */
const OWNERS = ['a', 'b', 'c'].map((pc): Happening => ({ pc: 'a', at: 0, does: hires(pc, [], true) }))

/**
 * A name that starts with "and" or "those" reads on from the case above, yet each case runs by
 * itself. In the first, x is stocked with a box price only. Strip is then priced 700 at minute 2
 * and 650 at minute 3, so 700 stands and "strip 700/650" waits. In the case where a box changes
 * size, 4500 was for 100 units and lapses at 120. When the box holds 100 again, 4500 returns, and
 * the 5000 that was set for 120 doesn't count.
 */
const cases: Record<string, Case> = {
  'the earlier of two first prices set at sales stands, and the other is its rival': {
    deeds: [
      { pc: 'a', at: 1, does: stocks('x', { box: 4500 }, { box: 100, strip: 10 }) },
      { pc: 'b', at: 2, does: prices('strip', 700, 10) },
      { pc: 'c', at: 3, does: prices('strip', 650, 10) },
    ],
    stands: { x: 'box 4500, strip 700' },
    waits: ['strip 700/650'],
  },
  'a product stocked on two PCs is one stock item at the prices of the first, and of the second where it had none': {
    deeds: [
      { pc: 'a', at: 1, does: stocks('x', { box: 4500 }, { box: 100, strip: 10 }) },
      { pc: 'b', at: 2, does: stocks('x', { strip: 600, box: 4400 }, { box: 100, strip: 10 }) },
      { pc: 'c', at: 3, does: stocks('x', { box: 4500 }, { box: 100, strip: 10 }) },
    ],
    stands: { x: 'box 4500, strip 600' },
    waits: ['box 4500/4400'],
  },
  'a broken PC gives nothing away': {
    deeds: [
      { pc: 'a', at: 1, does: stocks('x', { box: -4500 }, { box: 100 }) },
      { pc: 'b', at: 2, does: stocks('x', { box: 4500 }, { box: 100 }) },
      { pc: 'c', at: 3, does: prices('box', -1, 100) },
    ],
    stands: { x: 'box 4500' },
  },
  'a price given when it was stocked goes before an earlier one set at a sale': {
    deeds: [
      { pc: 'b', at: 1, does: prices('box', 4000, 100) },
      { pc: 'a', at: 2, does: stocks('x', { box: 4500 }, { box: 100 }) },
    ],
    stands: { x: 'box 4500' },
    waits: ['box 4500/4000'],
  },
  'a pack that changed its size has no price until it is priced again': {
    deeds: [
      { pc: 'a', at: 1, does: stocks('x', { box: 4500, strip: 600 }, { box: 100, strip: 10 }) },
      { pc: 'b', at: 2, does: accepts({ box: 120, strip: 10 }) },
    ],
    stands: { x: 'strip 600' },
  },
  'and its first price again once it holds what it held': {
    deeds: [
      { pc: 'a', at: 1, does: stocks('x', { box: 4500, strip: 600 }, { box: 100, strip: 10 }) },
      { pc: 'b', at: 2, does: accepts({ box: 120, strip: 10 }) },
      { pc: 'b', at: 3, does: prices('box', 5000, 120) },
      { pc: 'c', at: 4, does: accepts({ box: 100, strip: 10 }) },
    ],
    stands: { x: 'box 4500, strip 600' },
  },
  'packs accepted for what was stocked on a fast PC are kept, and can be priced': {
    deeds: [
      { pc: 'a', at: 30, does: stocks('x', { box: 4500, strip: 600 }, { box: 100, strip: 10 }) },
      { pc: 'b', at: 1, does: prices('tray', 900, 20) },
      { pc: 'c', at: 2, does: accepts({ box: 120, strip: 10 }) },
      { pc: 'b', at: 3, does: prices('box', 5000, 120) },
    ],
    stands: { x: 'strip 600, box 5000' },
    waits: ['box 5000'],
  },
  'packs that were given up are gone, also what a fast PC stocked or priced': {
    deeds: [
      { pc: 'a', at: 500, does: stocks('x', { box: 4500, strip: 600 }, { box: 100, strip: 10 }) },
      { pc: 'b', at: 600, does: prices('tray', 900, 20, asAdded('')) },
      { pc: 'c', at: 1, does: accepts({ box: 100 }) },
    ],
    stands: { x: 'box 4500' },
  },
  'a pack that is listed after a fast PC chose the packs can be priced': {
    deeds: [
      { pc: 'a', at: 1, does: stocks('x', { box: 4500 }, { box: 100 }) },
      { pc: 'b', at: 500, does: accepts({ box: 100 }) },
      { pc: 'c', at: 2, does: prices('tray', 900, 20, firstOf('b', 500)) },
    ],
    stands: { x: 'box 4500, tray 900' },
    waits: ['tray 900'],
  },
  'a pack that was given up, and is listed again, costs what it is priced at now': {
    deeds: [
      { pc: 'a', at: 1, does: stocks('x', { box: 4500, strip: 600 }, { box: 100, strip: 10 }) },
      { pc: 'b', at: 2, does: accepts({ strip: 10 }) },
      { pc: 'c', at: 3, does: prices('box', 9900, 100, firstOf('b', 2)) },
    ],
    stands: { x: 'strip 600, box 9900' },
    waits: ['box 9900'],
  },
  'and once it is kept again, however it was spelled': {
    deeds: [
      { pc: 'a', at: 1, does: stocks('x', { Boxes: 4500, strip: 600 }, { Boxes: 100, strip: 10 }) },
      { pc: 'b', at: 2, does: accepts({ strip: 10 }) },
      { pc: 'c', at: 3, does: prices('box', 9900, 100, firstOf('b', 2)) },
      { pc: 'a', at: 4, does: accepts({ box: 100, strip: 10 }) },
    ],
    stands: { x: 'strip 600, box 9900' },
    waits: ['box 9900'],
  },
  "a pack of one's own product that a fast PC priced is gone once others are chosen": {
    deeds: [
      { pc: 'a', at: 1, does: stocks('x', { strip: 600 }, { strip: 10 }, { levels: undefined }) },
      { pc: 'b', at: 600, does: prices('carton', 9900, 86) },
      { pc: 'c', at: 2, does: accepts({ strip: 10 }) },
    ],
    stands: { x: 'strip 600' },
  },
  'a pack priced under two spellings is listed once': {
    deeds: [
      { pc: 'b', at: 1, does: stocks('x', { Boxes: 4500 }, { Boxes: 100 }) },
      { pc: 'a', at: 2, does: stocks('x', { box: 4400 }, { box: 100 }) },
      { pc: 'c', at: 1, does: prices('BOX', 4300, 100) },
    ],
    stands: { x: 'Boxes 4500' },
    waits: ['BOX 4300'],
  },
  'prices of who was given the right elsewhere need no review': {
    deeds: [
      { pc: 'a', at: 0, does: defines(['sell']) },
      { pc: 'a', at: 0, does: hires('esi', ['keeper']) },
      { pc: 'a', at: 1, does: allows(['sell', 'editStockItems'], ['sell']) },
      { pc: 'b', at: 2, does: stocks('x', { box: 4500 }, { box: 100 }, { by: 'esi' }) },
    ],
    stands: { x: 'box 4500' },
  },
  'those of who had lost it do': {
    deeds: [
      { pc: 'a', at: 0, does: defines(['sell', 'editStockItems']) },
      { pc: 'a', at: 0, does: hires('esi', ['keeper']) },
      { pc: 'b', at: 1, does: stocks('x', { box: 4500 }, { box: 100 }, { by: 'esi' }) },
      { pc: 'a', at: 2, does: allows(['sell'], ['sell', 'editStockItems']) },
      { pc: 'b', at: 3, does: stocks('y', { box: 900 }, { box: 100 }, { by: 'esi' }) },
    ],
    stands: { x: 'box 4500', y: 'box 900' },
    waits: ['box 900'],
  },
  "a local product's stock item is sold by the product's packs, and by those it had when it was merged": {
    deeds: [
      { pc: 'a', at: 1, does: addsProduct('product of x', { box: 10 }) },
      { pc: 'a', at: 2, does: stocks('x', { box: 4500 }, { box: 10 }, { levels: undefined }) },
      { pc: 'b', at: 3, does: merges('x', 'listed') },
    ],
    stands: { 'x on listed': 'box 4500' },
  },
  'of two stock items merged onto one product the earlier follows it': {
    deeds: [
      { pc: 'a', at: 1, does: stocks('x', { box: 100 }, { box: 10 }) },
      { pc: 'b', at: 1, does: stocks('y', { box: 200 }, { box: 10 }) },
      { pc: 'b', at: 3, does: merges('y', 'listed') },
      { pc: 'c', at: 2, does: merges('x', 'listed') },
    ],
    stands: { 'x on listed': 'box 100', y: 'box 200' },
  },
  'whoever stocked the product itself keeps it from all who were merged onto it': {
    deeds: [
      { pc: 'a', at: 1, does: stocks('x', { box: 100 }, { box: 10 }) },
      { pc: 'b', at: 2, does: merges('x', 'listed') },
      { pc: 'c', at: 3, does: stocks('z', { box: 300 }, { box: 10 }, { productId: 'listed' }) },
    ],
    stands: { x: 'box 100', 'z on listed': 'box 300' },
  },
  'and gives them back the packs of before, whatever was chosen for the product meanwhile': {
    deeds: [
      { pc: 'a', at: 1, does: addsProduct('product of x', { box: 10 }) },
      { pc: 'a', at: 2, does: stocks('x', { box: 100 }, { box: 10 }, { levels: undefined }) },
      { pc: 'b', at: 3, does: merges('x', 'listed') },
      { pc: 'b', at: 4, does: accepts({ box: 12 }) },
      { pc: 'b', at: 5, does: prices('box', 120, 12, firstOf('b', 4)) },
      { pc: 'c', at: 3, does: stocks('z', { box: 300 }, { box: 12 }, { productId: 'listed' }) },
    ],
    stands: { x: 'box 100', 'z on listed': 'box 300' },
  },
  'who is merged after all is sold by the packs that were chosen': {
    deeds: [
      { pc: 'a', at: 1, does: stocks('x', { box: 100 }, { box: 10 }) },
      { pc: 'a', at: 1, does: stocks('y', { box: 200 }, { box: 10 }) },
      { pc: 'a', at: 4, does: merges('x', 'listed') },
      { pc: 'a', at: 5, does: accepts({ box: 12 }) },
      { pc: 'a', at: 6, does: prices('box', 120, 12, firstOf('a', 5)) },
      { pc: 'b', at: 3, does: merges('y', 'listed') },
      { pc: 'c', at: 2, does: merges('y', 'another') },
    ],
    stands: { 'x on listed': 'box 120', 'y on another': 'box 200' },
    waits: ['box 120'],
  },
  'a merge of another product than was stocked moves nothing, and stands in no way': {
    deeds: [
      { pc: 'a', at: 2, does: stocks('x', { box: 100 }, { box: 10 }) },
      { pc: 'b', at: 1, does: merges('x', 'listed', 'unheard of') },
      { pc: 'c', at: 3, does: stocks('z', { box: 300 }, { box: 10 }, { productId: 'listed' }) },
    ],
    stands: { x: 'box 100', 'z on listed': 'box 300' },
  },
  'and keeps it from being merged': {
    deeds: [
      { pc: 'a', at: 1, does: stocks('x', { box: 100 }, { box: 10 }) },
      { pc: 'b', at: 2, does: merges('x', 'listed', 'unheard of') },
      { pc: 'c', at: 3, does: merges('x', 'listed') },
    ],
    stands: { x: 'box 100' },
  },
  'nobody is merged onto the product of a stock item that was merged itself': {
    deeds: [
      { pc: 'a', at: 1, does: stocks('x', { box: 100 }, { box: 10 }) },
      { pc: 'a', at: 1, does: stocks('y', { box: 200 }, { box: 10 }) },
      { pc: 'b', at: 2, does: merges('x', 'listed') },
      { pc: 'b', at: 3, does: merges('y', 'product of x') },
      { pc: 'c', at: 4, does: stocks('z', { box: 300 }, { box: 10 }, { productId: 'listed' }) },
    ],
    stands: { x: 'box 100', y: 'box 200', 'z on listed': 'box 300' },
  },
  'who leaves a product for one that it was merged onto earlier makes room for the next': {
    deeds: [
      { pc: 'a', at: 1, does: stocks('x', { box: 100 }, { box: 10 }) },
      { pc: 'a', at: 1, does: stocks('y', { box: 200 }, { box: 10 }) },
      { pc: 'b', at: 3, does: merges('x', 'listed') },
      { pc: 'b', at: 4, does: merges('y', 'listed') },
      { pc: 'c', at: 2, does: merges('x', 'another') },
    ],
    stands: { 'x on another': 'box 100', 'y on listed': 'box 200' },
  },
}

const stockItems = async () => {
  const items = await listener.db.selectFrom('stock_items').selectAll().orderBy('id').execute()
  return Object.fromEntries(
    items.map(({ id, product_id, prices }) => {
      // The prices are stored as JSON text in one column. Their order is kept in the joined
      // string, so a case also fixes the order in which packs are listed, as in "strip 600, box
      // 5000".
      const list: LevelPrice[] = JSON.parse(prices)
      // An item still on the product that `stocks` gives by default appears under its bare id. Any
      // other product is spelled out, whether a merge moved the item there or it was stocked so,
      // as with "z on listed".
      const where = product_id === `product of ${id}` ? id : `${id} on ${product_id}`
      return [where, list.map(({ packLevel, price }) => `${packLevel} ${price}`).join(', ')]
    }),
  )
}

const waiting = async () => {
  const prices = await listener.db.selectFrom('pack_level_prices').selectAll().where('review', '=', 1).execute()
  // The query asks for no order, so the strings are sorted here. A case with several waiting
  // prices has to list them in sorted order too.
  return prices.map(({ pack_level, state }) => `${pack_level} ${state}`).sort()
}

// A case without `waits` claims that no price waits for review, since the default is an empty list
// and not a skipped check.
test.each(Object.entries(cases))('%s', async (_, { deeds, stands, waits = [] }) => {
  await hearInEveryOrder(listener, [...OWNERS, ...deeds], async order => {
    // `order` is passed as the message, so a failure tells which order of hearing led to it.
    expect(await stockItems(), order).toEqual(stands)
    expect(await waiting(), order).toEqual(waits)
  })
})

// Each entry contradicts the stocking of x and its later merge: the first gives x another product
// from the start, the second gives the product of x to y as well. No particular outcome is
// demanded, only the same one on every hearer.
test.each<[string, ReturnType<typeof stocks>]>([
  ["a stock item's id for the product that it was merged onto", stocks('x', {}, { box: 10 }, { productId: 'listed' })],
  ["another id for a merged stock item's product", stocks('y', {}, { box: 10 }, { productId: 'product of x' })],
])('%s, from a broken PC, leaves no two PCs with different stock items', async (_, { payload }) => {
  const [stocking, merging, broken] = [await openPc('a'), await openPc('b'), await openPc('c')]
  await stocking.write((_, add) => add('stockItemAdded', stocks('x', { box: 100 }, { box: 10 }).payload))
  // If the clocks start alike, the broken PC's 30 seconds put its entry between the stocking and
  // the merge, whatever the order of hearing.
  merging.clock.now += 60_000
  await merging.write((_, add) => add('productMerged', { ...merges('x', 'listed').payload, listed: null, by: 'esi' }))
  broken.clock.now += 30_000
  await broken.write((_, add) => add('stockItemAdded', payload))

  let first: Awaited<ReturnType<typeof projectedRows>> | undefined
  // Four of the six possible orders. They include hearing the broken entry before the stocking,
  // and the merge before the stocking that it builds on.
  for (const order of [
    [stocking, merging, broken],
    [stocking, broken, merging],
    [broken, stocking, merging],
    [merging, broken, stocking],
  ]) {
    const hearer = await openPc('hearer')
    for (const pc of order) await bring(pc, hearer)
    // Opens the PC a second time on the same database, as after a restart, so that the rows
    // compared are those that outlast a new start.
    await openPc('hearer', { db: hearer.db })
    const rows = await projectedRows(hearer)
    // The first order sets the measure and is compared with itself. The three later ones are held
    // against it.
    first ??= rows
    compareRows('Two PCs', rows, first)
    await hearer.close()
  }
  await Promise.all([stocking, merging, broken].map(pc => pc.close()))
})

test("a broken PC can't have one product sold as another", async () => {
  const [stocking] = await openStaffedPcs('a')
  const [soap, gauze] = await stockShelves(stocking, ['Soap', 'Gauze'])
  // Searches for each name and joins the results, soap first. A product that took the place of the
  // other, or a stock item found twice, would change this list.
  const soldAs = async ({ core }: PharmacyPc) => {
    const found = [await core.query({ type: 'searchStockItems', text: 'Soap' })]
    found.push(await core.query({ type: 'searchStockItems', text: 'Gauze' }))
    return found.flat()
  }
  const sold = await soldAs(stocking)
  // Also makes sure that there are exactly two results, which the `sold[1]!` below relies on.
  expect(sold).toMatchObject([{ stockItemId: soap.stockItemId }, { stockItemId: gauze.stockItemId }])

  // Claims that the stock item of the soap holds the product of the gauze. If a PC believed it,
  // the soap would be sold as gauze.
  const soapAsGauze = stocks(soap.stockItemId, { strip: 1 }, { strip: 10 }, { productId: sold[1]!.productId })
  // The negative minute dates the entry an hour before minute 0, so that it claims to be the
  // earlier stocking.
  const backDated = entriesOf([{ pc: 'b', at: -60, does: soapAsGauze }], pharmacyId)
  for (const isHeardFirst of [true, false]) {
    const hearer = await openPc('hearer')
    if (isHeardFirst) await hearer.core.log.receive(backDated)
    await bring(stocking, hearer)
    // In the first round this is the second time that the entry arrives, so the round also shows
    // that a repeat changes nothing. In the other round it comes only after the true stocking.
    await hearer.core.log.receive(backDated)
    expect(await soldAs(hearer)).toEqual(sold)
    // The projections are built once more from the log, and must agree with what hearing the
    // entries one after another gave.
    await hearer.core.rebuildProjections()
    expect(await soldAs(hearer)).toEqual(sold)
    await hearer.close()
  }
  await stocking.close()
})
