/**
 * How long it takes to look at the stock and to receive a delivery, in a pharmacy with 10,000 stock items, a hundred of them
 * its own products. Beside each answer stands the bare read or write of as many rows.
 */
import { chanceOf, makeCatalogue, openStaffedPcs, stockShelves } from '@corvessa/testing'
import Database from 'better-sqlite3-multiple-ciphers'
import { measure, medianTime } from './measure.ts'

const LINES = 10
const OWN = 100

const [pc] = await openStaffedPcs('a')
const { core } = pc
const copy = makeCatalogue(10_000 - OWN, chanceOf(10))
await core.loadMasterCatalogue(copy)
await stockShelves(
  pc,
  Array.from({ length: OWN }, (_, at) => `Own product ${at}`),
)
const stocked: { stockItemId: string; packLevel: string }[] = []
for (const { productId, packLevels } of copy.products) {
  const packLevel = packLevels[0]!.name
  const item = await core.execute({ type: 'addStockItem', productId, prices: [{ packLevel, price: 500 }] })
  stocked.push({ ...item, packLevel })
}

const bare = new Database(':memory:')
bare.exec('create table rows (id integer primary key, facts text)')
const insert = bare.prepare('insert into rows (facts) values (?)')
for (const product of copy.products) insert.run(JSON.stringify(product))
const read = bare.prepare('select * from rows limit 50')
const rawRead = await medianTime(200, async () => read.all())
const rawWrite = await medianTime(200, async () => {
  bare.transaction(() => {
    for (let line = 0; line < LINES; line++) insert.run('')
  })()
})

let delivered = 0
const deliver = async () => {
  delivered += LINES
  const lines = Array.from({ length: LINES }, (_, line) => ({
    ...stocked[(delivered + line) % stocked.length]!,
    quantity: 5,
    batchNumber: `B${delivered}`,
    expiry: '2027-08-31',
    costPerPack: 300,
  }))
  await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'INV', lines })
}
measure('delivery-of-10-lines', { value: await medianTime(200, deliver), unit: 'ms', raw: rawWrite })

for (const filter of ['all', 'stocked'] as const) {
  const value = await medianTime(200, () => core.query({ type: 'products', filter }))
  measure(`stock-list-${filter}`, { value, unit: 'ms', raw: rawRead })
}
const expired = await medianTime(200, () => core.query({ type: 'expiredBatches' }))
measure('expired-batches', { value: expired, unit: 'ms', raw: rawRead })

bare.close()
await pc.close()
