/**
 * How two nodes of a pharmacy, PCs or the cloud, come to hold the same entries, over anything that carries whole texts in
 * their order. Each message is one JSON object.
 *
 * | message             | carries                                                  | is sent                                  |
 * | ------------------- | -------------------------------------------------------- | ---------------------------------------- |
 * | `hello`             | versions and kinds of message it reads, pharmacy, node,  | by both at once, before anything else    |
 * |                     | how many entries of each PC it has (`heads`), and the    |                                          |
 * |                     | hash of each PC's newest one (`tops`)                    |                                          |
 * | `heads`             | the same as it is now; `keys` when it knows new PCs      | when any are missing or weren't stored   |
 * | `entries`           | up to 200 entries, each PC's in their order; up to 8     | when the other lacks them                |
 * |                     | such messages may wait for an answer                     |                                          |
 * | `ack`               | how many entries it now has of the PCs that made them    | when entries were taken, or known before |
 * | `rejected`          | which entries were refused, and why                      | when any were; that chain then waits     |
 * | `reports`           | signed reports of how many entries each PC has recorded  | after the hellos, and when one is newer  |
 * | `timeAsk`, `time`   | a numbered question for the time, and its answer         | whenever it is asked                     |
 * | `cloudHeld`         | the cloud's signed word of which entries it has          | after the hellos, and when it is newer   |
 * | `ownerMarks`        | the exceptions that owners have marked as seen           | by the cloud alone                       |
 * | `catalogue`         | the manifest of the Master Catalogue copy that it has    | after the hellos, and when it is newer   |
 * | `catalogueAsk`,     | a question for one part of a copy, and the part, or none | one at a time                            |
 * | `cataloguePart`     |                                                          |                                          |
 * | `contributionsHeld` | how many of the business's contributions it has          | after the hellos; if a page didn't fit   |
 * | `contributions`     | one signed page of them                                  | when the other lacks it                  |
 *
 * A session ends when either side closes it, and for the reasons in `CloseReason`. A new one begins with new hellos. What was
 * on its way is sent again, going by how much the other says it has.
 *
 * A node never believes:
 *
 * - who the other says it is: the transport has proved that,
 * - an entry or a report that its own PC's key didn't sign,
 * - a statement that no key of the cloud signed,
 * - that the other has, or refused, what it was never sent,
 * - owner marks from anyone but the cloud.
 */
import {
  type Entry,
  type Fields,
  fields,
  type Is,
  isOne,
  isRecord,
  isText,
  isWhole,
  listOf,
  maybe,
  orNone,
  type Report,
} from '@corvessa/domain-core/signed'
import {
  type CatalogueManifest,
  type CloudHeld,
  type ContributionPage,
  isCatalogueManifest,
  isCloudHeld,
  isContributionPage,
  isEpoch,
  isId,
  isOwnerMark,
  isTextOf,
  isTime,
  MAX_CATALOGUE_PARTS,
  type OwnerMark,
  wholeFrom,
} from './statements.ts'
import { REJECTION_REASONS, type Rejection } from './verify-entries.ts'

export type CloseReason = 'flood' | 'malformed' | 'protocol' | 'wrongPharmacy' | 'notThePeer'

export const PROTOCOL_BASE = 10
export const PROTOCOL_VERSION = 11
/** From this version on, a hello names the kinds of message that its sender can read. */
export const CAPABILITIES_FROM = 11
export const CAPABILITIES = ['timeAsk', 'cloudHeld', 'ownerMarks', 'catalogue', 'contributions'] as const
export type Capability = (typeof CAPABILITIES)[number]
const IMPLIED_CAPABILITIES: readonly Capability[] = ['timeAsk', 'cloudHeld', 'ownerMarks']

export const MAX_DEVICES = 10_000
export const MAX_BATCH = 200
export const MAX_REPORTS = 500
export const MAX_OWNER_MARKS = 200
const MAX_CAPABILITIES = 64
const MAX_CATALOGUE_PART_CHARS = 400_000
const MAX_POSITION = 300
const MAX_TIME_PROOF = 300

export type HeadPair = [deviceId: string, sequence: number]
export type TopPair = [deviceId: string, hash: string]

export interface HeldContributions {
  held: number
  /** Names the numbering of the contributions and says when it began; null while there are none. */
  epoch: string | null
  since: number | null
  last: string | null
}

