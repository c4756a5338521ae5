/**
 * What makes people wait in a pharmacy with three years of trade behind it: another PC that was apart for a fortnight brings
 * its entries, a count of thousands of stock items is approved, and the program starts after an update. The longest that a
 * sale waits for its turn stands beside the longest wait on a PC that does nothing else.
 *
 *   node scripts/run.js bench/src/three-years-recording.bench.ts apart count    # only these; there are also: index, update
 */
import { copyFile, mkdtemp, rm } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { copyBetweenParts, copyLog, copyWhenQuiet, pacedLog } from '@corvessa/app/testing'
import type { PharmacyPc } from '@corvessa/testing'
import { measure } from './measure.ts'
import { keepThreeYears, openThreeYears, ownerOf, readApart } from './three-years/pharmacy.ts'
import { watchWaits } from './waits.ts'

/** How many entries come in one message. */
const FRAME = 200
const COUNTED = 3100

const kept = await keepThreeYears()
const folder = await mkdtemp(path.join(path.dirname(kept), 'recording-'))
const file = path.join(folder, 'copy.db')
await copyFile(kept, file)

/** The longest that a sale waits for its turn during the work, in milliseconds. */
const longestWait = async (pc: PharmacyPc, work: () => Promise<unknown>): Promise<number> => {
  const longest = watchWaits(pc)
  await work()
  return longest()
}

const measures: Record<string, () => Promise<void>> = {
  apart: async () => {
    const { pc, database } = await openThreeYears(file)
    copyWhenQuiet(database)
    const raw = await longestWait(pc, () => setTimeout(10_000))
    const entries = await readApart(kept)
    const log = pacedLog(
      pc.core.log,
      copyBetweenParts(() => copyLog(database)),
    )
    const began = performance.now()
    const value = await longestWait(pc, async () => {
      for (let at = 0; at < entries.length; at += FRAME) await log.receive(entries.slice(at, at + FRAME))
    })
    measure('fortnight-apart', { value: performance.now() - began, unit: 'ms', raw })
    measure('fortnight-apart-sale-waits', { value, unit: 'ms', raw })
    await pc.close()
  },

  count: async () => {
    const { pc } = await openThreeYears(file)
    const { core, db } = pc
    const raw = await longestWait(pc, () => setTimeout(10_000))
    const { countId } = await core.execute({ type: 'startStockCount' })
    const items = await db.selectFrom('stock_item_quantities').selectAll().limit(COUNTED).execute()
    for (const [at, { stock_item_id: stockItemId, quantity }] of items.entries()) {
      const parts = [{ quantity: Math.max(0, quantity + (at % 3) - 1) }]
      await core.execute({ type: 'countStockItem', countId, stockItemId, parts })
    }
    await core.execute({ type: 'finishStockCount', countId })
    const action = { kind: 'stockCount', countId, override: true } as const
    const { staffMemberId: approverId, pin } = await ownerOf(pc)
    const approver = { approverId, pin, reason: 'countDifference' }
    const answer = await core.execute({ type: 'approveProtectedAction', action, ...approver })
    if (answer.outcome !== 'approved') throw new Error(answer.outcome)
    const { approvalId } = answer
    const began = performance.now()
    const value = await longestWait(pc, () =>
      core.execute({ type: 'approveStockCount', countId, override: true, approvalId }),
    )
    measure('count-approved', { value: performance.now() - began, unit: 'ms', raw })
    measure('count-approved-sale-waits', { value, unit: 'ms', raw })
    await pc.close()
  },

  index: () =>
    startAfter('index', 'projectionIndexes', value => value.replace('"activity_device_position"', '"other"')),
  update: () => startAfter('update', 'projectionsVersion', () => ''),
}

/** How long the program takes to start on what an earlier one left, beside a start that finds all as it should be. */
const startAfter = async (name: string, key: string, earlier: (value: string) => string): Promise<void> => {
  const { pc, started: raw } = await openThreeYears(file)
  const meta = await pc.db.selectFrom('core_meta').select('value').where('key', '=', key).executeTakeFirst()
  const value = earlier(meta?.value ?? '')
  await pc.db.updateTable('core_meta').set({ value }).where('key', '=', key).execute()
  await pc.close()
  const { pc: next, started } = await openThreeYears(file)
  measure(`start-after-${name}`, { value: started, unit: 'ms', raw })
  await next.close()
}

const wanted = process.argv.slice(2)
for (const [name, take] of Object.entries(measures)) if (wanted.length === 0 || wanted.includes(name)) await take()
await rm(folder, { recursive: true, force: true })
