import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statfsSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Entry } from '@corvessa/domain-core'
import { openCloudKey, openTill, publishCatalogue, sell, stockShelves, takeCatalogue } from '@corvessa/testing'
import type { Database } from 'better-sqlite3-multiple-ciphers'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { loadOrCreateDeviceSecrets } from '../main/sealed-device.ts'
import type { DeviceSecrets } from '../shared/device-secrets.ts'
import { openDamagedDatabase, openEncryptedDatabase } from './encrypted-database.ts'
import { noteDamage } from './mended-records.ts'
import { openWriter, type Writer } from './open-writer.ts'
import { dropNeedless } from './put-aside.ts'
import { whyNotOpened } from './why-not-opened.ts'

vi.mock('node:fs', async original => {
  const fs = await original<typeof import('node:fs')>()
  return { ...fs, statfsSync: vi.fn(fs.statfsSync) }
})

const SUPPLIERS = 60
const DAMAGE = Object.assign(new Error(), { code: 'SQLITE_CORRUPT' })
const FULL_DISK = { bavail: 1, bsize: 1 } as ReturnType<typeof statfsSync>

let folder: string
let secrets: DeviceSecrets
let writer: Writer | null
/** What the PC recorded before its disk was damaged. */
let recorded: readonly Entry[]

const file = () => path.join(folder, 'pharmacy.db')
const mark = () => path.join(folder, 'chain.mark')
const asides = () => readdirSync(folder).filter(name => /unopened.*db$/.test(name))
const stop = async () => {
  await writer?.close()
  writer = null
}
/** A registered PC waits for the cloud's word before it records anything: only where that matters it is one. */
const start = async ({ isRegistered = false } = {}): Promise<Writer> => {
  await stop()
  writer = await openWriter({
    file: file(),
    secrets: isRegistered ? { ...secrets, registered: { cloudUrl: 'https://cloud.example', setup: null } } : secrets,
    ownerVerified: false,
    onFirstSetupDone: () => {},
    chainMarkFile: mark(),
    lanKeys: null,
    lanSync: false,
  })
  return writer
}
const entriesIn = ({ core }: Writer) => core.log.read(core.device.id, 0, 1000)
const suppliersIn = async ({ core }: Writer) => {
  await core.execute({ type: 'signIn', staffMemberId: 'ama', pin: '4071' })
  return (await core.query({ type: 'suppliers' })).total
}

