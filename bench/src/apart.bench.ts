/**
 * A PC that was apart for a week brings 5,000 entries, and the counter goes on selling meanwhile: how long a sale waits at
 * most, beside a sale that nothing holds up.
 */
import { openTurn, pacedLog } from '@corvessa/app/testing'
import {
  bring,
  chanceOf,
  entriesOf,
  type Happening,
  openPc,
  openTill,
  sell,
  staffPcs,
  stockShelves,
} from '@corvessa/testing'
import { measure, medianTime } from './measure.ts'

const ENTRIES = 5000
const WEEK = 7 * 86_400_000

const chance = chanceOf(5)
const [pc, apart] = await staffPcs(await openPc('a', { openTurn }), await openPc('b', { openTurn }))
const goods = await stockShelves(
  pc,
  Array.from({ length: 300 }, (_, at) => `Product ${at}`),
)
await bring(pc, apart)
await openTill(pc)
await openTill(apart)

const sellAt = (at: typeof pc) =>
  sell(
    at,
    [1, 2, 3].map(quantity => ({ ...chance.pick(goods), quantity })),
  )
const entriesAt = async (at: typeof pc) =>
  (await at.core.log.heads()).find(({ deviceId }) => deviceId === at.core.device.id)!.sequence
const before = await entriesAt(apart)
for (let made = 0; made < ENTRIES; made = (await entriesAt(apart)) - before) {
  await sellAt(apart)
  apart.clock.now += Math.floor((2 * WEEK) / ENTRIES)
  pc.clock.now = apart.clock.now
  if (chance.below(2)) await sellAt(pc)
}
const undisturbed = await medianTime(100, () => sellAt(pc))

/** Entries come in parts, each as a message of its own. */
const PART = 200
const nextMessage = () => new Promise(resolve => setImmediate(resolve))

let bringing = true
let longest = 0
// Measured from one answer to the next, as for a sale that is asked for right after the answer before it.
const selling = (async () => {
  for (let answered = performance.now(); bringing; ) {
    await nextMessage()
    await sellAt(pc)
    longest = Math.max(longest, performance.now() - answered)
    answered = performance.now()
  }
})()
const start = performance.now()
const { id } = apart.core.device
for (let after = 0; after < (await entriesAt(apart)); after += PART) {
  await nextMessage()
  await pc.core.log.receive(await apart.core.log.read(id, after, PART))
}
const whole = performance.now() - start
bringing = false
await selling
measure('week-apart', { value: whole, unit: 'ms', raw: undisturbed })
measure('week-apart-longest-wait', { value: longest, unit: 'ms', raw: undisturbed })

await pc.close()
await apart.close()

/**
 * How long each of many deliveries of one stock item takes. Two PCs made them by turns, and the entries of one PC come after
 * those of the other.
 */
const eachDeliveryOfOne = async (count: number): Promise<number> => {
  const pc = await openPc('c', { openTurn })
  const delivered = { packLevel: 'strip', baseUnitsPerPack: 10, quantity: 1, baseUnitQuantity: 10, stockItemId: 'i' }
  const happenings = Array.from({ length: count }, (_, at): Happening => {
    const lines = [{ ...delivered, batchId: `batch ${at}`, batchNumber: 'B', expiry: '2028-01-31', costPerPack: 5 }]
    const payload = { deliveryId: `delivery ${at}`, supplierInvoiceNumber: 'INV', lines }
    return { pc: at % 2 === 0 ? 'a' : 'b', at, does: { type: 'delivery', version: 2, payload } }
  })
  const entries = entriesOf(happenings, pc.core.device.pharmacyId)
  const log = pacedLog(pc.core.log)
  const start = performance.now()
  for (const from of ['b', 'a']) {
    const chain = entries.filter(({ deviceId }) => deviceId === from)
    for (let at = 0; at < chain.length; at += PART) await log.receive(chain.slice(at, at + PART))
  }
  const each = (performance.now() - start) / count
  await pc.close()
  return each
}
const raw = await eachDeliveryOfOne(500)
measure('delivery-among-10000-of-one', { value: await eachDeliveryOfOne(10_000), unit: 'ms', raw })
