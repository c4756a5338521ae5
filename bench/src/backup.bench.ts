/**
 * A PC saves a backup of 500,000 entries and proves it, and a new PC brings 50,000 back from another one. Both sell
 * meanwhile: how long a sale waits for its turn at most stands beside the longest wait on a PC that does nothing else, and
 * should stay below 100 ms. Last comes the backup before an update, for which there are two minutes.
 *
 *   node scripts/run.js bench/src/backup.bench.ts 50000 10000    # fewer entries
 */
import { mkdtemp, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { gzipSync } from 'node:zlib'
import { copyLog, copyWhenQuiet, openOwnBackups, openRecoveries } from '@corvessa/app/testing'
import { type EntryRow, loggedEntryOf, SIGNED_COLUMNS } from '@corvessa/domain-core'
import { ed25519FrameVerifier } from '@corvessa/sync'
import {
  bring,
  chanceOf,
  type Goods,
  keysOf,
  makePcKey,
  OPENING_TIME,
  openTill,
  PHARMACY,
  type PharmacyPc,
  sealEntry,
  sell,
  staffPcs,
  stockShelves,
} from '@corvessa/testing'
import { measure } from './measure.ts'
import { daysOf, KEY, openPcOnDisk, PRODUCTS, tradeDays } from './shop.ts'
import { watchWaits } from './waits.ts'

const [ENTRIES = 500_000, BROUGHT_BACK = 50_000] = process.argv.slice(2).map(Number)
const DAY_MS = 86_400_000

const folder = await mkdtemp(path.join(tmpdir(), 'backup-bench-'))
const old = await openPcOnDisk(path.join(folder, 'old.db'), 'old')
const fresh = await openPcOnDisk(path.join(folder, 'new.db'), 'new')
const days = daysOf(BROUGHT_BACK)
for (const { pc, database } of [old, fresh]) {
  copyWhenQuiet(database)
  pc.clock.now = OPENING_TIME - days * DAY_MS
}
const [{ people }] = await staffPcs(old.pc, fresh.pc)
let goods: readonly Goods[] = []
await old.asOne(async () => {
  goods = await stockShelves(old.pc, PRODUCTS)
  await openTill(old.pc)
})
await bring(old.pc, fresh.pc)
await tradeDays(old, goods, days, chanceOf(1))
fresh.pc.clock.now = old.pc.clock.now
await openTill(fresh.pc)
copyLog(old.database) // years in one go: nobody waits for that

const pharmacy = { pharmacyId: PHARMACY.pharmacyId, pharmacyKey: KEY }
const keys = keysOf([old.pc, fresh.pc])
const { log, device } = old.pc.core
const backups = openOwnBackups({
  ...pharmacy,
  core: old.pc.core,
  keys,
  now: () => old.pc.clock.now,
  lastFile: path.join(folder, 'last.json'),
  pickFile: async () => null,
})
const backUp = async (name: string, quick: boolean) => {
  const file = path.join(folder, name)
  const proven = await backups.backupTo(file, { quick })
  if (!proven) throw new Error(`The backup ${name} could not be proved.`)
  return { file, ...proven }
}

/** In milliseconds: how long the work took, and the longest that a sale waited beside it. */
const whileSelling = async (pc: PharmacyPc, work: () => Promise<unknown>) => {
  const chance = chanceOf(2)
  const longest = watchWaits(pc, async () => {
    pc.clock.now += 1000
    await sell(pc, [{ ...chance.pick(goods), quantity: 1 }])
  })
  const began = performance.now()
  await work()
  return { took: performance.now() - began, wait: await longest() }
}

const usual = await whileSelling(old.pc, () => setTimeout(10_000))

const stick = await backUp('stick.corvessa-backup', false)
const recoveries = openRecoveries({
  ...pharmacy,
  deviceId: fresh.pc.core.device.id,
  keys,
  store: fresh.pc.core.log,
  scratch: path.join(folder, 'recovering'),
  now: () => fresh.pc.clock.now,
  record: fresh.pc.core.recordRecovery,
  changed: () => {},
  prefixOf: () => null,
  copyLog: () => copyLog(fresh.database),
})
const recovery = await whileSelling(fresh.pc, async () => {
  recoveries.start('backup', stick.file, people.owner.staffMemberId)
  await recoveries.idle()
})
const became = recoveries.status()
if (became.state !== 'done' || became.added + became.held !== stick.entries) throw new Error(JSON.stringify(became))

/**
 * Adds the chain of another PC, with the same trade again. Only its entries are written, and nothing is worked out from them.
 */
const addChain = (deviceId: string, entries: number): void => {
  const key = makePcKey()
  keys.add(deviceId, key.publicKey)
  const traded = old.database.prepare<[string, number], EntryRow>(
    'select * from entries where device_id = ? and sequence > 2000 order by sequence limit ?',
  )
  const rows = traded.all(device.id, 20_000)
  const columns = SIGNED_COLUMNS.join()
  const insert = old.database.prepare(
    `insert into entries (${columns}) values (${SIGNED_COLUMNS.map(column => `@${column}`).join()})`,
  )
  let previousHash: string | null = null
  old.database.transaction(() => {
    for (let sequence = 1; sequence <= entries; sequence++) {
      const row = rows[sequence % rows.length]!
      const id = `${deviceId}-${sequence}`
      const place = { id, deviceId, sequence, previousHash, order: OPENING_TIME + sequence }
      const { hash, signature } = sealEntry({ ...loggedEntryOf(row), ...place }, key)
      const placed = { id, device_id: deviceId, sequence, previous_hash: previousHash, order_key: place.order }
      insert.run({ ...row, ...placed, hash, signature })
      previousHash = hash
    }
  })()
}
addChain('another', Math.max(ENTRIES - stick.entries, 0))
copyLog(old.database)

let saved = stick
const backup = await whileSelling(old.pc, async () => {
  saved = await backUp('all.corvessa-backup', false)
})
const began = performance.now()
await backUp('before-update.corvessa-backup', true)
const quick = performance.now() - began

/** The least that a backup takes: checking each entry's signature, and compressing its text. */
const sample = await log.read(device.id, stick.entries >> 1, 2000)
const checking = performance.now()
await Promise.all(
  sample.map(({ hash, signature }) => ed25519FrameVerifier.verify(old.pc.key.publicKey, hash, signature)),
)
const signatures = (performance.now() - checking) / sample.length
const compressing = performance.now()
gzipSync(sample.map(entry => JSON.stringify(entry)).join('\n'))
const text = (performance.now() - compressing) / sample.length

const { entries } = saved
console.log(`${entries} entries, a file of ${Math.round((await stat(saved.file)).size / 1e6)} MB`)
console.log(`At most ${Math.round(process.resourceUsage().maxRSS / 1e3)} MB of memory`)
const aSecond = (done: number, took: number) => Math.round((done * 1000) / took)
measure('backup-checked', { value: aSecond(entries, backup.took), unit: 'entries/s', raw: 1000 / (signatures + text) })
measure('backup-sale-waits', { value: backup.wait, unit: 'ms', raw: usual.wait })
measure('recovery', { value: aSecond(stick.entries, recovery.took), unit: 'entries/s', raw: 1000 / signatures })
measure('recovery-sale-waits', { value: recovery.wait, unit: 'ms', raw: usual.wait })
measure('backup-before-update', { value: quick / 1000, unit: 's', raw: (entries * text) / 1000 })

for (const { pc } of [old, fresh]) await pc.close()
await rm(folder, { recursive: true, force: true })