beforeEach(async () => {
  for (const how of ['log', 'error'] as const) vi.spyOn(console, how).mockImplementation(() => {})
  folder = mkdtempSync(path.join(tmpdir(), 'mended-'))
  const plain = { seal: (text: string) => Buffer.from(text), unseal: (bytes: Uint8Array) => `${Buffer.from(bytes)}` }
  secrets = loadOrCreateDeviceSecrets(path.join(folder, 'device.sealed'), plain)
  const first = await start()
  await first.core.execute({ type: 'setUpFirstOwner', staffMemberId: 'ama', name: 'Ama Mensah', pin: '4071' })
  for (let at = 0; at < SUPPLIERS; at++) await first.core.execute({ type: 'addSupplier', name: `Wholesale ${at}` })
  recorded = await entriesIn(first)
  await start({ isRegistered: true }) // which marks how far it has come
  await stop()
})
afterEach(async () => {
  await stop()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

/** Spoils pages of the closed database, which a table or an index has. */
const spoil = (...places: (readonly [name: string, which?: 'last' | 'middle'])[]): void => {
  const database = openEncryptedDatabase(file(), secrets.databaseKey)
  const pagesOf = database
    .prepare<[string], number>("select pageno from dbstat where name = ? and pagetype = 'leaf' order by path")
    .pluck()
  const size = database.pragma('page_size', { simple: true }) as number
  const spoilt = places.map(([name, which = 'last']) => {
    const pages = pagesOf.all(name)
    return (pages.at(which === 'last' ? -1 : pages.length / 2)! - 1) * size + 100
  })
  database.close()
  const bytes = readFileSync(file())
  for (const at of spoilt) bytes[at]! ^= 1
  writeFileSync(file(), bytes)
}

test.each(['suppliers', 'entries_replay_order', 'sqlite_schema', 'catalogue_products', 'core_meta'])(
  'damage in %s is mended without the loss of an entry',
  async name => {
    spoil([name])
    noteDamage(file(), DAMAGE, 'canSell')
    const mended = await start()
    expect(await entriesIn(mended)).toEqual(recorded)
    expect(await suppliersIn(mended)).toBe(SUPPLIERS)
    await expect.poll(asides).toEqual([])
  },
)

test('damage that only entries of other PCs meet is mended too', async () => {
  const others = recorded.map(entry => ({ ...entry, deviceId: 'other', id: `other-${entry.sequence}` }))
  spoil(['suppliers'])
  const damaged = await start()
  await expect(damaged.core.log.receive(others)).rejects.toMatchObject({ code: 'SQLITE_CORRUPT' })
  const { core } = await start()
  await core.log.receive(others)
  expect(await core.log.heads()).toHaveLength(2)
})

/** The ids of all entries that can be read, whatever lies around them. */
const readableIn = (database: Database) => {
  const ids: unknown[] = []
  for (const table of ['entries', 'entries_waiting']) {
    const idOf = database.prepare(`select id from ${table} where rowid = ? and signature is not null`).pluck()
    for (let row = 1; row <= 2 * SUPPLIERS; row++) {
      try {
        ids.push(idOf.get(row))
      } catch {} // It can't be read.
    }
  }
  database.close()
  return ids.filter(id => id !== undefined).sort()
}

test('each entry that can be read is kept, however much around it is damaged', async () => {
  const early = recorded.slice(1).map(entry => ({ ...entry, deviceId: 'other', id: `other-${entry.sequence}` }))
  await (await start()).core.log.receive(early)
  await stop()
  spoil(['entries', 'middle'], ['entries'], ['entries_waiting', 'middle'], ['entries_waiting'])
  const readable = readableIn(openDamagedDatabase(file(), secrets.databaseKey))
  expect(readable.length).toBeGreaterThan(SUPPLIERS)
  noteDamage(file(), DAMAGE, 'canNotSell')
  await start({ isRegistered: true })
  await stop()
  expect(readableIn(openEncryptedDatabase(file(), secrets.databaseKey))).toEqual(readable)
  expect(asides()).toHaveLength(1)
})

/** As after a power cut, on a disk that hadn't kept the newest pages of these tables and indexes. */
const putBack = (before: Buffer, names: readonly string[]): void => {
  const database = openEncryptedDatabase(file(), secrets.databaseKey)
  const endsOf = database.prepare<[string], number>('select pageno * 4096 from dbstat where name = ?').pluck()
  const ends = names.flatMap(name => endsOf.all(name))
  database.close()
  const bytes = readFileSync(file())
  for (const end of ends) if (end <= before.length) before.copy(bytes, end - 4096, end - 4096, end)
  writeFileSync(file(), bytes)
}

test.each([
  // They would seem lost, and be recorded again when another PC sends them.
  [['sqlite_autoindex_entries_1', 'sqlite_autoindex_entries_2']],
  // The next sale would get the number of an earlier one.
  [['entries_newest_sale']],
  // After the next update, their stock would be there again.
  [['entries_replay_order']],
])('entries that a power cut left out of %j are kept', async names => {
  const before = readFileSync(file())
  const { core } = await start()
  await core.execute({ type: 'signIn', staffMemberId: 'ama', pin: '4071' })
  const [soap] = await stockShelves({ core }, ['Soap'])
  await openTill({ core })
  await sell({ core }, [{ ...soap, quantity: 1 }])
  const all = await entriesIn(writer!)
  await stop()
  putBack(before, names)
  const refused = await start({ isRegistered: true }).catch(error => error)
  expect(refused).toMatchObject({ code: 'SQLITE_CORRUPT_INDEX' })
  noteDamage(file(), refused, 'canNotSell')
  const mended = await start()
  expect(await entriesIn(mended)).toEqual(all)
  await mended.core.execute({ type: 'signIn', staffMemberId: 'ama', pin: '4071' })
  await sell(mended, [{ ...soap, quantity: 1 }])
})

test('entries that a power cut has left only in an index are taken in again', async () => {
  const before = readFileSync(file())
  const { core } = await start()
  await core.execute({ type: 'signIn', staffMemberId: 'ama', pin: '4071' })
  for (let at = 0; at < 20; at++) await core.execute({ type: 'addSupplier', name: `Newest ${at}` })
  const all = await entriesIn(writer!)
  await start({ isRegistered: true })
  await stop()
  putBack(before, ['entries', 'sqlite_autoindex_entries_2'])
  noteDamage(file(), await start({ isRegistered: true }).catch(error => error), 'canNotSell')
  const { log } = (await start({ isRegistered: true })).core
  const held = await entriesIn(writer!)
  expect(held.length).toBeLessThan(all.length)
  await log.keep(all.slice(held.length))
  expect(await entriesIn(writer!)).toEqual(all)
})

test.each([
  ['canSell', 'sqlite_autoindex_entries_1'],
  ['canNotSell', 'entries_replay_order'],
] as const)(
  'entries that the last update has backed up are not missed where the log is damaged: %s, without %s',
  async (note, index) => {
    const kept = readFileSync(file())
    const updating = await start()
    await suppliersIn(updating)
    for (const name of ['Gone', 'Gone, too']) await updating.core.execute({ type: 'addSupplier', name })
    await updating.core.execute({ type: 'signOut' })
    const folderOfBackups = path.join(folder, 'update-backups')
    expect(await updating.closeForUpdate('asked', folderOfBackups)).toMatchObject({ apply: true })
    writeFileSync(path.join(folderOfBackups, 'before-update-2999.corvessa-backup'), 'damaged')
    await stop()
    writeFileSync(file(), kept) // the backup has entries that this log never had
    const { core } = await start()
    await core.execute({ type: 'signIn', staffMemberId: 'ama', pin: '4071' })
    await core.execute({ type: 'addSupplier', name: 'Added since' })
    const all = await entriesIn(writer!)
    await stop()

    spoil(['entries', 'middle'], [index])
    noteDamage(file(), DAMAGE, note)
    const mended = await start({ isRegistered: true })
    expect(await entriesIn(mended)).toEqual(all)
    expect(await mended.answer({ kind: 'ownChain' })).not.toMatchObject({ result: { state: 'behind' } })
    expect(await suppliersIn(await start())).toBe(SUPPLIERS + 1)
    await expect.poll(asides).toEqual([])
  },
)

test('records of which nothing can be read begin again with what the last update has backed up', async () => {
  const updating = await start()
  expect(await updating.closeForUpdate('asked', path.join(folder, 'update-backups'))).toMatchObject({ apply: true })
  const backedUp = await entriesIn(updating)
  await (await start()).core.recordGivenName('Front')
  await start({ isRegistered: true })
  await stop()
  writeFileSync(file(), 'damaged'.repeat(10_000))
  const refused = await start({ isRegistered: true }).catch(error => error)
  noteDamage(file(), refused, 'canNotSell')
  const mended = await start({ isRegistered: true })
  expect(await entriesIn(mended)).toEqual(backedUp)
  const have = backedUp.length
  expect(await mended.answer({ kind: 'ownChain' })).toMatchObject({ result: { have, need: have + 1 } })
})

test('a PC that can sell without a part of its log keeps it as it is, and copies it no second time', async () => {
  spoil(['entries', 'middle'])
  for (let times = 0; times < 2; times++) {
    noteDamage(file(), DAMAGE, 'canSell')
    await start()
  }
  expect(vi.mocked(console.log).mock.calls.filter(([line]) => /were damaged/.test(line))).toHaveLength(1)
  const { core } = writer!
  await core.execute({ type: 'signIn', staffMemberId: 'ama', pin: '4071' })
  await core.execute({ type: 'addSupplier', name: 'Another' })
  const { id } = core.device
  const [next] = await core.log.read(id, recorded.length, 1)
  expect(next?.previousHash).toBe(recorded.at(-1)!.hash)
})

test.each([
  ['staff_members', { kind: 'execute', command: { type: 'signIn', staffMemberId: 'ama', pin: '4071' } }],
  ['till_sessions_open', { kind: 'query', query: { type: 'tillSession' } }],
])('a PC that sells nothing without its %s is mended, though its log is damaged too', async (table, needed) => {
  spoil(['entries', 'middle'], [table])
  noteDamage(file(), DAMAGE, 'canSell')
  const { answer } = await start({ isRegistered: true })
  expect(await answer(needed)).toMatchObject({ error: { code: 'databaseDamaged' } })
  const mended = await start({ isRegistered: true })
  expect(await mended.answer({ kind: 'ownChain' })).toMatchObject({
    result: { state: 'behind', need: recorded.length },
  })
})

test.each(['core_meta', 'catalogue_parts', 'catalogue_products'])(
  'products that came from the cloud are there without it after damage in %s',
  async name => {
    const published = publishCatalogue(openCloudKey(), 50)
    await takeCatalogue(await start(), published)
    await stop()
    spoil([name])
    noteDamage(file(), DAMAGE, 'canSell')
    const { core } = await start()
    await core.execute({ type: 'signIn', staffMemberId: 'ama', pin: '4071' })
    const products: { productId: string; name: string }[] = published.texts.flatMap(text => JSON.parse(text))
    for (const { productId, name: text } of products) {
      expect(await core.query({ type: 'searchProducts', text })).toContainEqual(expect.objectContaining({ productId }))
    }
  },
)

test('a spoilt catalogue comes again from another PC, though a newer one has begun to arrive', async () => {
  const held = publishCatalogue(openCloudKey(), 50)
  const newer = publishCatalogue(openCloudKey(), 51)
  const { core } = await start()
  await takeCatalogue({ core }, held)
  await core.catalogueCopies.keepPart(51, 0, newer.texts[0]!)
  await stop()
  spoil(['core_meta'], ['catalogue_products'])
  noteDamage(file(), DAMAGE, 'canSell')
  await takeCatalogue(await start(), held)
})

test('a spoilt catalogue keeps no PC from opening, also when an earlier version of the program took it', async () => {
  await takeCatalogue(await start(), publishCatalogue(openCloudKey(), 50))
  await stop()
  const database = openEncryptedDatabase(file(), secrets.databaseKey)
  database.exec(`update catalogue_parts set text = replace(text, '"packLevels"', '"packs"')`)
  database.close()
  spoil(['catalogue_products'])
  noteDamage(file(), DAMAGE, 'canSell')
  expect(await suppliersIn(await start())).toBe(SUPPLIERS)
})

test('a PC that has recorded nothing yet joins its pharmacy again', async () => {
  const { core } = await start()
  const others = recorded.map(entry => ({ ...entry, deviceId: 'other', id: `other-${entry.sequence}` }))
  await core.log.receive(others)
  await stop()
  const database = openEncryptedDatabase(file(), secrets.databaseKey)
  database.prepare('delete from entries where device_id = ?').run(secrets.identity.id)
  database.close()
  rmSync(mark())
  await start({ isRegistered: true })
  await stop()
  spoil(['entries'])
  noteDamage(file(), DAMAGE, 'canNotSell')
  const joining = await start({ isRegistered: true })
  expect(await joining.answer({ kind: 'ownChain' })).toMatchObject({ result: { state: 'ok' } })
})

test.each([
  ['its newest entries', 'last', () => {}],
  ['entries of long ago', 'middle', () => {}],
  ['entries, and its mark', 'last', () => rmSync(mark())],
  ['entries, and its backups', 'last', () => writeFileSync(path.join(folder, 'update-backups'), 'damaged')],
] as const)('a PC that lacks %s records nothing until they are back', async (_, which, spoilMore) => {
  spoil(['entries', which])
  spoilMore()
  noteDamage(file(), DAMAGE, 'canNotSell')
  const { core, answer } = await start({ isRegistered: true })
  const { id } = core.device
  const held = await core.log.read(id, 0, 1000)
  expect(held).toEqual(recorded.slice(0, held.length))
  expect(await answer({ kind: 'ownChain' })).toMatchObject({ result: { have: held.length, need: recorded.length } })
  await expect(core.recordGivenName('Front')).rejects.toMatchObject({ code: 'olderCopy' })
  // Nobody else may have what can't be read.
  await dropNeedless(file(), secrets.databaseKey, core.log)
  expect(asides()).toHaveLength(1)

  // Those behind the damage need not be sent.
  const missing = which === 'last' ? recorded.slice(held.length) : recorded.slice(held.length, held.length + 20)
  expect(await core.log.keep(missing)).toBe(true)
  expect(await core.log.read(id, 0, 1000)).toEqual(recorded)
  await core.workOutKept(() => {})
  const whole = await start()
  expect(await suppliersIn(whole)).toBe(SUPPLIERS)
  await expect.poll(asides).toEqual([])
  await whole.core.execute({ type: 'addSupplier', name: 'Another' })
})

test('a PC whose mark is lost after that records nothing either while entries of its own wait', async () => {
  spoil(['entries', 'middle'])
  noteDamage(file(), DAMAGE, 'canNotSell')
  await start({ isRegistered: true })
  await stop()
  rmSync(mark())
  const { answer } = await start({ isRegistered: true })
  expect(await answer({ kind: 'ownChain' })).toMatchObject({ result: { state: 'behind', need: recorded.length } })
})

test.each([
  [
    'while it copies',
    () => {
      mkdirSync(path.join(folder, 'mending'))
      writeFileSync(path.join(folder, 'mending/pharmacy.db'), 'half')
      truncateSync(path.join(folder, 'mending/pharmacy.db'), 1_000_000_000)
      vi.mocked(statfsSync).mockReturnValueOnce(FULL_DISK)
      noteDamage(file(), DAMAGE, 'canNotSell')
    },
  ],
  [
    'between the two renamings',
    () => {
      mkdirSync(path.join(folder, 'mending'))
      renameSync(file(), path.join(folder, 'mending/pharmacy.db'))
    },
  ],
])('a program that ends %s has all its records at the next start', async (_, end) => {
  end()
  const next = await start()
  expect(await entriesIn(next)).toEqual(recorded)
  expect(await suppliersIn(next)).toBe(SUPPLIERS)
})

test.each(['canSell', 'canNotSell'] as const)(
  'without room for a copy one start says so, and the next one sells on: %s',
  async note => {
    noteDamage(file(), DAMAGE, note)
    vi.mocked(statfsSync).mockReturnValue(FULL_DISK)
    const refused = await start().catch(whyNotOpened)
    expect(refused).toContain('needs 0.3 GB more free space')
    expect(await suppliersIn(await start())).toBe(SUPPLIERS)
  },
)
