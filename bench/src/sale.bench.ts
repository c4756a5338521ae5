/**
 * A cash sale of three lines, signed and flushed to disk, on a PC with 5,000 entries and on one with 500,000 of three
 * years of trading. They sell in turns, so that whatever else the machine does slows both. Beside each stands what it takes to
 * write as much text as the sale's entries hold and flush it to disk. Most of a sale is the pages that it writes: how many
 * there are is the same on every machine.
 */
import { mkdtemp, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openEncryptedDatabase } from '@corvessa/app/testing'
import {
  chanceOf,
  type Goods,
  OPENING_TIME,
  openTill,
  type StaffedPc,
  sell,
  staffPcs,
  stockShelves,
} from '@corvessa/testing'
import { sql } from 'kysely'
import { measure, median } from './measure.ts'
import { daysOf, KEY, openPcOnDisk, PRODUCTS, tradeDays } from './shop.ts'

const DAY_MS = 86_400_000
const RUNS = 400
/** The text that the entries of a sale hold, in characters. */
const ENTRIES_OF_A_SALE = 3300

const folder = await mkdtemp(path.join(tmpdir(), 'sale-bench-'))

interface Shop extends StaffedPc {
  file: string
  goods: readonly Goods[]
}

/** Opens a pharmacy that has traded up to today, and has this many entries. */
const openShop = async (entries: number): Promise<Shop> => {
  const file = path.join(folder, `${entries}.db`)
  const { pc, asOne } = await openPcOnDisk(file)
  const chance = chanceOf(entries)
  const days = daysOf(entries)
  pc.clock.now = OPENING_TIME - days * DAY_MS
  const [staffed] = await staffPcs(pc)
  let goods: readonly Goods[] = []
  await asOne(async () => {
    goods = await stockShelves(pc, PRODUCTS)
    await openTill(pc)
  })
  await tradeDays({ pc, asOne }, goods, days, chance)
  return { ...staffed, file, goods }
}

const small = await openShop(5000)
const begun = performance.now()
const large = await openShop(500_000)
console.log(`500,000 entries were made in ${Math.round((performance.now() - begun) / 1000)} s.`)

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
measure('sale-at-5000', { value: few, unit: 'ms', raw })
measure('sale-at-500000', { value: many, unit: 'ms', raw })
measure('sale-at-500000-beside-5000', { value: many, unit: 'ms', raw: few })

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
