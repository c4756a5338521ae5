/**
 * How texts travel encrypted: cut into fragments, each of them one frame, sealed under its direction's key and the next
 * number. A frame that was changed, repeated, left out or moved doesn't open.
 */
import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createPublicKey,
  diffieHellman,
  hkdfSync,
  type KeyObject,
} from 'node:crypto'
import { PROTOCOL } from './secrets.ts'

export const FRAGMENT_BYTES = 8192
const TAG_BYTES = 16
const ALGORITHM = 'aes-256-gcm'

export type Role = 'dial' | 'listen'

export interface Keys {
  send: Buffer
  receive: Buffer
  /** The same on both ends, and never again: what their proofs are bound to. */
  challenge: string
}

/** The 32 bytes of an X25519 key. */
export const rawPublicKey = (key: KeyObject): Buffer => Buffer.from(key.export({ format: 'jwk' }).x ?? '', 'base64url')

const publicKeyFrom = (raw: Buffer): KeyObject =>
  createPublicKey({ key: { kty: 'OKP', crv: 'X25519', x: raw.toString('base64url') }, format: 'jwk' })

export interface Agreement {
  role: Role
  own: { privateKey: KeyObject; raw: Buffer }
  peer: Buffer
  /** The secret that only the pharmacy's PCs have. */
  psk: Buffer
}

export const deriveKeys = ({ role, own, peer, psk }: Agreement): Keys => {
  const [dialler, listener] = role === 'dial' ? [own.raw, peer] : [peer, own.raw]
  const transcript = createHash('sha256').update(`${PROTOCOL}\0`).update(dialler).update(listener).digest()
  const shared = diffieHellman({ privateKey: own.privateKey, publicKey: publicKeyFrom(peer) })
  const both = Buffer.from(hkdfSync('sha256', Buffer.concat([shared, psk]), transcript, `${PROTOCOL} frames`, 64))
  const [byDialler, byListener] = [both.subarray(0, 32), both.subarray(32)]
  return {
    send: role === 'dial' ? byDialler : byListener,
    receive: role === 'dial' ? byListener : byDialler,
    challenge: transcript.toString('base64url'),
  }
}

/** Encrypts or decrypts the frames of one direction. */
export class FrameCipher {
  private readonly key: Buffer
  private frames = 0n

  constructor(key: Buffer) {
    this.key = key
  }

  private nonce(): Buffer {
    const nonce = Buffer.alloc(12)
    nonce.writeBigUInt64BE(this.frames++, 4)
    return nonce
  }

  seal(bytes: Uint8Array): string {
    const cipher = createCipheriv(ALGORITHM, this.key, this.nonce())
    return Buffer.concat([cipher.update(bytes), cipher.final(), cipher.getAuthTag()]).toString('base64')
  }

  open(frame: string): Buffer | null {
    const bytes = Buffer.from(frame, 'base64')
    if (bytes.length <= TAG_BYTES) return null
    const end = bytes.length - TAG_BYTES
    const decipher = createDecipheriv(ALGORITHM, this.key, this.nonce(), { authTagLength: TAG_BYTES })
    decipher.setAuthTag(bytes.subarray(end))
    const opened = decipher.update(bytes.subarray(0, end))
    try {
      decipher.final()
      return opened
    } catch {
      return null
    }
  }
}

/** The frames of one text. The first byte of each says whether more follow. */
export const sealed = (cipher: FrameCipher, text: string): string[] => {
  const bytes = Buffer.from(text)
  const frames: string[] = []
  let from = 0
  do {
    const to = from + FRAGMENT_BYTES
    frames.push(cipher.seal(Buffer.concat([Buffer.of(to < bytes.length ? 1 : 0), bytes.subarray(from, to)])))
    from = to
  } while (from < bytes.length)
  return frames
}

/** Puts texts together again. Its memory is the text's own size, however finely the other side cuts it. */
export class TextReader {
  private readonly cipher: FrameCipher
  private gathered = Buffer.alloc(0)
  private size = 0

  constructor(cipher: FrameCipher) {
    this.cipher = cipher
  }

  /** A whole text, or null for one that isn't at its end yet. */
  read(frame: string, maxBytes: number): { text: string | null } | 'refused' {
    const opened = this.cipher.open(frame)
    if (!opened || opened[0] === undefined || opened[0] > 1) return 'refused'
    const more = opened[0] === 1
    const fragment = opened.subarray(1)
    if (this.size + fragment.length > maxBytes || (more && fragment.length === 0)) return 'refused'
    if (!more && this.size === 0) return { text: fragment.toString() }
    this.add(fragment)
    if (more) return { text: null }
    const text = this.gathered.toString('utf8', 0, this.size)
    this.gathered = Buffer.alloc(0)
    this.size = 0
    return { text }
  }

  private add(fragment: Buffer): void {
    const size = this.size + fragment.length
    if (size > this.gathered.length) {
      const larger = Buffer.allocUnsafe(Math.max(size, 2 * this.gathered.length))
      this.gathered.copy(larger, 0, 0, this.size)
      this.gathered = larger
    }
    fragment.copy(this.gathered, this.size)
    this.size = size
  }
}
