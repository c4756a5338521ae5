/**
 * A backup holds all entries that a PC held, of every PC. Only a PC of the same pharmacy can read it, and only as long as
 * not a byte of it has changed.
 *
 * A line of JSON says whose it is. After it come the entries, a line of JSON each, PC by PC, compressed and then encrypted,
 * and last the tag that proves both the first line and the rest. Nothing of them is parsed before the tag has.
 */
import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { open } from 'node:fs/promises'
import { pipeline as pipe } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { createGunzip, createGzip } from 'node:zlib'
import { nextTurn } from '@corvessa/domain-core'
import { byCodeUnits, type Entry, type EntryLog, type Head, isRecord } from '@corvessa/domain-core/signed'
import { writeWhole } from '../whole-file.ts'
import { type Reading, RecoveryRefused } from './reading.ts'

const BACKUP_FORMAT = 'corvessa-backup'
const BACKUP_VERSION = 1
/** Never changed: every version of the program must read the backups of earlier ones. */
const KEY_LABEL = 'corvessa-backup-key/1'
const CIPHER = 'aes-256-gcm'
const NONCE_BYTES = 12
const TAG_BYTES = 16
const HEADER_MAX = 4096
const READ_EVERY = 500
const RECOVER_EVERY = 200
/** For reading a file, and for compressing. */
const PIECE_BYTES = 256 * 1024

interface BackupHeader {
  format: typeof BACKUP_FORMAT
  version: typeof BACKUP_VERSION
  pharmacyId: string
  /** The PC that wrote it. */
  deviceId: string
  madeAt: number
  entries: number
  nonce: string
}

export interface Pharmacy {
  pharmacyId: string
  /** In hex. */
  pharmacyKey: string
}

export interface BackupMaker extends Pharmacy {
  deviceId: string
  /** By the pharmacy's time. */
  madeAt: number
}

type Log = Pick<EntryLog, 'heads' | 'read'>

const backupKey = ({ pharmacyId, pharmacyKey }: Pharmacy): Buffer =>
  Buffer.from(hkdfSync('sha256', Buffer.from(pharmacyKey, 'hex'), pharmacyId, KEY_LABEL, 32))

/**
 * Writes all entries that the log has at this moment, and answers how many. The file takes its name once it is whole, on the
 * disk and checked. If anything fails before, an older file of that name stays as it was.
 */
export const exportBackup = async (
  store: Log,
  file: string,
  who: BackupMaker,
  check?: (written: string) => Promise<void>,
): Promise<number> => {
  const heads = await store.heads()
  const entries = heads.reduce((sum, { sequence }) => sum + sequence, 0)
  await writeWhole(file, '.partial', append => sealInto(entryBatches(store, heads), entries, who, append), check)
  return entries
}

const sealInto = async (
  batches: AsyncIterable<readonly Entry[]>,
  entries: number,
  who: BackupMaker,
  write: (bytes: Uint8Array) => Promise<void>,
): Promise<void> => {
  const { pharmacyId, deviceId, madeAt } = who
  const nonce = randomBytes(NONCE_BYTES)
  const about = { format: BACKUP_FORMAT, version: BACKUP_VERSION, pharmacyId, deviceId, madeAt, entries } as const
  const header = Buffer.from(JSON.stringify({ ...about, nonce: nonce.toString('base64') } satisfies BackupHeader))
  await write(Buffer.concat([header, Buffer.from('\n')]))
  const cipher = createCipheriv(CIPHER, backupKey(who), nonce).setAAD(header)
  await pipeline(
    jsonLines(batches),
    createGzip({ chunkSize: PIECE_BYTES }),
    async (compressed: AsyncIterable<Buffer>) => {
      for await (const piece of compressed) await write(cipher.update(piece))
    },
  )
  await write(Buffer.concat([cipher.final(), cipher.getAuthTag()]))
}

/** Reads the entries PC by PC, each from its first one on. What is recorded meanwhile is left out. */
async function* entryBatches(store: Log, heads: readonly Head[]): AsyncGenerator<Entry[]> {
  for (const { deviceId, sequence } of heads.toSorted((a, b) => byCodeUnits(a.deviceId, b.deviceId))) {
    for (let after = 0; after < sequence; ) {
      const batch = await store.read(deviceId, after, Math.min(READ_EVERY, sequence - after))
      if (batch.length === 0) break
      yield batch
      after = batch.at(-1)!.sequence
    }
  }
}

