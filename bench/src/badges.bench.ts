/**
 * What reading the badges costs the sale that is recorded right after a change of screen, in a pharmacy with 10,000 stock
 * items, 33,000 batches on its shelves, and 1,000 products of its own that wait for a merge. Sales with and without badges take
 * turns, and every other one empties a batch.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { chanceOf, makeCatalogue, openTill, sell, staffPcs } from '@corvessa/testing'
import { measure, median } from './measure.ts'
import { openPcOnDisk } from './shop.ts'

const STOCKED = 10_000
const OWN = 1000
const BATCHES = 33_000
const LINES = 500
const RUNS = 100

const folder = await mkdtemp(path.join(tmpdir(), 'badges-bench-'))
const { pc: plain, asOne } = await openPcOnDisk(path.join(folder, 'pharmacy.db'))
const [pc] = await staffPcs(plain)
const { core } = pc
const chance = chanceOf(29)
const { products, ...version } = makeCatalogue(2 * STOCKED, chance)
// None needs a prescription.
const copy = { ...version, products: products.map(product => ({ ...product, medicineClass: 'C' })) }
await core.loadMasterCatalogue(copy)
const stocked: { stockItemId: string; packLevel: string }[] = []
await asOne(async () => {
  const listed = copy.products.slice(0, STOCKED - OWN).map(({ productId, packLevels }) => ({ productId, packLevels }))
  const own: typeof listed = []
  for (const { name, strength, form, baseUnit, packLevels } of copy.products.slice(-OWN)) {
    const product = { name, strength, form, baseUnit, packLevels: [...packLevels] }
    own.push({ ...(await core.execute({ type: 'addLocalProduct', ...product })), packLevels })
  }
  for (const { productId, packLevels } of [...listed, ...own]) {
    const packLevel = packLevels[0]!.name
    const item = await core.execute({ type: 'addStockItem', productId, prices: [{ packLevel, price: 500 }] })
    stocked.push({ ...item, packLevel })
  }
  for (let batch = 0; batch < BATCHES; batch += LINES) {
    const lines = Array.from({ length: LINES }, (_, line) => ({
      ...stocked[(batch + line) % STOCKED]!,
      quantity: 1,
      batchNumber: `B${batch}`,
      // One in a hundred has expired, some do soon, and most in a year or two.
      expiry: batch + line < BATCHES / 100 ? '2026-08-31' : `202${7 + chance.below(2)}-0${1 + chance.below(9)}-28`,
      costPerPack: 300,
    }))
    await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: `INV-${batch}`, lines })
  }
  await openTill(pc)
})

const BADGES = ['expired', 'expiryChecks', 'unseen', 'pricesToReview', 'packLevelChanges', 'productMerges'] as const
const readBadges = () =>
  Promise.all([...BADGES.map(of => core.query({ type: 'waitingCount', of })), core.query({ type: 'setupProgress' })])

/** How long the next sale takes, right after the badges have been asked for. */
const saleAfter = async (ask: () => Promise<unknown>) => {
  pc.clock.now += 60_000
  const lines = [{ ...chance.pick(stocked.slice(0, STOCKED - OWN)), quantity: 1 }]
  const asked = ask()
  const start = performance.now()
  await sell(pc, lines)
  const taken = performance.now() - start
  await asked
  return taken
}

const first = performance.now()
await readBadges()
const counted = performance.now() - first
const times = { alone: [] as number[], withBadges: [] as number[] }
for (let run = 0; run < RUNS; run++) {
  times.alone.push(await saleAfter(async () => {}))
  times.withBadges.push(await saleAfter(readBadges))
}
const raw = median(times.alone)
measure('badges-first-of-the-day', { value: counted, unit: 'ms', raw })
measure('sale-after-change-of-screen', { value: median(times.withBadges), unit: 'ms', raw })
measure('slowest-sale-after-change-of-screen', {
  value: Math.max(...times.withBadges),
  unit: 'ms',
  raw: Math.max(...times.alone),
})

await pc.close()
await rm(folder, { recursive: true, force: true })
