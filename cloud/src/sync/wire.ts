/**
 * How a PC and the cloud speak over the WebSocket at `SYNC_PATH`.
 *
 * | message     | from  | carries                                                                             |
 * | ----------- | ----- | ----------------------------------------------------------------------------------- |
 * | `challenge` | cloud | a fresh text; the cloud speaks first                                                |
 * | `proof`     | PC    | that this is the PC it says, bound to the challenge; and a fresh text, the `nonce`  |
 * | `welcome`   | cloud | whom it takes the PC for, the time, and a signature over these and both fresh texts |
 * | `sync`      | both  | a frame of the sync protocol                                                        |
 * | `timeAsk`   | PC    | a numbered question for the time                                                    |
 * | `time`      | cloud | its answer                                                                          |
 * | `refused`   | cloud | why it ends the connection, at any time                                             |
 *
 * The first three come once each, in this order; before the welcome is proven there are no others, and nothing that the
 * other side says is believed. Whatever breaks these rules ends the connection.
 *
 * A message is a text: its members as JSON, a line feed, and for `sync` the frame. It travels in fragments, one text frame
 * each, that nothing else comes between: "+" and a piece of the text when more follows, "." and a piece when it is the last.
 */
import { canonicalJson, isRecord, isSignature, isText, isWholeNumber } from '@corvessa/domain-core/signed'
import { type CloudTime, type DeviceProof, isChallenge, isCloudTime } from '@corvessa/sync'

export const SYNC_PATH = '/api/sync'
/** The largest frame: a full fragment is smaller, whatever its characters. */
export const MAX_WIRE_FRAME_BYTES = 64 * 1024
const FRAGMENT_CHARS = 16_000
export const MAX_HANDSHAKE_CHARS = 4096
export const MAX_MESSAGE_CHARS = 4_200_000
/** It leaves room for the message around it. */
export const MAX_SYNC_FRAME_CHARS = MAX_MESSAGE_CHARS - 4096

export type MessageFromCloud =
  | { k: 'challenge'; challenge: string }
  | { k: 'welcome'; deviceId: string; pharmacyId: string; cloudTime: CloudTime; sig: string }
  | { k: 'sync'; cloudTime: CloudTime; frame: string }
  | { k: 'time'; n: number; cloudTime: CloudTime }
  | { k: 'refused'; reason: string }

export type MessageToCloud =
  { k: 'proof'; proof: DeviceProof; nonce: string } | { k: 'sync'; frame: string } | { k: 'timeAsk'; n: number }

export type CloudSyncMessage = MessageFromCloud | MessageToCloud

export const wireMessage = (message: CloudSyncMessage): string => {
  if (message.k !== 'sync') return `${JSON.stringify(message)}\n`
  const { frame, ...rest } = message
  return `${JSON.stringify(rest)}\n${frame}`
}

/** Reads a message of the cloud, with its known members only; null when anything in it is not as it must be. */
export const readFromCloud = (text: string): MessageFromCloud | null => {
  const end = text.indexOf('\n')
  const head = end === -1 ? null : parsed(text.slice(0, end))
  if (!isRecord(head)) return null
  const { k, challenge, deviceId, pharmacyId, cloudTime, sig, n, reason } = head
  switch (k) {
    case 'challenge':
      return isChallenge(challenge) ? { k, challenge } : null
    case 'welcome':
      return isText(deviceId) && isText(pharmacyId) && isCloudTime(cloudTime) && isSignature(sig)
        ? { k, deviceId, pharmacyId, cloudTime, sig }
        : null
    case 'sync':
      return isCloudTime(cloudTime) ? { k, cloudTime, frame: text.slice(end + 1) } : null
    case 'time':
      return isWholeNumber(n, 0) && isCloudTime(cloudTime) ? { k, n, cloudTime } : null
    case 'refused':
      return isText(reason) ? { k, reason } : null
    default:
      return null
  }
}

const parsed = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

export interface Welcomed {
  kid: string
  challenge: string
  nonce: string
  pharmacyId: string
  deviceId: string
  t: number
}

/** What the welcome's signature covers. */
export const welcomeText = ({ kid, challenge, nonce, pharmacyId, deviceId, t }: Welcomed): string =>
  `corvessa-cloud-welcome/1\n${canonicalJson({ kid, challenge, nonce, pharmacyId, deviceId, t })}`

export const fragmentsOf = (text: string): string[] => {
  const fragments: string[] = []
  let from = 0
  do {
    let to = from + FRAGMENT_CHARS
    // A frame is UTF-8, in which half a character has no form.
    if (to < text.length && isHighSurrogate(text.charCodeAt(to - 1))) to--
    fragments.push(`${to < text.length ? '+' : '.'}${text.slice(from, to)}`)
    from = to
  } while (from < text.length)
  return fragments
}

const isHighSurrogate = (code: number): boolean => code >= 0xd800 && code <= 0xdbff

/** Puts fragments together again, up to messages of `max` characters. */
export class Reassembly {
  /** How the sender broke the rules. Nothing more is taken then. */
  broken: 'malformed' | 'tooLong' | null = null
  private readonly max: number
  private pieces: string[] = []
  private length = 0

  constructor(max: number) {
    this.max = max
  }

  /** A whole message, or null for one that isn't at its end yet. */
  add(frame: string): string | null {
    if (this.broken) return null
    const mark = frame.charAt(0)
    this.length += frame.length - 1
    if (mark !== '+' && mark !== '.') this.broken = 'malformed'
    else if (this.length > this.max) this.broken = 'tooLong'
    if (this.broken) return null
    // Empty fragments are not kept: they would pile up without ever counting as too long.
    if (frame.length > 1) this.pieces.push(frame.slice(1))
    if (mark === '+') return null
    const text = this.pieces.join('')
    this.pieces = []
    this.length = 0
    return text
  }
}
