/**
 * The running program in a large pharmacy: 20,000 products, 10,000 of them stocked, 2,000 of its own of which half wait for a
 * merge, and 33,000 batches. Its Owner has signed in, and sells.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openDemoClock, openDemoTimeKey, openRecords, program } from '@corvessa/app/testing'
import { writeEntriesOf } from '@corvessa/domain-core/testing'
import { chanceOf, makeCatalogue, openTill, sell } from '@corvessa/testing'
import { startProgram } from '@corvessa/testing/program'

const WAITING = 1000
const LINES = 100
const SALES_A_DAY = 60
const DAY_MS = 86_400_000

/** Starts the program there. `days` is for how many days the pharmacy has sold. */
export const startLargePharmacy = async ({ days = 0 } = {}) => {
  // The pharmacy is built through its records, with a clock that can be set back, and only then is
  // the program started on the same folder. The order of the steps matters: products come before
  // the stock items that name them, stock before sales, and the second catalogue after the stock
  // items whose packs it changes.
  const chance = chanceOf(40)
  const { products } = makeCatalogue(20_000, chance)
  // Even places are stocked, odd ones are not. The own copies below come from odd places, so none
  // doubles a product that is already on the shelves.
  const stocked = products.filter((_, at) => at % 2 === 0)
  /** The pharmacy's own products. Half of them are in the Master Catalogue too, and wait for a merge. */
  const own = [
    ...products.filter((_, at) => at % 2 === 1).slice(0, WAITING),
    ...makeCatalogue(WAITING, chance).products.map(product => ({ ...product, name: `${product.name} of our own` })),
  ].map(product => ({ ...product, productId: chance.id() }))

  const userData = await mkdtemp(path.join(tmpdir(), 'large-pharmacy-bench-'))
  const timeKey = openDemoTimeKey()
  const clock = openDemoClock(timeKey)
  const { core, close } = await openRecords(userData, { clock, timeKeys: [timeKey.timeKey] })
  const opening = Date.now() - days * DAY_MS
  clock.set(opening)
  const { staffMemberId } = await core.execute({ type: 'setUpFirstOwner', name: 'Ama Mensah', pin: '4071' })
  await core.loadMasterCatalogue({ version: 'first', serial: 1, products })
  const shelves: { stockItemId: string; packLevel: string }[] = []
  // Entries are written directly instead of through commands, so what names them, such as ids,
  // `by` and `baseUnits`, has to be filled in here.
  await writeEntriesOf(core)(async (_, add) => {
    const { businessId } = core.device
    for (const { productId, name, strength, form, baseUnit, packLevels } of own) {
      const facts = { name, strength, form, baseUnit, packLevels: [...packLevels] }
      await add('localProductAdded', { productId, businessId, ...facts })
    }
    for (const [at, { productId, packLevels }] of [...stocked, ...own].entries()) {
      const stockItemId = chance.id()
      const prices = packLevels.map(({ name, baseUnits }) => ({ packLevel: name, price: 500, baseUnits }))
      // Catalogue products come first in the list, so the index tells them from the pharmacy's
      // own, which get no `levels`. Spreading `false` adds nothing.
      const levels = at < stocked.length && { levels: [...packLevels] }
      // Every fortieth of the 12,000 items, 300 in all.
      const atSale = at % 40 === 0 && { atSale: true as const }
      await add('stockItemAdded', { stockItemId, productId, prices, by: staffMemberId, ...levels, ...atSale })
      shelves.push({ stockItemId, packLevel: packLevels[0]!.name })
    }
  })
  // 330 deliveries go round the 12,000 shelves: the first 9,000 get three batches, the rest two.
  // Shelf 0 gets B0, B12000 and B24000, so its batches keep different numbers.
  for (let line = 0; line < 33_000; line += LINES) {
    const lines = Array.from({ length: LINES }, (_, at) => ({
      ...shelves[(line + at) % shelves.length]!,
      quantity: 5,
      batchNumber: `B${line}`,
      expiry: '2029-08-31',
      costPerPack: 300,
    }))
    await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: `INV ${line}`, lines })
  }
  // Every fiftieth product, 400 in all and each of them stocked, has its larger packs doubled, say
  // from 10 to 20, while a level of one base unit stays. These differ from the levels recorded
  // with the stock items.
  const repacked = products.map((product, at) => ({
    ...product,
    packLevels: product.packLevels.map(level => ({
      ...level,
      baseUnits: at % 50 === 0 && level.baseUnits > 1 ? level.baseUnits * 2 : level.baseUnits,
    })),
  }))
  await core.loadMasterCatalogue({ version: 'second', serial: 2, products: repacked })
  await openTill({ core })
  // Shelves and `stocked` share their first 10,000 places. Beyond them `stocked[at]` is undefined,
  // which leaves out the pharmacy's own products.
  const free = shelves.filter((_, at) => stocked[at]?.medicineClass === 'C')
  for (let sale = 0; sale < days * SALES_A_DAY; sale++) {
    // Sixty a day puts a sale every 24 minutes, day and night. With `days` at 0 the loop doesn't
    // run.
    clock.set(opening + sale * (DAY_MS / SALES_A_DAY))
    // Some are asked for far more often than others.
    const asked = new Set([0, 1, 2].map(() => free[Math.floor(free.length * chance.next() ** 4)]!))
    // The fourth power favours the front of the list: a draw of 0.5 lands a sixteenth of the way
    // in. Products drawn twice fall together in the set, so a sale has one to three lines.
    await sell(
      { core },
      [...asked].map(goods => ({ ...goods, quantity: 1 })),
    )
  }
  // Closed before the program opens the same folder.
  await close()

  const running = await startProgram(program, { args: ['--e2e-hidden'], userData })
  const page = await running.page()
  await page.getByRole('button', { name: 'Ama Mensah' }).click()
  await page.keyboard.type('4071')
  await page.keyboard.press('Enter')
  await page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
  // F12 brings the least that a key can: one word.
  await page.evaluate(`addEventListener('keydown', ({ key }) => {
  if (key === 'F12') document.body.dataset.word = Number(document.body.dataset.word ?? 0) + 1
})`)

  // The caller has to call this at the end. The program stops first, since its records lie in the
  // folder being removed.
  const stop = async () => {
    await running.stop()
    await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  }
  return { page, stop }
}
