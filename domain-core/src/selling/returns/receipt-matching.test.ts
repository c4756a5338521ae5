/*
 * Plays short histories of sales, returns and voids on several PCs to one listening PC, and checks
 * what its tables then say of each return. The helpers build the entries' payloads. Those that
 * belong to the sale carry one receipt number, which is what brings them together in the matching.
 * A case lists what happens, on which PC and when, and the result expected after every order of
 * hearing it. That result is held against both the row in `sale_returns` and the flags in
 * `exceptions`. The last test does without fixed cases and runs seeded random ones.
 */
import {
  creditDeeds,
  type Happening,
  hearInEveryOrder,
  openForTrade,
  openPc,
  returnDeeds,
  runRandomPharmacy,
  SAID_TIMES,
  tradingDeeds,
} from '@corvessa/testing'
import { expect, test } from 'vitest'

type Does = Happening['does']

/**
 * Minutes in a day, the unit of `at` in the cases. The limit for a match counts as passed at
 * exactly seven days, so `7 * DAY` makes a waiting return late and `7 * DAY - 1` doesn't.
 */
const DAY = 24 * 60

const approval = { approvalId: 'x', requestedBy: 'r', approvedBy: 'm', approvedAt: 1, reason: 'notNeeded', note: null }
/**
 * The cases change one field at a time from this: a `unitPrice` of 400 is flagged as
 * `priceDiffers`, while a `packLevel` of "Strips" is still taken for the same pack.
 */
const soap = { stockItemId: 'soap', packLevel: 'strip', baseUnitsPerPack: 10, unitPrice: 500 }

/**
 * Two packs of soap give a `baseUnitQuantity` of 20 and a `lineTotal` of 1000. The 10 here has to
 * stay equal to the `baseUnitsPerPack` of the goods.
 */
const of = (goods: typeof soap, quantity: number) => ({
  ...goods,
  quantity,
  baseUnitQuantity: 10 * quantity,
  lineTotal: quantity * goods.unitPrice,
})

const sold = (...quantities: number[]): Does => ({
  type: 'sale',
  version: 6,
  payload: {
    saleId: 's',
    receiptSequence: 1,
    receiptNumber: 'AX-000001',
    currency: 'GHS',
    total: 0,
    lines: quantities.map(quantity => of(soap, quantity)),
  },
})

const voided: Does = {
  type: 'saleVoided',
  version: 2,
  payload: {
    voidId: 'v',
    saleId: 's',
    tillSessionId: 't',
    receiptNumber: 'AX-000001',
    total: 0,
    stock: [],
    payments: [],
    approval,
  },
}

/**
 * The `returnNumber` repeats the id on purpose: a flag names its return by number and
 * `sale_returns` by id, and the test looks both up under the same key of `found`.
 */
const made = (returnId: string) => ({
  returnId,
  receiptNumber: 'AX-000001',
  tillSessionId: 't',
  returnSequence: 1,
  returnNumber: returnId,
  currency: 'GHS',
  countryPackVersion: '1',
  total: 500,
  approval,
})

/**
 * Has the return's receipt number, but its type isn't one that is noted under a receipt, so it
 * adds no point there and must leave the match as it was.
 */
const paidOut = (returnId: string): Does => ({
  type: 'returnRefundedInCash',
  version: 1,
  payload: { ...made(returnId), saleId: 's', creditAccountId: 'c', amount: 500 },
})

/**
 * A return made with the sale at hand: it names the sale and the place of the line in it, counted
 * from 0. The matching can still find that too much came back.
 */
const returned = (returnId: string, line: number, quantity: number): Does => ({
  type: 'saleReturned',
  version: 2,
  payload: {
    ...made(returnId),
    saleId: 's',
    lines: [{ ...of(soap, quantity), line, batchId: null, restock: true, tax: null }],
    refund: { cash: 500, credit: 0, creditAccountId: null },
  },
})

/**
 * Names neither a sale nor the lines of one. Both have to be found by the matching, which writes
 * -1 for a line that it can't place.
 */
const unseen = (returnId: string, ...goods: [typeof soap, number][]): Does => ({
  type: 'unseenSaleReturned',
  version: 1,
  payload: {
    ...made(returnId),
    lines: goods.map(([item, quantity]) => ({ ...of(item, quantity), restock: true })),
  },
})

/**
 * Has nothing to do with any receipt. It only brings a time, which can show that the days for a
 * match are over or that a PC's clock ran ahead.
 */
const later: Does = { type: 'pinRefused', version: 1, payload: { staffMemberId: 'r' } }

