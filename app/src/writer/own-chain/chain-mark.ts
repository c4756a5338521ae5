/**
 * The chain mark: a PC's note, outside its data folder, of how far its own chain has come. It shows when an older copy of that
 * folder was put back in its place. It is sealed with a key made from the pharmacy's. A mark that can't be opened, was altered
 * or is another PC's counts as none.
 */
import { createCipheriv, createDecipheriv, createHmac, randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { type Entry, fields, isEnvelope, isOne, isRecord, isText, isWhole, orNone } from '@corvessa/domain-core/signed'

/** Who has shown this PC an entry of its own: the cloud, another PC, or its mark. */
export type ShownBy = 'cloud' | 'pc' | 'mark'

export interface ShownPlace {
  sequence: number
  hash: string | null
  by: ShownBy
}

export interface ChainMark {
  /** The newest entry that this PC wrote. */
  head: Entry | null
  /** The furthest entry of its own that others showed and this PC lacks. */
  owed: ShownPlace | null
  /** Where its chain split, if that is known. */
  split: { at: number | null } | null
}

/** What is read where there is no mark of this PC. */
export const NO_MARK: ChainMark = { head: null, owed: null, split: null }

/** Never changed: every version of the program must read the marks of earlier ones. */
const KEY_LABEL = 'corvessa-chain-mark/1'

export const markKeyOf = (pharmacyKey: string, deviceId: string): Buffer =>
  createHmac('sha256', Buffer.from(pharmacyKey, 'hex')).update(`${KEY_LABEL}\n${deviceId}`).digest()

export const sealMark = (text: string, key: Buffer, deviceId: string): string => {
  const iv = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', key, iv).setAAD(Buffer.from(deviceId))
  const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  const sealed = { iv, tag: cipher.getAuthTag(), body }
  const texts = Object.entries(sealed).map(([name, bytes]) => [name, bytes.toString('base64')])
  return JSON.stringify({ v: 1, ...Object.fromEntries(texts) })
}

const isSealed = fields<{ v: 1; iv: string; tag: string; body: string }>({
  v: (value): value is 1 => value === 1,
  iv: isText,
  tag: isText,
  body: isText,
})

const isShownPlace = fields<ShownPlace>({
  sequence: (value): value is number => isWhole(value) && value >= 1,
  hash: orNone(isText),
  by: isOne('cloud', 'pc', 'mark'),
})

export const readMark = (file: string, key: Buffer, deviceId: string): ChainMark => {
  try {
    const sealed: unknown = JSON.parse(readFileSync(file, 'utf8'))
    if (!isSealed(sealed)) return NO_MARK
    const [iv, tag, body] = [sealed.iv, sealed.tag, sealed.body].map(text => Buffer.from(text, 'base64'))
    const cipher = createDecipheriv('aes-256-gcm', key, iv!, { authTagLength: 16 })
    cipher.setAAD(Buffer.from(deviceId)).setAuthTag(tag!)
    return markFrom(JSON.parse(Buffer.concat([cipher.update(body!), cipher.final()]).toString()))
  } catch {
    return NO_MARK
  }
}

const markFrom = (mark: unknown): ChainMark => {
  if (!isRecord(mark)) return NO_MARK
  const { head, owed, split } = mark
  return {
    head: isEnvelope(head) ? head : null,
    owed: isShownPlace(owed) ? owed : null,
    split: isRecord(split) ? { at: isWhole(split.at) ? split.at : null } : null,
  }
}
