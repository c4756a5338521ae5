/**
 * A connection between two PCs of one pharmacy, on which nobody else can read, write or take part.
 *
 *     dialler                                 listener
 *     hi: a fresh X25519 key          ->
 *                                     <-      hi: the same
 *     both work out the frames' keys from the two and from what only the pharmacy's PCs hold; from here on all is sealed
 *     proof: which PC it is           ->
 *                                     <-      proof, once the dialler's is right and it may have a session
 *     texts                          <->      texts
 *
 * What the other side says reaches nobody before it has proved itself. Frames are taken one after another, each when the
 * one before it is done with, also by the session: so the session sets the other PC's pace.
 */
import { generateKeyPairSync } from 'node:crypto'
import {
  hubAudience,
  type KeyList,
  type ProofSigner,
  pcAudience,
  signDeviceProof,
  type Verifier,
  verifyDeviceProof,
} from '@corvessa/sync'
import { MAX_MESSAGE_BYTES } from '../shared/lan-port.ts'
import { deriveKeys, FrameCipher, rawPublicKey, sealed, TextReader } from './frames.ts'

export const HANDSHAKE_WITHIN_MS = 3_000
const MAX_HANDSHAKE_FRAME = 4096

/** The connection that carries the frames. */
export interface Wire {
  send(frame: string): void
  close(reason: string): void
  /** Drops the connection without a word. */
  abort(): void
}

export interface Identity {
  deviceId: string
  pharmacyId: string
  psk: Buffer
  signer: ProofSigner
}

/** Decides which PCs' proofs count. */
export interface PeerCheck {
  keys: KeyList
  verifier: Verifier
}

export interface ChannelOptions {
  identity: Identity
  check: PeerCheck
  /** The PC that was dialled, or null on its own side. */
  hub: string | null
  /** Whether a PC that has proved itself may have a session now. */
  admit(node: string): boolean
}

export interface Connection {
  send(text: string): void
  close(reason: string): void
}

export interface Session {
  receive(text: string): Promise<void>
  /** Called once, however the session ended. */
  closed(): void
}

export interface ChannelEvents {
  established(node: string, connection: Connection): Session
  /** The channel ended before it was ready. */
  failed(reason: string): void
}

export class SecureChannel {
  private readonly wire: Wire
  private readonly options: ChannelOptions
  private readonly events: ChannelEvents
  private readonly keyPair = generateKeyPairSync('x25519')
  private readonly raw = rawPublicKey(this.keyPair.publicKey)
  private readonly timer: NodeJS.Timeout
  private step: 'awaitHi' | 'awaitProof' | 'open' | 'closed' = 'awaitHi'
  private sealing: { cipher: FrameCipher; reader: TextReader; challenge: string } | null = null
  private session: Session | null = null
  private lastFrame: Promise<void> = Promise.resolve()

  constructor(wire: Wire, options: ChannelOptions, events: ChannelEvents) {
    this.wire = wire
    this.options = options
    this.events = events
    this.timer = setTimeout(() => this.fail('timeout'), HANDSHAKE_WITHIN_MS)
    if (options.hub !== null) this.sayHi()
  }

  /** Settles when this frame, and all before it, are done with. */
  receive(frame: string): Promise<void> {
    this.lastFrame = this.lastFrame.then(() => this.take(frame)).catch(() => this.fail('error'))
    return this.lastFrame
  }

  /** The connection has gone. */
  closed(): void {
    this.end('closed')
  }

  private async take(frame: string): Promise<void> {
    if (this.step === 'awaitHi') await this.takeHi(frame)
    else if (this.step === 'awaitProof') await this.takeProof(frame)
    else if (this.step === 'open') await this.takeText(frame)
  }

  private sayHi(): void {
    this.wire.send(JSON.stringify({ t: 'hi', v: 1, e: this.raw.toString('base64') }))
  }

