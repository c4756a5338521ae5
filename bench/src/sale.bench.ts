/**
 * A cash sale of three lines, signed and flushed to disk, in a pharmacy that has traded for a fortnight and in the same one
 * after three years. They sell in turns, so that whatever else the machine does slows both. Beside each stands what it takes
 * to write as much text as the sale's entries hold and flush it to disk. Most of a sale is the pages that it writes: how many
 * there are is the same on every machine.
 */
import { copyFile, mkdtemp, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { openEncryptedDatabase } from '@corvessa/app/testing'
import { chanceOf, type Goods, type PharmacyPc, sell } from '@corvessa/testing'
import { sql } from 'kysely'
import { measure, median } from './measure.ts'
import { KEY } from './shop.ts'
import { keepPharmacy, keepThreeYears, openThreeYears } from './three-years/pharmacy.ts'

const RUNS = 400
/** In characters. */
const ENTRIES_OF_A_SALE = 3300

const pharmacies = [await keepPharmacy(1), await keepThreeYears()]
const folder = await mkdtemp(path.join(path.dirname(pharmacies[0]!), 'sale-'))

interface Shop extends PharmacyPc {
  file: string
  goods: readonly Goods[]
}

/** A copy of the pharmacy, with enough on its shelves of what it sold last. */
const openShop = async (kept: string): Promise<Shop> => {
  const file = path.join(folder, path.basename(kept))
  await copyFile(kept, file)
  const { pc } = await openThreeYears(file)
  const goods = await pc.db
    .selectFrom('fact_sale_lines')
    .select(['stock_item_id as stockItemId', 'pack_level as packLevel'])
    .where('medicine_class', '<>', 'A')
    .groupBy(['stock_item_id', 'pack_level'])
    .orderBy(({ fn }) => fn.max('completed_at'), 'desc')
    .limit(300)
    .execute()
  const batch = { quantity: 100, batchNumber: 'B1', expiry: '2028-01-31', costPerPack: 300 }
  const lines = goods.map(item => ({ ...item, ...batch }))
  await pc.core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'INV 1', lines })
  return { ...pc, file, goods }
}

const [small, large] = [await openShop(pharmacies[0]!), await openShop(pharmacies[1]!)]

const chance = chanceOf(1)
/** Three products for the next customer, a minute later. */
const nextBasket = ({ clock, goods }: Shop) => {
  clock.now += 60_000
  const places = chance.shuffled([...goods.keys()]).slice(0, 3)
  return places.map(at => ({ ...goods[at]!, quantity: 1 }))
}
const times = new Map<Shop, number[]>([
  [small, []],
  [large, []],
])
const bare = openEncryptedDatabase(path.join(folder, 'bare.db'), KEY)
bare.exec('create table entries (id integer primary key, payload text)')
const insert = bare.prepare('insert into entries (payload) values (?)')
const flushed: number[] = []
for (let run = -RUNS / 10; run < RUNS; run++) {
  const written = performance.now()
  insert.run('x'.repeat(ENTRIES_OF_A_SALE))
  flushed.push(performance.now() - written)
  for (const [shop, taken] of times) {
    const lines = nextBasket(shop)
    const start = performance.now()
    await sell(shop, lines)
    if (run >= 0) taken.push(performance.now() - start)
  }
}
const [few, many] = [median(times.get(small)!), median(times.get(large)!)]
const raw = median(flushed)
measure('sale-after-a-fortnight', { value: few, unit: 'ms', raw })
measure('sale-after-three-years', { value: many, unit: 'ms', raw })
measure('sale-after-three-years-beside-a-fortnight', { value: many, unit: 'ms', raw: few })

/** The size of a page in the write-ahead log, in bytes. */
const PAGE = 4096 + 24

const pagesOf = async (shop: Shop): Promise<number> => {
  const pages: number[] = []
  for (let run = 0; run < 50; run++) {
    await sql`pragma wal_checkpoint(truncate)`.execute(shop.db)
    await sell(shop, nextBasket(shop))
    pages.push(Math.floor((await stat(`${shop.file}-wal`)).size / PAGE))
  }
  return median(pages)
}
measure('sale-pages', { value: await pagesOf(large), unit: 'pages', raw: await pagesOf(small) })

bare.close()
for (const shop of times.keys()) await shop.close()
await rm(folder, { recursive: true, force: true })
