/**
 * The sale screen of a busy pharmacy: 20,000 products in the Master Catalogue, half of them stocked, 2,000 of its own, and
 * a month of 400 sales a day. Beside each answer stands the bare read of as many rows by their keys.
 */
import { writeEntriesOf } from '@corvessa/domain-core/testing'
import { chanceOf, makeCatalogue, openStaffedPcs } from '@corvessa/testing'
import Database from 'better-sqlite3-multiple-ciphers'
import { measure, medianTime } from './measure.ts'

const DAYS = 35
const SALES_A_DAY = 400

const chance = chanceOf(30)
const copy = makeCatalogue(20_000, chance)
const locals = makeCatalogue(2000, chance).products
const [pc] = await openStaffedPcs('a')
const { core, clock } = pc
const opened = clock.now
await core.loadMasterCatalogue(copy)
const write = writeEntriesOf(core)

const items: string[] = []
await write(async (_, add) => {
  const { businessId } = core.device
  for (const { productId, name, strength, form, baseUnit, packLevels } of locals) {
    const facts = { name, strength, form, baseUnit, packLevels: [...packLevels] }
    await add('localProductAdded', { productId, businessId, ...facts })
  }
  const stocked = copy.products.filter((_, at) => at % 2 === 0)
  for (const { productId, packLevels } of [...stocked, ...locals]) {
    const stockItemId = chance.id()
    items.push(stockItemId)
    const prices = packLevels.map(({ name }) => ({ packLevel: name, price: 500 }))
    await add('stockItemAdded', { stockItemId, productId, prices, by: 'ama' })
  }
})

/** Some sell far more often than others. */
const someItem = () => items[Math.floor(items.length * chance.next() ** 3)]!
let sold = 0
const sellOnce = () =>
  write(async (_, add) => {
    sold++
    const lines = Array.from({ length: 3 }, () => ({
      stockItemId: someItem(),
      packLevel: 'strip',
      quantity: 1,
      baseUnitsPerPack: 10,
      baseUnitQuantity: 10,
      unitPrice: 500,
      lineTotal: 500,
    }))
    const receipt = { receiptSequence: sold, receiptNumber: `AX-${sold}`, currency: 'GHS', countryPackVersion: '1' }
    await add('sale', { saleId: chance.id(), ...receipt, lines, total: 1500 })
  })
for (let sale = 0; sale < DAYS * SALES_A_DAY; sale++) {
  clock.now = opened + Math.floor(sale / SALES_A_DAY) * 86_400_000 + (sale % SALES_A_DAY) * 60_000
  await sellOnce()
}
clock.now += 86_400_000

const bare = new Database(':memory:')
bare.exec('create table products (id text primary key, facts text)')
const insert = bare.prepare('insert into products values (?, ?)')
for (const product of copy.products) insert.run(product.productId, JSON.stringify(product))
const byId = bare.prepare('select * from products where id = ?')
const rawRead = (rows: number) =>
  medianTime(200, async () => {
    for (let row = 0; row < rows; row++) byId.get(chance.pick(copy.products).productId)
  })

const tiles = () => core.query({ type: 'tiles' })
const raw = await rawRead(12)
const first = performance.now()
const { tiles: shown } = await tiles()
measure('tiles-first-of-the-week', { value: performance.now() - first, unit: 'ms', raw })
if (shown.filter(({ source }) => source === 'bestSeller').length !== 12) throw new Error('Nothing sold.')
measure('tiles', { value: await medianTime(300, tiles), unit: 'ms', raw })
for (const { product } of shown.slice(0, 5)) {
  await core.execute({ type: 'setTilePlacement', productId: product.productId, placement: 'pinned' })
}
measure('tiles-with-pins', { value: await medianTime(300, tiles), unit: 'ms', raw })

const groups = () => core.query({ type: 'productGroups' })
measure('groups', { value: await medianTime(30, groups), unit: 'ms', raw })
const groupId = 'starter:antibiotics'
const groupTiles = () => core.query({ type: 'productGroupTiles', groupId })
measure('group-tiles', { value: await medianTime(30, groupTiles), unit: 'ms', raw: await rawRead(24) })
for (const filter of ['members', 'stocked', 'all'] as const) {
  const products = () => core.query({ type: 'productGroupProducts', groupId, filter })
  measure(`group-products-${filter}`, { value: await medianTime(30, products), unit: 'ms', raw: await rawRead(50) })
}

bare.close()
await pc.close()