interface Messages {
  hello: {
    protocol: number
    protocols?: [oldest: number, newest: number]
    pharmacyId: string
    node: string
    heads: HeadPair[]
    tops?: TopPair[]
    capabilities?: string[]
  }
  heads: { heads: HeadPair[]; tops?: TopPair[]; keys?: true }
  ack: { heads: HeadPair[] }
  /** Not checked yet: `verify-entries.ts` looks at each by itself. */
  entries: { entries: unknown[] }
  reports: { reports: [deviceId: string, sequence: number, at: number, signature: string][] }
  rejected: { rejections: Rejection[] }
  timeAsk: { n: number }
  time: { n: number; at: number; proof?: string }
  cloudHeld: { held: CloudHeld }
  ownerMarks: { marks: OwnerMark[] }
  catalogue: { manifest: CatalogueManifest }
  catalogueAsk: { serial: number; index: number }
  cataloguePart: { serial: number; index: number; text?: string }
  contributionsHeld: HeldContributions
  contributions: { page: ContributionPage }
}

export type MessageKind = keyof Messages
export type MessageOf<Kind extends MessageKind> = { kind: Kind } & Messages[Kind]
export type SyncMessage = { [Kind in MessageKind]: MessageOf<Kind> }[MessageKind]

export const encodeMessage = (message: SyncMessage): string => JSON.stringify(message)

/** An `entries` message, made of entries that are JSON already. */
export const entriesFrame = (texts: readonly string[]): string => `{"kind":"entries","entries":[${texts.join()}]}`
export const EMPTY_ENTRIES_FRAME = entriesFrame([]).length

/** Reads a message. Members that its kind doesn't have are left out. Null when any other has the wrong form. */
export const decodeMessage = (text: string): SyncMessage | null => {
  const message = parsed(text)
  if (!isRecord(message) || !isText(message.kind) || !Object.hasOwn(readers, message.kind)) return null
  const kind = message.kind as MessageKind
  const members = readers[kind](message)
  return members && ({ kind, ...members } as SyncMessage)
}

const parsed = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

type Received = Readonly<Record<string, unknown>>

/** Checks the named members of a message, and leaves out all others. */
const members = <P extends object>(named: Fields<P>) => {
  const fit = fields(named)
  const names = Object.keys(named)
  return (message: Received): P | null => {
    if (!fit(message)) return null
    const present = Object.entries(message).filter(([name, value]) => names.includes(name) && value !== undefined)
    return Object.fromEntries(present) as P
  }
}

const upTo =
  <T>(most: number, is: Is<T>): Is<T[]> =>
  (value): value is T[] =>
    Array.isArray(value) && value.length <= most && listOf(is)(value)

const pairOf =
  <A, B>(isFirst: Is<A>, isSecond: Is<B>): Is<[A, B]> =>
  (value): value is [A, B] =>
    Array.isArray(value) && value.length === 2 && isFirst(value[0]) && isSecond(value[1])

const isAnything: Is<unknown> = (value): value is unknown => value !== undefined
const isTrue = (value: unknown): value is true => value === true
const isCount = wholeFrom(0)
const isHeads = upTo(MAX_DEVICES, pairOf(isId, isCount))
const isTops = upTo(MAX_DEVICES, pairOf(isId, isTextOf(0, 1000)))
const isCapability = (value: unknown): value is string => isText(value) && /^[a-z][A-Za-z0-9]{0,47}$/.test(value)

const isRange = (value: unknown): value is [number, number] => pairOf(isTime, isTime)(value) && value[0] <= value[1]

const isReport = (value: unknown): value is Messages['reports']['reports'][number] =>
  Array.isArray(value) &&
  value.length === 4 &&
  isId(value[0]) &&
  isCount(value[1]) &&
  isWhole(value[2]) &&
  isText(value[3])

const isRejection = fields<Rejection>({
  entryId: orNone(isId),
  deviceId: orNone(isId),
  sequence: orNone(isWhole),
  reason: isOne(...REJECTION_REASONS),
})

const isPartIndex = (value: unknown): value is number => isCount(value) && value < MAX_CATALOGUE_PARTS

const readHello = members<Messages['hello']>({
  protocol: isWhole,
  protocols: maybe(isRange),
  pharmacyId: isId,
  node: isId,
  heads: isHeads,
  tops: maybe(isTops),
  capabilities: maybe(upTo(MAX_CAPABILITIES, isCapability)),
})