  private async takeHi(frame: string): Promise<void> {
    const { hub, identity } = this.options
    const peer = readHi(frame)
    if (!peer) return this.fail('malformed')
    if (hub === null) this.sayHi()
    const own = { privateKey: this.keyPair.privateKey, raw: this.raw }
    const keys = deriveKeys({ role: hub === null ? 'listen' : 'dial', own, peer, psk: identity.psk })
    const reader = new TextReader(new FrameCipher(keys.receive))
    this.sealing = { cipher: new FrameCipher(keys.send), reader, challenge: keys.challenge }
    this.step = 'awaitProof'
    if (hub !== null) await this.proveTo(hubAudience(hub))
  }

  private async takeProof(frame: string): Promise<void> {
    const { hub, identity, check, admit } = this.options
    const read = this.sealing?.reader.read(frame, MAX_HANDSHAKE_FRAME)
    const said = read && read !== 'refused' && read.text !== null ? readProof(read.text) : null
    const node = hub ?? said?.node
    if (!said || node === undefined || node === identity.deviceId) return this.fail('refused')
    const audience = hub === null ? hubAudience(identity.deviceId) : pcAudience(identity.deviceId)
    const expected = {
      audience,
      challenge: this.sealing?.challenge ?? '',
      pharmacyId: identity.pharmacyId,
      deviceId: node,
    }
    const verdict = verifyDeviceProof(said.proof, expected, check.keys, check.verifier)
    if (!verdict.ok) return this.fail(verdict.reason)
    if (hub === null) {
      if (!admit(node)) return this.fail('tooManyReconnects')
      await this.proveTo(pcAudience(node))
      if (!check.keys.keyOf(node)) return this.fail('unknownDevice') // retired while this PC's proof was being signed
    }
    this.establish(node)
  }

  private async proveTo(audience: string): Promise<void> {
    const { deviceId, pharmacyId, signer } = this.options.identity
    const challenge = this.sealing?.challenge ?? ''
    const proof = await signDeviceProof(signer, { audience, pharmacyId, deviceId, challenge })
    this.sendSealed(JSON.stringify({ t: 'proof', node: deviceId, proof }))
  }

  private establish(node: string): void {
    if (this.step === 'closed') return
    this.step = 'open'
    clearTimeout(this.timer)
    const session = this.events.established(node, {
      send: text => this.sendSealed(text),
      close: reason => {
        if (this.step !== 'open') return
        this.wire.close(reason)
        this.end(reason)
      },
    })
    if (this.isClosed()) session.closed()
    else this.session = session
  }

  private async takeText(frame: string): Promise<void> {
    const read = this.sealing?.reader.read(frame, MAX_MESSAGE_BYTES)
    if (!read || read === 'refused') return this.fail('refused')
    if (read.text !== null) await this.session?.receive(read.text)
  }

  private sendSealed(text: string): void {
    if (this.step === 'closed' || !this.sealing) return
    for (const frame of sealed(this.sealing.cipher, text)) this.wire.send(frame)
  }

  private fail(reason: string): void {
    if (this.isClosed()) return
    this.wire.abort()
    this.end(reason)
  }

  private isClosed(): boolean {
    return this.step === 'closed'
  }

  private end(reason: string): void {
    const { step, session } = this
    if (step === 'closed') return
    this.step = 'closed'
    this.session = null
    this.sealing = null
    clearTimeout(this.timer)
    if (step === 'open') session?.closed()
    else this.events.failed(reason)
  }
}

/** A frame of the handshake, or null when it isn't one. */
const messageIn = (text: string, kind: string): Record<string, unknown> | null => {
  if (text.length > MAX_HANDSHAKE_FRAME) return null
  try {
    const message: unknown = JSON.parse(text)
    const isOne = typeof message === 'object' && message !== null && 't' in message && message.t === kind
    return isOne ? (message as Record<string, unknown>) : null
  } catch {
    return null
  }
}

const readHi = (text: string): Buffer | null => {
  const { v, e } = messageIn(text, 'hi') ?? {}
  if (v !== 1 || typeof e !== 'string') return null
  const key = Buffer.from(e, 'base64')
  return key.length === 32 ? key : null
}

const readProof = (text: string): { node: string; proof: unknown } | null => {
  const { node, proof } = messageIn(text, 'proof') ?? {}
  return typeof node === 'string' ? { node, proof } : null
}