/** What the list of returns shows of each: its sale, or that it waits or is late, and how it differs. */
test.each<[what: string, happenings: Happening[], found: Record<string, string>]>([
  [
    'two lines of one product meet two lines of the sale, and a third none',
    [
      { pc: 'a', at: 0, does: sold(1, 2) },
      { pc: 'b', at: 5, does: unseen('u', [soap, 1], [soap, 1], [soap, 1]) },
    ],
    { u: 's 0,1,-1 notOnSale' },
  ],
  [
    'a return by a slow clock meets its sale at the sale',
    [
      { pc: 'b', at: 0, does: unseen('u', [{ ...soap, unitPrice: 400 }, 1]) },
      { pc: 'a', at: 5, does: sold(1) },
    ],
    { u: 's 0 priceDiffers' },
  ],
  [
    'a pack that another PC spells differently is the pack that was sold',
    [
      { pc: 'a', at: 0, does: sold(1) },
      { pc: 'b', at: 5, does: unseen('u', [{ ...soap, packLevel: 'Strips' }, 1]) },
    ],
    { u: 's 0 ' },
  ],
  [
    'more came back than was sold, here and there',
    [
      { pc: 'a', at: 0, does: sold(3, 1) },
      { pc: 'a', at: 5, does: returned('r', 0, 2) },
      { pc: 'a', at: 6, does: returned('other line', 1, 1) },
      { pc: 'b', at: 7, does: unseen('u', [soap, 2]) },
    ],
    { r: 's 0 moreThanSold', 'other line': 's 1 ', u: 's 0 moreThanSold' },
  ],
  [
    'more came back than was sold by a clock that ran ahead',
    [
      { pc: 'a', at: 60, does: sold(3) },
      { pc: 'b', at: 5, does: returned('r', 0, 2) },
      { pc: 'c', at: 6, does: returned('q', 0, 2) },
    ],
    { r: 's 0 moreThanSold', q: 's 0 moreThanSold' },
  ],
  [
    'the sale was voided, before one came back and after another',
    [
      { pc: 'a', at: 0, does: sold(1) },
      { pc: 'b', at: 5, does: unseen('u', [soap, 2]) },
      { pc: 'a', at: 6, does: voided },
      { pc: 'c', at: 7, does: returned('r', 0, 1) },
    ],
    { u: 's 0 saleVoided,moreThanSold', r: 's 0 saleVoided,moreThanSold' },
  ],
  [
    'no sale after seven days, by a clock that was right',
    [
      { pc: 'b', at: 0, does: unseen('u', [soap, 1]) },
      { pc: 'a', at: 7 * DAY, proven: true, does: later },
    ],
    { u: 'late noMatch' },
  ],
  [
    'no time is proven, or not so late',
    [
      { pc: 'b', at: 0, does: unseen('u', [soap, 1]) },
      { pc: 'a', at: 7 * DAY - 1, proven: true, does: later },
      { pc: 'a', at: 8 * DAY, does: later },
    ],
    { u: 'waits ' },
  ],
  [
    'only a clock that was ahead had it late',
    [
      { pc: 'b', at: 0, does: unseen('u', [soap, 1]) },
      { pc: 'a', at: 20 * DAY, proven: true, does: later },
      { pc: 'a', at: 1 * DAY, does: later },
      { pc: 'a', at: 2 * DAY, does: later },
    ],
    { u: 'waits ' },
  ],
  [
    'a sale made in time and heard of late takes the flag back',
    [
      { pc: 'a', at: 0, does: sold(1) },
      { pc: 'b', at: 5, does: unseen('u', [soap, 1]) },
      { pc: 'c', at: 9 * DAY, proven: true, does: later },
    ],
    { u: 's 0 ' },
  ],
  [
    'a sale timed after the seven days came too late',
    [
      { pc: 'b', at: 0, does: unseen('u', [soap, 1]) },
      { pc: 'c', at: 8 * DAY, proven: true, does: later },
      { pc: 'a', at: 9 * DAY, does: sold(1) },
    ],
    { u: 's 0 noMatch' },
  ],
  [
    'a PC pays out in cash what it took back itself, whatever a broken one says',
    [
      { pc: 'a', at: 0, does: sold(2) },
      { pc: 'a', at: 5, does: returned('r', 0, 1) },
      { pc: 'b', at: 10, does: paidOut('r') },
    ],
    { r: 's 0 ' },
  ],
])('returns meet their sale in whatever order they are heard of: %s', async (_, happenings, found) => {
  const pc = await openPc('listener', { timeProofs: SAID_TIMES })
  await hearInEveryOrder(pc, happenings, async order => {
    const rows = await pc.db.selectFrom('sale_returns').selectAll().execute()
    const shown = rows.map(({ id, sale_id, waiting, no_match, lines, mismatches, mismatch }) => {
      const kinds: string[] = JSON.parse(mismatches)
      // The single column must repeat the first of the kinds in the list, or be null when the list
      // is empty.
      expect(mismatch).toBe(kinds[0] ?? null)
      const places = JSON.parse(lines).map(({ line }: { line: number }) => line)
      // Once the sale is met, the row shows it even if it came too late: that reads "s 0 noMatch",
      // with the lateness only among the kinds. "late" is for a return that still has no sale. The
      // array of places turns into text with commas, such as "0,1,-1".
      const state = waiting === 0 ? `${sale_id} ${places}` : no_match ? 'late' : 'waits'
      // Without kinds this ends in a space, as in "s 0 ", and the expected texts need that space
      // too.
      return [id, `${state} ${kinds}`]
    })
    expect(Object.fromEntries(shown), order).toEqual(found)
    const flags = await pc.db
      .selectFrom('exceptions')
      .select(['subject', 'detail'])
      .where('kind', '=', 'returnMismatch')
      .execute()
    // Takes the kinds from after the last space: "s 0 saleVoided,moreThanSold" gives two flags,
    // and "waits " gives none, because what follows its space is empty.
    const kindsFound = Object.entries(found).flatMap(([subject, shown]) =>
      (shown.split(' ').at(-1) || '').split(',').flatMap(detail => (detail ? [{ subject, detail }] : [])),
    )
    // `arrayContaining` lets extra flags pass, so the length is checked as well. A flag left over
    // from an earlier match would show here.
    expect(flags, order).toHaveLength(kindsFound.length)
    expect(flags, order).toEqual(expect.arrayContaining(kindsFound))
  })
  await pc.close()
})

// The seed is part of the title, so a failure tells which run to repeat.
test.each([1, 2, 3, 4])('PCs apart take goods back and find the same in the end (seed %d)', async seed => {
  const deeds = [...returnDeeds, ...tradingDeeds, ...creditDeeds]
  await runRandomPharmacy({ seed, deeds, start: openForTrade })
})
