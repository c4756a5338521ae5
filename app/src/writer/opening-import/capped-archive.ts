/**
 * A workbook is a ZIP archive, and a small one may unpack to gigabytes. Here it is packed again without compression, and
 * never more is unpacked than the cap: what its own lists say of its size may be a lie.
 */
import { crc32, inflateRawSync } from 'node:zlib'

export type Unpacked = { ok: true; entries: ArchiveEntry[] } | { ok: false; failure: 'tooBig' | 'notZip' }

export interface ArchiveEntry {
  name: string
  data: Buffer
}

const LOCAL = { signature: 0x04034b50, size: 30 }
const LISTED = { signature: 0x02014b50, size: 46 }
const END = { signature: 0x06054b50, size: 22 }
const COMMENT_MAX = 65_535
const STORED = 0
const DEFLATED = 8
/** Takes the place of a size that needs 64 bits, which is then in the extra field. */
const TOLD_ELSEWHERE = 0xffffffff
const ZIP64 = 0x0001

class NotZip extends Error {}
class TooBig extends Error {}

const directoryOf = (bytes: Buffer): { count: number; offset: number } | null => {
  const last = bytes.length - END.size
  for (let at = last; at >= Math.max(last - COMMENT_MAX, 0); at--)
    if (bytes.readUInt32LE(at) === END.signature)
      return { count: bytes.readUInt16LE(at + 10), offset: bytes.readUInt32LE(at + 16) }
  return null
}

const isHeaderAt = (bytes: Buffer, at: number, { signature, size }: typeof LOCAL): boolean =>
  at + size <= bytes.length && bytes.readUInt32LE(at) === signature

interface Listed {
  method: number
  packedSize: number
  /** Null where the archive doesn't say it. */
  size: number | null
  name: string
  localAt: number
}

/** The files that the archive lists. Throws when it isn't a sound ZIP archive. */
function* listedIn(bytes: Buffer): Generator<Listed> {
  const directory = directoryOf(bytes)
  if (!directory) throw new NotZip()
  let at = directory.offset
  for (let left = directory.count; left > 0; left--) {
    if (!isHeaderAt(bytes, at, LISTED)) throw new NotZip()
    const nameEnd = at + LISTED.size + bytes.readUInt16LE(at + 28)
    const extraEnd = nameEnd + bytes.readUInt16LE(at + 30)
    const told = toldElsewhere(bytes.subarray(nameEnd, extraEnd))
    const numberAt = (place: number): number | null => {
      const number = bytes.readUInt32LE(place)
      return number === TOLD_ELSEWHERE ? (told.next().value ?? null) : number
    }
    const size = numberAt(at + 24)
    yield {
      method: bytes.readUInt16LE(at + 10),
      size,
      packedSize: numberAt(at + 20) ?? TOLD_ELSEWHERE,
      name: bytes.toString('utf8', at + LISTED.size, nameEnd),
      localAt: numberAt(at + 42) ?? TOLD_ELSEWHERE,
    }
    at = extraEnd + bytes.readUInt16LE(at + 32)
  }
}

/**
 * The numbers in a file's extra field: its size, its packed size and its place, in this order. Each is there only if its usual
 * place holds `TOLD_ELSEWHERE`. Some programs write all of them so, however small the file is.
 */
function* toldElsewhere(extra: Buffer): Generator<number, undefined> {
  for (let at = 0; at + 4 <= extra.length; at += 4 + extra.readUInt16LE(at + 2)) {
    if (extra.readUInt16LE(at) !== ZIP64) continue
    const end = Math.min(at + 4 + extra.readUInt16LE(at + 2), extra.length)
    for (let number = at + 4; number + 8 <= end; number += 8) yield Number(extra.readBigUInt64LE(number))
    return
  }
}

/** What the archive says that it unpacks to; null where it doesn't. */
const listedSize = (bytes: Buffer): number | null => {
  let total = 0
  try {
    for (const { size } of listedIn(bytes)) {
      if (size === null) return null
      total += size
    }
  } catch (error) {
    if (error instanceof NotZip) return null
    throw error
  }
  return total
}

export const unpackCapped = (bytes: Buffer, cap: number): Unpacked => {
  if ((listedSize(bytes) ?? 0) > cap) return { ok: false, failure: 'tooBig' }
  const entries: ArchiveEntry[] = []
  let left = cap
  try {
    for (const { method, packedSize, name, localAt } of listedIn(bytes)) {
      if (name.endsWith('/')) continue
      if (!isHeaderAt(bytes, localAt, LOCAL)) throw new NotZip()
      const from = localAt + LOCAL.size + bytes.readUInt16LE(localAt + 26) + bytes.readUInt16LE(localAt + 28)
      if (from + packedSize > bytes.length) throw new NotZip()
      const data = unpacked(bytes.subarray(from, from + packedSize), method, left)
      left -= data.length
      entries.push({ name, data })
    }
  } catch (error) {
    return { ok: false, failure: error instanceof TooBig ? 'tooBig' : 'notZip' }
  }
  return { ok: true, entries }
}

const unpacked = (packed: Buffer, method: number, most: number): Buffer => {
  if (method !== STORED && method !== DEFLATED) throw new NotZip()
  let data = packed
  if (method === DEFLATED)
    try {
      data = inflateRawSync(packed, { maxOutputLength: Math.max(most, 1) })
    } catch (error) {
      throw error instanceof RangeError ? new TooBig() : error
    }
  if (data.length > most) throw new TooBig()
  return data
}

/** An archive without compression. */
export const pack = (entries: readonly ArchiveEntry[]): Buffer => {
  const files: Buffer[] = []
  const directory: Buffer[] = []
  let offset = 0
  for (const { name: text, data } of entries) {
    const name = Buffer.from(text)
    const local = Buffer.alloc(LOCAL.size)
    local.writeUInt32LE(LOCAL.signature, 0)
    local.writeUInt16LE(20, 4)
    const listed = Buffer.alloc(LISTED.size)
    listed.writeUInt32LE(LISTED.signature, 0)
    listed.writeUInt16LE(20, 4)
    listed.writeUInt16LE(20, 6)
    listed.writeUInt32LE(offset, 42)
    for (const [header, at] of [
      [local, 14],
      [listed, 16],
    ] as const) {
      header.writeUInt32LE(crc32(data), at)
      header.writeUInt32LE(data.length, at + 4)
      header.writeUInt32LE(data.length, at + 8)
      header.writeUInt16LE(name.length, at + 12)
    }
    files.push(local, name, data)
    directory.push(listed, name)
    offset += local.length + name.length + data.length
  }
  const end = Buffer.alloc(END.size)
  end.writeUInt32LE(END.signature, 0)
  end.writeUInt16LE(entries.length, 8)
  end.writeUInt16LE(entries.length, 10)
  end.writeUInt32LE(
    directory.reduce((sum, part) => sum + part.length, 0),
    12,
  )
  end.writeUInt32LE(offset, 16)
  return Buffer.concat([...files, ...directory, end])
}