async function* jsonLines(batches: AsyncIterable<readonly Entry[]>): AsyncGenerator<Buffer> {
  for await (const batch of batches) {
    await nextTurn() // a sale goes first, also between the reading and the writing
    yield Buffer.from(batch.map(entry => `${JSON.stringify(entry)}\n`).join(''))
    await nextTurn()
  }
}

/** Opens a backup of this pharmacy. Fails with the reason when the file is none, or anything in it has changed. */
export const openBackupFile = async (file: string, pharmacy: Pharmacy): Promise<Reading> => {
  const { header, about, nonce, tag, body } = await readEnds(file, pharmacy.pharmacyId)
  const key = backupKey(pharmacy)
  const opener = () => createDecipheriv(CIPHER, key, nonce, { authTagLength: TAG_BYTES }).setAAD(header).setAuthTag(tag)
  const sealed = () => createReadStream(file, { ...body, highWaterMark: PIECE_BYTES })
  try {
    const proving = opener()
    for await (const piece of sealed()) proving.update(piece)
    proving.final()
  } catch {
    throw new RecoveryRefused('unreadable')
  }

  const { deviceId, entries } = about
  return {
    total: Number.isSafeInteger(entries) ? (entries as number) : null,
    deviceId: typeof deviceId === 'string' && /^[!-~]{1,200}$/.test(deviceId) ? deviceId : null,
    batches: parsedLines(() => pipe(sealed(), opener(), createGunzip({ chunkSize: PIECE_BYTES }), () => {})),
    partly: () => false,
    close: async () => {},
  }
}

/** Reads the parts that aren't encrypted. */
const readEnds = async (file: string, pharmacyId: string) => {
  const opened = await open(file)
  try {
    const { size } = await opened.stat()
    const { buffer: start, bytesRead } = await opened.read(Buffer.alloc(HEADER_MAX), 0, HEADER_MAX, 0)
    const header = start.subarray(0, Math.max(start.subarray(0, bytesRead).indexOf('\n'), 0))
    const about = parsed(header.toString())
    const from = header.length + 1
    const isBackup =
      isRecord(about) &&
      about.format === BACKUP_FORMAT &&
      about.version === BACKUP_VERSION &&
      typeof about.pharmacyId === 'string' &&
      typeof about.nonce === 'string' &&
      size >= from + TAG_BYTES
    if (!isBackup) throw new RecoveryRefused('notBackup')
    if (about.pharmacyId !== pharmacyId) throw new RecoveryRefused('otherPharmacy')
    const nonce = Buffer.from(about.nonce as string, 'base64')
    if (nonce.length !== NONCE_BYTES) throw new RecoveryRefused('notBackup')
    const { buffer: tag } = await opened.read(Buffer.alloc(TAG_BYTES), 0, TAG_BYTES, size - TAG_BYTES)
    return { header, about, nonce, tag, body: { start: from, end: size - TAG_BYTES - 1 } }
  } finally {
    await opened.close()
  }
}

async function* parsedLines(open: () => AsyncIterable<Buffer>): AsyncGenerator<unknown[]> {
  let batch: unknown[] = []
  for await (const text of wholeLines(open())) {
    for (const line of text.split('\n')) {
      if (line !== '') batch.push(parsed(line))
      if (batch.length < RECOVER_EVERY) continue
      yield batch
      batch = []
    }
  }
  if (batch.length > 0) yield batch
}

/**
 * Cuts the text at the ends of lines, and passes on as many whole lines at once as there are. What has no end of line comes
 * last.
 */
async function* wholeLines(pieces: AsyncIterable<Buffer>): AsyncGenerator<string> {
  let begun: Buffer[] = []
  for await (const piece of pieces) {
    const end = piece.lastIndexOf('\n') + 1
    if (end > 0) {
      yield Buffer.concat([...begun, piece.subarray(0, end)]).toString()
      begun = []
    }
    begun.push(piece.subarray(end))
  }
  yield Buffer.concat(begun).toString()
}

/** A line that is no JSON stays a text, which every check of entries refuses. */
const parsed = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}
