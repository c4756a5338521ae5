/** Two PCs of one pharmacy that never met: what one recorded reaches the other only through files. */
import { generateKeyPairSync } from 'node:crypto'
import {
  copyFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { statfs } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Entry, Head } from '@corvessa/domain-core/signed'
import { publicKeyOf } from '@corvessa/sync'
import { openTill, sell, stockShelves } from '@corvessa/testing'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RecoverySource, RecoveryStatus } from '../../shared/backups.ts'
import type { DeviceSecrets } from '../../shared/device-secrets.ts'
import type { WriterRequest } from '../../shared/writer-requests.ts'
import { openEncryptedDatabase } from '../encrypted-database.ts'
import { openWriter, type Writer } from '../open-writer.ts'
import { openBackupFile } from './backup-file.ts'

vi.mock('node:fs/promises', { spy: true })

const KEY = '07'.repeat(32)

const secretsOf = (id: string, pharmacyId = 'p'): DeviceSecrets => ({
  identity: { id, businessId: 'b', pharmacyId, receiptPrefix: id.toUpperCase() },
  databaseKey: KEY,
  signingKey: generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
  registered: { cloudUrl: 'https://cloud.example', setup: null },
})
const pcs = { aa: secretsOf('aa'), bb: secretsOf('bb') }
const keys = Object.values(pcs).map(({ identity: { id, receiptPrefix }, signingKey }) => ({
  deviceId: id,
  pharmacyId: 'p',
  receiptPrefix,
  retiredAt: null,
  publicKey: publicKeyOf(signingKey),
}))

