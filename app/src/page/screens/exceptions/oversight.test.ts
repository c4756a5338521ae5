/*
 * Lets simulated PCs do random deeds, then reads all their exceptions and activity page by page
 * and checks the texts made from them. The first test uses two healthy PCs and demands whole
 * sentences. The second adds the records of a broken PC and demands only that each line has some
 * text, even where its time can't be told.
 */
import { allDeeds, chanceOf, exchange, openBrokenPc, openForTrade, openPc, passRefusal } from '@corvessa/testing'
import { expect, test } from 'vitest'
import { pcLookup } from '../../words/pcs.ts'
import { activityEntryText } from './activity/activity-words.ts'
import { exceptionApprovalLine, exceptionText } from './exceptions/exception-words.ts'
import { whenText } from './oversight.ts'

/** Finds sentences in which a name or an amount is missing, and lines that have no sentence at all. */
const HOLE =
  /unknown|describe|undefined|null|NaN|[{}]| {2}| ,|,$|: ?(,|$)|^,|(^| )’s|: \/|(of|to|from|for|at) ?[,:/)]|\(\)|[^/] $/i

// Each step picks a PC, moves its clock on by less than 120,000 and tries one deed; passRefusal
// deals with those that are turned down. About one step in thirty also exchanges records.
test('whatever people do, the log and the exceptions tell of it in whole sentences', async () => {
  const chance = chanceOf(5)
  const pcs = [await openPc('ka'), await openPc('kb')]
  await openForTrade(pcs)
  for (let step = 0; step < 1500; step++) {
    const pc = chance.pick(pcs)
    pc.clock.now += chance.below(120_000)
    if (chance.below(30) === 0) await exchange(...pcs)
    await chance.pick(allDeeds)(pc, chance).catch(passRefusal)
  }
  // A last exchange, because only the first PC is read below and its reads should cover what the
  // other one did since.
  await exchange(...pcs)
  const { ownerReads } = pcs[0]!.core
  const told = new Set<string>()

  // Starts as undefined, so the first page is always read, and ends when a page gives null as its
  // next.
  for (let after: string | null | undefined; after !== null; ) {
    const { rows, next } = await ownerReads.exceptions({ limit: 100, after })
    for (const row of rows) {
      told.add(row.kind)
      // An approval line without words leaves "/ " at the end. HOLE lets that pass, but finds a
      // space at the end after any other character.
      expect(`${exceptionText(row, pcLookup(null))} / ${exceptionApprovalLine(row)}`, row.kind).not.toMatch(HOLE)
    }
    after = next
  }
  // Without this, a run that brought about hardly any exceptions would pass with next to nothing
  // checked. The count of entry types below serves the same end.
  expect(told.size).toBeGreaterThan(20)

  told.clear()
  for (let after: string | null | undefined; after !== null; ) {
    const { rows, next } = await ownerReads.activity({ limit: 500, after })
    for (const row of rows) {
      told.add(row.entryType)
      expect(activityEntryText(row), JSON.stringify(row)).not.toMatch(HOLE)
    }
    after = next
  }
  expect(told.size).toBeGreaterThan(60)
  for (const pc of pcs) await pc.close()
})

test('whatever a broken PC records, each line can be shown', async () => {
  const chance = chanceOf(6)
  const pcs = [await openPc('ka')] as const
  const [pc] = pcs
  const brokenPc = openBrokenPc(chance)
  await openForTrade(pcs)
  for (let step = 0; step < 500; step++) {
    pc.clock.now += chance.below(120_000)
    await chance.pick(allDeeds)(pc, chance).catch(passRefusal)
    // Steps 0, 3, 6 and so on, so the broken PC's records get mixed in among ordinary deeds.
    if (step % 3 === 0) await brokenPc.meet(pc)
  }
  const { ownerReads } = pc.core
  let unknownTimes = 0
  for (let after: string | null | undefined; after !== null; ) {
    const { rows, next } = await ownerReads.exceptions({ limit: 100, after })
    for (const row of rows) {
      expect(exceptionText(row, pcLookup(null))).not.toBe('')
      expect(exceptionApprovalLine(row)).toBeTypeOf('string')
      if (whenText(row.at) === 'Unknown time') unknownTimes++
    }
    after = next
  }
  for (let after: string | null | undefined; after !== null; ) {
    const { rows, next } = await ownerReads.activity({ limit: 500, after })
    for (const row of rows) {
      expect(activityEntryText(row)).not.toBe('')
      if (whenText(row.at) === 'Unknown time') unknownTimes++
    }
    after = next
  }
  // Proves that the broken PC did produce times that can't be shown. The first test would fail on
  // such a text, as HOLE matches "unknown".
  expect(unknownTimes).toBeGreaterThan(0)
  await pc.close()
})