const readHeads = members<Messages['heads']>({ heads: isHeads, tops: maybe(isTops), keys: maybe(isTrue) })

const readContributionsHeld = members<Messages['contributionsHeld']>({
  held: isCount,
  epoch: orNone(isEpoch),
  since: orNone(isTime),
  last: orNone(isTextOf(1, MAX_POSITION)),
})

const readers: { readonly [Kind in MessageKind]: (message: Received) => Messages[Kind] | null } = {
  hello: message => {
    const { protocols, capabilities } = message
    const hello = readHello({ ...message, protocols: isRange(protocols) ? protocols : undefined })
    return hello && capabilities !== undefined ? { ...hello, capabilities: [...new Set(hello.capabilities)] } : hello
  },
  heads: message => readHeads({ ...message, keys: isTrue(message.keys) ? true : undefined }),
  ack: members<Messages['ack']>({ heads: isHeads }),
  entries: members<Messages['entries']>({ entries: upTo(MAX_BATCH, isAnything) }),
  reports: ({ reports }) =>
    Array.isArray(reports) ? { reports: reports.slice(0, MAX_REPORTS).filter(isReport) } : null,
  rejected: message => {
    const rejected = members<Messages['rejected']>({ rejections: upTo(MAX_BATCH, isRejection) })(message)
    return rejected && { rejections: rejected.rejections.map(onlyRejection) }
  },
  timeAsk: members<Messages['timeAsk']>({ n: isCount }),
  time: members<Messages['time']>({ n: isCount, at: isTime, proof: maybe(isTextOf(1, MAX_TIME_PROOF)) }),
  cloudHeld: members<Messages['cloudHeld']>({ held: isCloudHeld }),
  ownerMarks: message =>
    Array.isArray(message.marks) && message.marks.length > 0
      ? members<Messages['ownerMarks']>({ marks: upTo(MAX_OWNER_MARKS, isOwnerMark) })(message)
      : null,
  catalogue: members<Messages['catalogue']>({ manifest: isCatalogueManifest }),
  catalogueAsk: members<Messages['catalogueAsk']>({ serial: wholeFrom(1), index: isPartIndex }),
  cataloguePart: members<Messages['cataloguePart']>({
    serial: wholeFrom(1),
    index: isPartIndex,
    text: maybe(isTextOf(1, MAX_CATALOGUE_PART_CHARS)),
  }),
  contributionsHeld: message => {
    const held = readContributionsHeld(message)
    return held && (held.epoch === null) === (held.since === null) ? held : null
  },
  contributions: ({ page }) => (isContributionPage(page) ? { page: onlyPage(page) } : null),
}

const onlyPage = ({ business, epoch, since, after, items, t, kid, sig }: ContributionPage): ContributionPage => ({
  business,
  epoch,
  since,
  after,
  items,
  t,
  kid,
  sig,
})

const onlyRejection = ({ entryId, deviceId, sequence, reason }: Rejection): Rejection => ({
  entryId,
  deviceId,
  sequence,
  reason,
})

/** The newest version that both sides know, or null. */
export const negotiatedVersion = (
  { protocol, protocols = [protocol, protocol] }: Pick<MessageOf<'hello'>, 'protocol' | 'protocols'>,
  newest: number,
): number | null => {
  const [oldest, theirs] = protocols
  const top = Math.min(theirs, newest, PROTOCOL_VERSION)
  return top >= Math.max(oldest, PROTOCOL_BASE) ? top : null
}

/** The kinds of message that a peer can read besides the basic ones. */
export const capabilitiesOf = (version: number, named: readonly string[] = []): ReadonlySet<Capability> =>
  new Set(version < CAPABILITIES_FROM ? IMPLIED_CAPABILITIES : CAPABILITIES.filter(one => named.includes(one)))

export const headPair = ({ deviceId, sequence }: Pick<Entry, 'deviceId' | 'sequence'>): HeadPair => [deviceId, sequence]

export const topPair = ({ deviceId, hash }: Pick<Entry, 'deviceId' | 'hash'>): TopPair => [deviceId, hash]

export const reportItem = ({ deviceId, sequence, at, signature }: Report): MessageOf<'reports'>['reports'][number] => [
  deviceId,
  sequence,
  at,
  signature,
]
