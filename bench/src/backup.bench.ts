/**
 * A PC saves a backup of 500,000 entries and proves it, and a new PC brings them back from it. Both sell meanwhile: how
 * long a sale takes at most stands beside the longest of a PC that does nothing else, and should stay below 100 ms. Last comes the
 * backup before an update, for which there are two minutes.
 *
 *   node bench/src/backup.bench.ts 50000    # fewer entries
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { gzipSync } from 'node:zlib'
import {
  checkBackup,
  checkOwnBackup,
  copyLog,
  copyWhenQuiet,
  exportBackup,
  openRecoveries,
} from '@corvessa/app/testing'
import { ed25519FrameVerifier } from '@corvessa/sync'
import {
  bring,
  chanceOf,
  type Goods,
  keysOf,
  OPENING_TIME,
  openTill,
  PHARMACY,
  type PharmacyPc,
  sell,
  staffPcs,
  stockShelves,
} from '@corvessa/testing'
import { measure } from './measure.ts'
import { daysOf, KEY, openPcOnDisk, PRODUCTS, tradeDays } from './shop.ts'

const ENTRIES = Number(process.argv[2] ?? 500_000)
const DAY_MS = 86_400_000

const folder = await mkdtemp(path.join(tmpdir(), 'backup-bench-'))
const file = path.join(folder, 'stick.corvessa-backup')
const pharmacy = { pharmacyId: PHARMACY.pharmacyId, pharmacyKey: KEY }

const old = await openPcOnDisk(path.join(folder, 'old.db'), 'old')
const fresh = await openPcOnDisk(path.join(folder, 'new.db'), 'new')
const days = daysOf(ENTRIES)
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

/** A customer every few milliseconds. Answers what tells how long one was kept at most. */
const sellOn = (pc: PharmacyPc): (() => Promise<number>) => {
  const chance = chanceOf(2)
  let longest = 0
  let isOver = false
  const selling = (async () => {
    while (!isOver) {
      const comes = performance.now() + 20
      await setTimeout(20)
      pc.clock.now += 1000
      await sell(pc, [{ ...chance.pick(goods), quantity: 1 }])
      longest = Math.max(longest, performance.now() - comes)
    }
  })()
  return async () => {
    isOver = true
    await selling
    return longest
  }
}

/** In milliseconds: how long the work took, and the longest sale beside it. */
const whileSelling = async (pc: PharmacyPc, work: () => Promise<unknown>) => {
  const longest = sellOn(pc)
  const began = performance.now()
  await work()
  return { took: performance.now() - began, sale: await longest() }
}

const keys = keysOf([old.pc, fresh.pc])
const { log, device } = old.pc.core
const who = { ...pharmacy, deviceId: device.id, madeAt: old.pc.clock.now }
const usual = await whileSelling(old.pc, () => setTimeout(10_000))

let entries = 0
const backup = await whileSelling(old.pc, async () => {
  entries = await exportBackup(log, file, who, async written => void (await checkBackup(written, pharmacy, keys)))
})

const recoveries = openRecoveries({
  ...{ ...pharmacy, deviceId: fresh.pc.core.device.id, keys, store: fresh.pc.core.log },
  ...{ scratch: path.join(folder, 'recovering'), now: () => fresh.pc.clock.now },
  ...{ record: fresh.pc.core.recordRecovery, changed: () => {}, prefixOf: () => null },
  copyLog: () => copyLog(fresh.database),
})
const recovery = await whileSelling(fresh.pc, async () => {
  recoveries.start('backup', file, people.owner.staffMemberId)
  await recoveries.idle()
})
const became = recoveries.status()
if (became.state !== 'done' || became.added + became.held !== entries) throw new Error(JSON.stringify(became))

const hashAt = async (deviceId: string, sequence: number) =>
  (await log.read(deviceId, sequence - 1, 1))[0]?.hash ?? null
const began = performance.now()
await exportBackup(log, file, who, async written => void (await checkOwnBackup(written, pharmacy, hashAt)))
const quick = performance.now() - began

/** What nobody can leave out: each entry's signature, and the compressing of its text. */
const sample = await log.read(device.id, ENTRIES >> 1, 2000)
const checking = performance.now()
await Promise.all(
  sample.map(({ hash, signature }) => ed25519FrameVerifier.verify(old.pc.key.publicKey, hash, signature)),
)
const signatures = (performance.now() - checking) / sample.length
const compressing = performance.now()
gzipSync(sample.map(entry => JSON.stringify(entry)).join('\n'))
const text = (performance.now() - compressing) / sample.length

const aSecond = (took: number) => Math.round((entries * 1000) / took)
console.log(`${entries} entries, a file of ${Math.round((await readFile(file)).length / 1e6)} MB`)
measure('backup-checked', { value: aSecond(backup.took), unit: 'entries/s', raw: 1000 / (signatures + text) })
measure('backup-sale-takes', { value: backup.sale, unit: 'ms', raw: usual.sale })
measure('recovery', { value: aSecond(recovery.took), unit: 'entries/s', raw: 1000 / signatures })
measure('recovery-sale-takes', { value: recovery.sale, unit: 'ms', raw: usual.sale })
measure('backup-before-update', { value: quick / 1000, unit: 's', raw: (entries * text) / 1000 })

for (const { pc } of [old, fresh]) await pc.close()
await rm(folder, { recursive: true, force: true })
