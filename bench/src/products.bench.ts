/**
 * A large pharmacy's products at the counter: 20,000 in the Master Catalogue, half of them stocked, and 2,000 of its own.
 * Beside each answer stands the bare read of as many rows by their keys.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openRecords } from '@corvessa/app/testing'
import { writeEntriesOf } from '@corvessa/domain-core/testing'
import { chanceOf, gtinOf, makeCatalogue } from '@corvessa/testing'
import Database from 'better-sqlite3-multiple-ciphers'
import { measure, medianTime } from './measure.ts'

const chance = chanceOf(20)
const copy = makeCatalogue(20_000, chance)
const locals = makeCatalogue(2000, chance).products

const folder = await mkdtemp(path.join(tmpdir(), 'products-'))
const records = await openRecords(folder)
const { core } = records
await core.loadMasterCatalogue(copy)
await writeEntriesOf(core)(async (_, add) => {
  const { businessId } = core.device
  for (const { productId, name, strength, form, baseUnit, packLevels } of locals) {
    const facts = { name, strength, form, baseUnit, packLevels: [...packLevels] }
    await add('localProductAdded', { productId, businessId, ...facts })
  }
  const stocked = copy.products.filter((_, at) => at % 2 === 0)
  for (const [at, { productId, packLevels }] of [...stocked, ...locals].entries()) {
    const prices = packLevels.map(({ name, baseUnits }) => ({ packLevel: name, price: 500, baseUnits }))
    const levels = at < stocked.length && { levels: [...packLevels] }
    await add('stockItemAdded', { stockItemId: chance.id(), productId, prices, by: 'ama', ...levels })
  }
})

/** The same products by their ids, in a database with nothing else. */
const bare = new Database(path.join(folder, 'bare.db'))
bare.exec('create table products (id text primary key, facts text)')
const insert = bare.prepare('insert into products values (?, ?)')
const written = performance.now()
bare.transaction(() => {
  for (const product of copy.products) insert.run(product.productId, JSON.stringify(product))
})()
const rawWrite = performance.now() - written
const byId = bare.prepare('select * from products where id = ?')
const ids = copy.products.map(({ productId }) => productId)
const rawRead = (rows: number) =>
  medianTime(200, async () => {
    for (let row = 0; row < rows; row++) byId.get(chance.pick(ids))
  })

for (const text of ['p', 'a', 'par', '500', 'amoxicillin 500', 'nosuch']) {
  const answer = await core.query({ type: 'searchProducts', text })
  const value = await medianTime(200, () => core.query({ type: 'searchProducts', text }))
  measure(`search-${text.replace(' ', '-')}`, { value, unit: 'ms', raw: await rawRead(Math.max(1, answer.length)) })
}

const scan = () => core.query({ type: 'productByBarcode', gtin: gtinOf(chance.below(20_000) * 2) })
measure('scan', { value: await medianTime(500, scan), unit: 'ms', raw: await rawRead(1) })

const openProduct = () => core.query({ type: 'product', productId: chance.pick(ids) })
measure('product-page', { value: await medianTime(500, openProduct), unit: 'ms', raw: await rawRead(1) })

/** How long a new copy takes, and how long the counter waits at most for the answer to a scan meanwhile. */
const loadBesideScans = async (name: string, serial: number, changed: (at: number) => boolean) => {
  const products = copy.products.map((product, at) =>
    changed(at) ? { ...product, taxCategory: `new in ${serial}` } : product,
  )
  let loading = true
  let longest = 0
  // Measured from one answer to the next, as for a scan right after the answer before it.
  const scanning = (async () => {
    for (let answered = performance.now(); loading; ) {
      await new Promise(resolve => setImmediate(resolve))
      await core.query({ type: 'productByBarcode', gtin: gtinOf(0) })
      longest = Math.max(longest, performance.now() - answered)
      answered = performance.now()
    }
  })()
  const start = performance.now()
  await core.loadMasterCatalogue({ version: `made-up ${serial}`, serial, products })
  const whole = performance.now() - start
  loading = false
  await scanning
  measure(`catalogue-${name}`, { value: whole, unit: 'ms', raw: rawWrite })
  measure(`catalogue-${name}-longest-wait`, { value: longest, unit: 'ms', raw: rawWrite })
}

await loadBesideScans('one-in-a-hundred-changed', 2, at => at % 100 === 0)
await loadBesideScans('all-changed', 3, () => true)

const entries = (await core.query({ type: 'entries' })).length
const rebuilding = await medianTime(3, core.rebuildProjections)
measure('rebuild-an-entry', {
  value: (rebuilding * 1000) / entries,
  unit: 'us',
  raw: (rawWrite * 1000) / copy.products.length,
})

bare.close()
await records.close()
await rm(folder, { recursive: true, force: true })
