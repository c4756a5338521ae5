import {
  type CloudTime,
  type CloudTimeSample,
  cloudAudience,
  encodeTimeProof,
  type ProofSigner,
  type SyncNode,
  type SyncSession,
  signDeviceProof,
  type TimeKey,
  type Verifier,
  verifyCloudTime,
} from '@corvessa/sync'
import {
  fragmentsOf,
  MAX_HANDSHAKE_CHARS,
  MAX_MESSAGE_CHARS,
  MAX_SYNC_FRAME_CHARS,
  type MessageFromCloud,
  type MessageToCloud,
  Reassembly,
  readFromCloud,
  welcomeText,
  wireMessage,
} from './wire.ts'

/** The name by which the sync node knows the cloud. */
export const CLOUD_NODE = 'cloud'
/** How many frames the sync node works on at a time. When it has as many, the socket is paused. */
const CLIENT_PAUSE_AT_FRAMES = 4
/** How many questions for the time are remembered. Their answers may come late, and in any order. */
const ASKS_KEPT = 5

export interface CloudSocket {
  send(frame: string): void
  /** Closes it at once. */
  end(): void
  pause(): void
  resume(): void
}

export interface SyncClientOptions {
  deviceId: string
  pharmacyId: string
  sign: ProofSigner['sign']
  verifier: Verifier
  /** The keys with which the cloud signs, as far as they are known now. */
  timeKeys(): readonly TimeKey[]
  /** A fresh text that nobody can foresee. */
  nonce(): string
  node: Pick<SyncNode, 'open'>
  /** The PC's clock. */
  rawNow(): number
  onTime(sample: CloudTimeSample): void
  onOpen(): void
}

export type Ended =
  { by: 'device'; reason: 'malformed' | 'notTheCloud' } | { by: 'cloud'; reason: string } | { by: 'socket' }

const MALFORMED: Ended = { by: 'device', reason: 'malformed' }

type Welcome = MessageFromCloud & { k: 'welcome' }

/**
 * The PC's side of one connection to the cloud. The other side is believed only once its welcome has proved that it is the
 * cloud. That is checked before anything else is read, so nothing that follows can come to the sync node too early.
 */
export class SyncClient {
  ended: Ended | null = null
  private readonly socket: CloudSocket
  private readonly options: SyncClientOptions
  private state: 'challenge' | 'welcome' | 'open' = 'challenge'
  private reassembly = new Reassembly(MAX_HANDSHAKE_CHARS)
  private challenge = ''
  private nonce = ''
  private proofSentAt = 0
  private session: SyncSession | null = null
  private handling = 0
  /**
   * Frames that the socket had read before it was paused, and still gives. All at once they would look like a flood to the sync
   * node.
   */
  private readonly waiting: string[] = []
  private asks = 0
  private readonly asked = new Map<number, number>()

  constructor(socket: CloudSocket, options: SyncClientOptions) {
    this.socket = socket
    this.options = options
  }

  get isOpen(): boolean {
    return this.state === 'open' && !this.ended
  }

  /** Takes one text frame. */
  received(frame: string): void {
    const text = this.ended ? null : this.reassembly.add(frame)
    if (this.reassembly.broken) this.end(MALFORMED)
    else if (text !== null) this.take(readFromCloud(text))
  }

  /** Closes the socket too, if it hasn't closed by itself. */
  close(): void {
    this.end({ by: 'socket' })
  }

  askTime(): void {
    if (!this.isOpen) return
    this.asks++
    this.asked.set(this.asks, this.options.rawNow())
    this.asked.delete(this.asks - ASKS_KEPT)
    this.send({ k: 'timeAsk', n: this.asks })
  }

  private take(message: MessageFromCloud | null): void {
    if (message?.k === 'refused') this.end({ by: 'cloud', reason: message.reason })
    else if (message?.k === 'challenge' && this.state === 'challenge') void this.prove(message.challenge)
    else if (message?.k === 'welcome' && this.state === 'welcome') this.enter(message)
    else if (message?.k === 'sync' && this.state === 'open') void this.handOver(message.frame)
    else if (message?.k === 'time' && this.state === 'open') this.hearTime(message.n, message.cloudTime)
    else this.end(MALFORMED)
  }

  private async prove(challenge: string): Promise<void> {
    const { deviceId, pharmacyId, sign, rawNow } = this.options
    this.state = 'welcome'
    this.challenge = challenge
    this.nonce = this.options.nonce()
    const claim = { audience: cloudAudience('sync'), pharmacyId, deviceId, challenge }
    const proof = await signDeviceProof({ sign }, claim).catch(() => null)
    if (!proof) return this.end(MALFORMED)
    this.proofSentAt = rawNow()
    this.send({ k: 'proof', proof, nonce: this.nonce })
  }

  private enter(welcome: Welcome): void {
    const { node, rawNow, onTime, onOpen } = this.options
    const receivedAt = rawNow()
    if (!this.isGenuine(welcome)) {
      this.end({ by: 'device', reason: 'notTheCloud' })
      return
    }
    this.state = 'open'
    this.reassembly = new Reassembly(MAX_MESSAGE_CHARS)
    onTime({ proof: encodeTimeProof(welcome.cloudTime), sentAt: this.proofSentAt, receivedAt })
    this.session = node.open(
      {
        send: frame => this.send({ k: 'sync', frame }),
        close: () => this.end(MALFORMED),
        limit: { chars: MAX_SYNC_FRAME_CHARS },
      },
      { node: CLOUD_NODE, ownerMarks: true },
    )
    onOpen()
  }

  private isGenuine({ deviceId, pharmacyId, cloudTime, sig }: Welcome): boolean {
    const { options, challenge, nonce } = this
    const { kid, t } = cloudTime
    const timeKeys = options.timeKeys()
    const key = timeKeys.find(held => held.kid === kid)
    return (
      key !== undefined &&
      deviceId === options.deviceId &&
      pharmacyId === options.pharmacyId &&
      options.verifier.verify(key.publicKey, welcomeText({ kid, challenge, nonce, pharmacyId, deviceId, t }), sig) &&
      verifyCloudTime(cloudTime, timeKeys, options.verifier)
    )
  }

  private async handOver(frame: string): Promise<void> {
    this.waiting.push(frame)
    if (this.handling === CLIENT_PAUSE_AT_FRAMES) return
    this.handling++
    if (this.handling === CLIENT_PAUSE_AT_FRAMES) this.socket.pause()
    for (let next = this.waiting.shift(); next !== undefined; next = this.waiting.shift()) {
      // The node tries again by itself what it failed to do.
      await this.session?.receive(next).catch(() => {})
    }
    if (this.handling === CLIENT_PAUSE_AT_FRAMES) this.socket.resume()
    this.handling--
  }

  private hearTime(n: number, time: CloudTime): void {
    const sentAt = this.asked.get(n)
    if (sentAt === undefined) return
    this.asked.delete(n)
    this.options.onTime({ proof: encodeTimeProof(time), sentAt, receivedAt: this.options.rawNow() })
  }

  private send(message: MessageToCloud): void {
    if (this.ended) return
    for (const fragment of fragmentsOf(wireMessage(message))) this.socket.send(fragment)
  }

  private end(how: Ended): void {
    if (this.ended) return
    this.ended = how
    this.session?.closed()
    this.socket.end()
  }
}