let folder: string
let picked: string | null
const writers: Writer[] = []

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'backups-'))
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(async () => {
  for (const writer of writers.splice(0)) await writer.close()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

const fileOf = (id: string) => path.join(folder, id, 'pharmacy.db')

const start = async (secrets: DeviceSecrets): Promise<Writer> => {
  const { id } = secrets.identity
  mkdirSync(path.join(folder, id), { recursive: true })
  const writer = await openWriter({
    secrets,
    ownerVerified: false,
    onFirstSetupDone: () => {},
    lanSync: false,
    file: fileOf(id),
    chainMarkFile: path.join(folder, `${id}.mark`),
    lanKeys: { version: 1, keys },
    pickFile: async () => picked,
  })
  writers.push(writer)
  return writer
}

const ask = async (writer: Writer, request: WriterRequest) => {
  const answer = await writer.answer(request)
  return answer.ok ? answer.result : answer.error
}

const bringBack = async (writer: Writer, source: RecoverySource, file: string): Promise<unknown> => {
  picked = file
  expect(await ask(writer, { kind: 'recover', source })).toEqual({ started: true })
  const status = () => ask(writer, { kind: 'recovery' })
  await expect.poll(async () => ((await status()) as RecoveryStatus).state).not.toBe('reading')
  return status()
}

/** The Owner works on both; then one of the two sells, and nothing of it reaches the other. */
const tradeApart = async (sales = 3) => {
  const [a, b] = [await start(pcs.aa), await start(pcs.bb)]
  await a.core.execute({ type: 'setUpFirstOwner', name: 'Ama Mensah', pin: '4071' })
  await b.core.log.receive(await a.core.log.read('aa', 0, 1000))
  const [owner] = await b.core.query({ type: 'staff' })
  const known = (await a.core.log.heads())[0]!.sequence
  const [soap] = await stockShelves(a, ['Soap'])
  await openTill(a)
  for (let sale = 0; sale < sales; sale++) await sell(a, [{ ...soap, quantity: 1 }])
  await b.core.execute({ type: 'signIn', staffMemberId: owner!.staffMemberId, pin: '4071' })
  const entries = (await a.core.log.heads())[0]!.sequence
  return { a, b, known, entries }
}

const exportFrom = async (writer: Writer, name = 'stick.corvessa-backup'): Promise<string> => {
  picked = path.join(folder, name)
  expect(await ask(writer, { kind: 'backupExport' })).toMatchObject({ saved: true })
  return picked
}

test('a backup brings another PC every record that it lacks, once', async () => {
  const { a, b, known, entries } = await tradeApart()
  const file = await exportFrom(a)
  expect(await ask(a, { kind: 'backup' })).toMatchObject({ entries, sales: 3, lastBackup: { entries, sales: 3 } })

  const added = entries - known
  const done = { state: 'done', source: 'backup', pc: 'AA', partly: false, unknown: 0, refused: 0 }
  expect(await bringBack(b, 'backup', file)).toEqual({ ...done, read: entries, added, held: known })
  expect(await b.core.log.read('aa', 0, 1000)).toEqual(await a.core.log.read('aa', 0, 1000))
  const noted = () => b.core.log.read('bb', 1, 10)
  expect(await noted()).toMatchObject([
    { type: 'entriesRecovered', payload: { source: 'backup', deviceId: 'aa', added } },
  ])

  expect(await bringBack(b, 'backup', file)).toEqual({ ...done, read: entries, added: 0, held: entries })
  expect(await noted()).toHaveLength(1)
})

test("another PC's disk gives what it recorded last, and stays as it was", async () => {
  const { a, b, known, entries } = await tradeApart()
  const disk = path.join(folder, 'disk')
  mkdirSync(disk)
  // As it stands when the power fails.
  for (const ending of ['', '-wal']) copyFileSync(`${fileOf('aa')}${ending}`, path.join(disk, `pharmacy.db${ending}`))
  const before = readdirSync(disk).map(name => readFileSync(path.join(disk, name)))

  const done = { state: 'done', source: 'disk', pc: 'AA', partly: false, read: entries, held: known }
  expect(await bringBack(b, 'disk', path.join(disk, 'pharmacy.db'))).toMatchObject({ ...done, refused: 0 })
  expect(await b.core.log.read('aa', 0, 1000)).toEqual(await a.core.log.read('aa', 0, 1000))
  expect(readdirSync(disk).map(name => readFileSync(path.join(disk, name)))).toEqual(before)
  expect(existsSync(path.join(folder, 'bb/recovering'))).toBe(false)
})

test('the disk of a PC whose power failed while everything was worked out anew gives all that it recorded', async () => {
  const { a, b, entries } = await tradeApart(20)
  const recorded = await a.core.log.read('aa', 0, 1000)
  await a.close()
  writers.splice(writers.indexOf(a), 1)
  const database = openEncryptedDatabase(fileOf('aa'), KEY)
  database.pragma('journal_mode = truncate')
  database.pragma('cache_size = 10')
  database.exec("begin; update entries set payload = ''")
  const disk = path.join(folder, 'disk')
  cpSync(path.dirname(fileOf('aa')), disk, { recursive: true })
  database.close()

  expect(await bringBack(b, 'disk', path.join(disk, 'pharmacy.db'))).toMatchObject({ partly: false, read: entries })
  expect(await b.core.log.read('aa', 0, 1000)).toEqual(recorded)
})

/** Sells 20 times at "aa", and spoils a page of its entries. Answers them. */
const tradeAndSpoil = async (which: 'min' | 'max') => {
  const { a, ...traded } = await tradeApart(20)
  const recorded = await a.core.log.read('aa', 0, 1000)
  await a.close()
  writers.splice(writers.indexOf(a), 1)
  const database = openEncryptedDatabase(fileOf('aa'), KEY)
  const damaged = database
    .prepare(`select ${which}(pageno) from dbstat where name = 'entries' and pagetype = 'leaf'`)
    .pluck()
  const [pageNumber, pageSize] = [damaged.get() as number, database.pragma('page_size', { simple: true }) as number]
  database.close()
  writeFileSync(fileOf('aa'), flipped(readFileSync(fileOf('aa')), (pageNumber - 1) * pageSize + 100))
  return { ...traded, recorded }
}

test('a damaged disk gives all that stands before the damage', async () => {
  const { b, known, entries, recorded } = await tradeAndSpoil('max')
  const done = (await bringBack(b, 'disk', fileOf('aa'))) as RecoveryStatus & { state: 'done' }
  expect(done).toMatchObject({ state: 'done', partly: true, refused: 0, held: known })
  expect(done.added).toBeGreaterThan(0)
  expect(done.read).toBeLessThan(entries)
  expect(await b.core.log.read('aa', 0, 1000)).toEqual(recorded.slice(0, done.read))
})

test('a disk that is damaged among entries that are here gives all that follow them', async () => {
  const { b, entries, recorded } = await tradeAndSpoil('min')
  await b.core.log.receive(recorded.slice(0, 20))
  const added = entries - 20
  expect(await bringBack(b, 'disk', fileOf('aa'))).toMatchObject({ partly: true, refused: 0, added })
  expect(await b.core.log.read('aa', 0, 1000)).toEqual(recorded)
})

test('a disk whose damaged records were mended gives also what waits there for lost entries', async () => {
  const { a, b, known, entries } = await tradeApart()
  const recorded = await a.core.log.read('aa', 0, 1000)
  await a.close()
  writers.splice(writers.indexOf(a), 1)
  const database = openEncryptedDatabase(fileOf('aa'), KEY)
  database.exec(`
    insert into entries_waiting select * from entries where sequence >= ${known};
    delete from entries where sequence >= ${known - 1}`)
  database.close()
  expect(await bringBack(b, 'disk', fileOf('aa'))).toMatchObject({ partly: true, refused: 0, added: entries - known })
  expect(await b.core.log.read('aa', 0, 1000)).toEqual(recorded)
})

test('a recovery for which the disk is too small keeps what it took, and the next one brings the rest', async () => {
  const { a, b, known, entries } = await tradeApart(120)
  const file = await exportFrom(a)
  const { receive } = b.core.log
  const full = Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  const receiving = vi.spyOn(b.core.log, 'receive').mockImplementationOnce(receive).mockRejectedValue(full)
  expect(await bringBack(b, 'backup', file)).toEqual({ state: 'refused', source: 'backup', reason: 'diskFull' })
  receiving.mockRestore()
  const kept = (await b.core.log.heads())[0]!.sequence
  expect(kept).toBeGreaterThan(known)
  expect(await bringBack(b, 'backup', file)).toMatchObject({ partly: false, held: kept, added: entries - kept })
})

test('a backup that is cut short after it has proved itself is never read as a whole', async () => {
  const { a } = await tradeApart()
  const file = await exportFrom(a)
  const { batches } = await openBackupFile(file, { pharmacyId: 'p', pharmacyKey: KEY })
  truncateSync(file, readFileSync(file).length - 20)
  const readAll = async () => {
    for await (const _ of batches);
  }
  await expect(readAll()).rejects.toThrow()
})

const flipped = (bytes: Buffer, at: number): Buffer => {
  const changed = Buffer.from(bytes)
  changed[at < 0 ? bytes.length + at : at]! ^= 1
  return changed
}
const withHeader = (bytes: Buffer, change: object): Buffer => {
  const end = bytes.indexOf('\n')
  const header = { ...JSON.parse(bytes.subarray(0, end).toString()), ...change }
  return Buffer.concat([Buffer.from(JSON.stringify(header)), bytes.subarray(end)])
}

test('a backup in which anything has changed brings nothing in', async () => {
  const { a, b, known } = await tradeApart()
  const bytes = readFileSync(await exportFrom(a))
  const bodyAt = bytes.indexOf('\n') + 1
  const changed: [Buffer, string][] = [
    [flipped(bytes, bodyAt), 'unreadable'],
    [flipped(bytes, (bodyAt + bytes.length) >> 1), 'unreadable'],
    [flipped(bytes, -1), 'unreadable'],
    [bytes.subarray(0, -100), 'unreadable'],
    [bytes.subarray(0, bodyAt + 16), 'unreadable'],
    [withHeader(bytes, { madeAt: 1 }), 'unreadable'],
    [withHeader(bytes, { pharmacyId: 'q' }), 'otherPharmacy'],
    [withHeader(bytes, { version: 2 }), 'notBackup'],
    [withHeader(bytes, { nonce: Buffer.alloc(16).toString('base64') }), 'notBackup'],
    [withHeader(bytes, { more: 'x'.repeat(4096) }), 'notBackup'],
    [bytes.subarray(0, bodyAt + 15), 'notBackup'],
    [Buffer.from('null\n'.padEnd(100)), 'notBackup'],
    [Buffer.alloc(0), 'notBackup'],
  ]
  const file = path.join(folder, 'changed.corvessa-backup')
  for (const [content, reason] of changed) {
    writeFileSync(file, content)
    expect(await bringBack(b, 'backup', file)).toEqual({ state: 'refused', source: 'backup', reason })
  }
  expect(await bringBack(b, 'backup', path.join(folder, 'gone'))).toMatchObject({ reason: 'unreadable' })
  expect(await b.core.log.heads()).toMatchObject([{ sequence: known }, { deviceId: 'bb' }])
})

test("a file that isn't another PC's records is told for what it is", async () => {
  const { b } = await tradeApart()
  const made = (name: string, key: string, sql: string) => {
    const file = path.join(folder, name)
    const database = openEncryptedDatabase(file, key)
    database.exec(sql)
    database.close()
    return file
  }
  const text = path.join(folder, 'text.db')
  writeFileSync(text, 'A text, and no database.'.repeat(400))
  const disks = [
    [fileOf('bb'), 'ownDisk'],
    [text, 'otherPharmacy'],
    [made('other.db', '08'.repeat(32), 'create table entries (id)'), 'otherPharmacy'],
    [made('view.db', KEY, 'create table t (id); create view entries as select * from t'), 'notData'],
    [made('thin.db', KEY, 'create table entries (id, sequence)'), 'notData'],
    [folder, 'unreadable'],
  ]
  for (const [file, reason] of disks) {
    expect(await bringBack(b, 'disk', file!)).toEqual({ state: 'refused', source: 'disk', reason })
  }
  expect(existsSync(path.join(folder, 'bb/recovering'))).toBe(false)
})

test('a backup that could not be written leaves the one before it', async () => {
  const { a } = await tradeApart()
  const file = await exportFrom(a)
  const before = readFileSync(file)
  symlinkSync('/dev/full', `${file}.partial`)
  expect(await ask(a, { kind: 'backupExport' })).toMatchObject({ code: 'internal' })
  expect(readFileSync(file)).toEqual(before)
  expect(existsSync(`${file}.partial`)).toBe(false)
})

test('a backup in which an entry is missing or another is not kept', async () => {
  const { a } = await tradeApart()
  const { read } = a.core.log
  const [{ sequence: newest }] = (await a.core.log.heads()) as [Head]
  const faults: ((entry: Entry) => Entry[])[] = [
    entry => (entry.sequence === newest ? [] : [entry]),
    entry => [entry.sequence === newest ? { ...entry, version: 9 } : entry],
  ]
  for (const fault of faults) {
    const reading = vi
      .spyOn(a.core.log, 'read')
      .mockImplementation(async (...asked) => (await read(...asked)).flatMap(fault))
    picked = path.join(folder, 'faulty.corvessa-backup')
    expect(await ask(a, { kind: 'backupExport' })).toEqual({ saved: false, unchecked: true })
    expect(readdirSync(folder).filter(name => name.startsWith('faulty'))).toEqual([])
    reading.mockRestore()
  }
})

test('a backup that the program does not finish before it closes leaves nothing behind', async () => {
  const { a } = await tradeApart()
  picked = path.join(folder, 'stick.corvessa-backup')
  const saving = ask(a, { kind: 'backupExport' })
  await expect.poll(() => existsSync(`${picked}.partial`), { interval: 1 }).toBe(true)
  await a.close()
  expect(readdirSync(folder).filter(name => name.startsWith('stick'))).toEqual([])
  expect(await saving).toMatchObject({ code: 'internal' })
})

test('two backups into the same file at once are both saved', async () => {
  const { a, entries } = await tradeApart()
  const saved = { saved: true, entries, sales: 3 }
  picked = path.join(folder, 'stick.corvessa-backup')
  const twice = [ask(a, { kind: 'backupExport' }), ask(a, { kind: 'backupExport' })]
  expect(await Promise.all(twice)).toEqual([saved, saved])
})

test('only an Owner or a manager makes a backup, and only an Owner brings records back', async () => {
  const writer = await start(pcs.aa)
  const refused = (request: WriterRequest) =>
    expect(ask(writer, request)).resolves.toMatchObject({ code: 'notPermitted' })
  await refused({ kind: 'backupExport' })
  await refused({ kind: 'backupConnect' })
  await refused({ kind: 'recover', source: 'backup' })
})

test('a recovery leaves the room that the next sales need', async () => {
  const { a, b, known, entries } = await tradeApart(120)
  const file = await exportFrom(a)
  await a.close()
  const megabytes = (free: number) => ({ bavail: free, bsize: 1024 * 1024 }) as Awaited<ReturnType<typeof statfs>>
  vi.mocked(statfs).mockResolvedValueOnce(megabytes(300)).mockResolvedValue(megabytes(200))
  for (const source of ['backup', 'disk'] as const)
    expect(await bringBack(b, source, source === 'disk' ? fileOf('aa') : file)).toMatchObject({ reason: 'diskFull' })
  vi.mocked(statfs).mockReset()
  const kept = (await b.core.log.heads())[0]!.sequence
  expect(kept).toBeGreaterThan(known)
  expect(await bringBack(b, 'backup', file)).toMatchObject({ partly: false, held: kept, added: entries - kept })
})
