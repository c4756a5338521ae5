/*
 * Checks what `decodeMessage` makes of texts from a peer, and how two nodes settle on a version
 * and on the kinds of message they read. The fixtures are well-formed messages, and the cases
 * spread them and alter one member. A case expects the message unchanged, a trimmed form of it, or
 * null. The later tests cover texts that can't be built from such objects, then the negotiation.
 */
import { ANY_SIGNATURE } from '@corvessa/testing'
import { expect, test } from 'vitest'
import { capabilitiesOf, decodeMessage, EMPTY_ENTRIES_FRAME, negotiatedVersion } from './protocol.ts'

/**
 * Has no `protocols`, so it is also what is left when a range such as [11, 10] is dropped without
 * refusing the hello.
 */
const hello = { kind: 'hello', protocol: 10, pharmacyId: 'p', node: 'a', heads: [['a', 0]] }
const page = {
  business: 'b',
  epoch: 'e',
  since: 1,
  after: 0,
  items: [{ kind: 'x' }],
  t: 1,
  kid: 'k',
  sig: ANY_SIGNATURE,
}
const contributions = { kind: 'contributions', page }
/**
 * `epoch` and `since` must both be null or both be set, so a null `since` alone spoils it. `last`
 * may be null but not absent.
 */
const held = { kind: 'contributionsHeld', held: 1, epoch: 'e', since: 5, last: null }
/**
 * The sequence may be negative here, unlike in heads, and `entryId` may be null. A member set to
 * undefined vanishes in the JSON, and that is refused.
 */
const rejection = { entryId: null, deviceId: 'd', sequence: -1, reason: 'badId' }
/**
 * Fills lists to a limit or one past it. For reports the cut comes before the check: of 601 items
 * the first 500 stay, then the one with sequence 1.5 falls out, which leaves 499.
 */
const many = <T>(count: number, one: T): T[] => Array.from({ length: count }, () => one)

/** What is read of the message: all of it, nothing, or something else. */
test.each<[string, unknown, 'whole' | null | object]>([
  ['nothing', null, null],
  ['a list', [hello], null],
  ['no kind', { heads: [] }, null],
  ["a kind that is an object's own", { kind: 'toString' }, null],
  ['a hello', { ...hello, protocols: [10, 11], tops: [['a', '']], capabilities: ['somethingNew'] }, 'whole'],
  ['members besides', { ...hello, more: 1 }, hello],
  ['versions the wrong way round', { ...hello, protocols: [11, 10] }, hello],
  ['a capability twice', { ...hello, capabilities: ['a', 'b', 'a'] }, { ...hello, capabilities: ['a', 'b'] }],
  ['a capability with a capital', { ...hello, capabilities: ['Catalogue'] }, null],
  ['too many chains', { ...hello, heads: many(10_001, ['a', 1]) }, null],
  ['a chain of less than none', { kind: 'ack', heads: [['a', -1]] }, null],
  ['a head of three', { kind: 'ack', heads: [['a', 1, 2]] }, null],
  ['keys that are not true', { kind: 'heads', heads: [], keys: 1 }, { kind: 'heads', heads: [] }],
  ['a full frame of anything', { kind: 'entries', entries: many(200, null) }, 'whole'],
  ['a fuller one', { kind: 'entries', entries: many(201, null) }, null],
  [
    'reports that are none, and too many',
    { kind: 'reports', reports: [['a', 1.5, 0, ''], ...many(600, ['a', 1, -5, ''])] },
    { kind: 'reports', reports: many(499, ['a', 1, -5, '']) },
  ],
  ['a rejection', { kind: 'rejected', rejections: [rejection] }, 'whole'],
  ['a reason unheard of', { kind: 'rejected', rejections: [{ ...rejection, reason: 'gone' }] }, null],
  ['a rejection without its place', { kind: 'rejected', rejections: [{ ...rejection, sequence: undefined }] }, null],
  ['a time', { kind: 'time', n: 1, at: 5 }, 'whole'],
  ['no time', { kind: 'time', n: 1, at: 0 }, null],
  ['an empty proof', { kind: 'time', n: 1, at: 5, proof: '' }, null],
  ['the last part that may be', { kind: 'catalogueAsk', serial: 1, index: 1999 }, 'whole'],
  ['a part past it', { kind: 'catalogueAsk', serial: 1, index: 2000 }, null],
  ['contributions held', held, 'whole'],
  ['a numbering that never began', { ...held, since: null }, null],
  ['no word on the last', { ...held, last: undefined }, null],
  ['a page', contributions, 'whole'],
  ['a page with more', { ...contributions, page: { ...page, more: 1 } }, contributions],
  ['no marks', { kind: 'ownerMarks', marks: [] }, null],
])('a message from outside: %s', (_, message, read) => {
  // Going through JSON text gives the reader what a peer would send, without undefined members.
  expect(decodeMessage(JSON.stringify(message))).toEqual(read === 'whole' ? message : read)
})

test('a page with lists in lists without end is no message', () => {
  const text = JSON.stringify({ ...contributions, page: { ...page, items: [{ a: 'deep' }] } })
  // The brackets are put into the finished text, so that no such nested value has to be built or
  // serialized here. The answer must be null, not an exception.
  expect(decodeMessage(text.replace('"deep"', '['.repeat(100_000) + ']'.repeat(100_000)))).toBeNull()
})

test('a text that is no JSON is no message, and an empty frame is as long as reckoned', () => {
  expect(decodeMessage('{')).toBeNull()
  // The length of `{"kind":"entries","entries":[]}`, without any entry or comma.
  expect(EMPTY_ENTRIES_FRAME).toBe(31)
})

// The result is the lowest of the peer's newest, this node's newest and PROTOCOL_VERSION, if it
// reaches both the peer's oldest and PROTOCOL_BASE. So [10, 99] gives 11, while [5, 9] gives 9,
// which is below 10, hence null.
test.each<[number, [number, number] | undefined, number, number | null]>([
  [10, [10, 11], 11, 11],
  [10, [10, 11], 10, 10],
  [10, [10, 99], 11, 11],
  [10, undefined, 11, 10],
  [12, undefined, 11, null],
  [10, [12, 13], 11, null],
  [10, [5, 9], 11, null],
])('a peer of version %d, speaking %j, and a node of %d agree on %j', (protocol, protocols, newest, version) => {
  // Without a range the peer speaks its one version: 12 counts as [12, 12], and 11 doesn't reach
  // that.
  expect(negotiatedVersion({ protocol, ...(protocols && { protocols }) }, newest)).toBe(version)
})

test('a peer reads what it says, and an old one what its version does', () => {
  expect([...capabilitiesOf(11, ['catalogue', 'somethingNew'])]).toEqual(['catalogue'])
  // Below version 11 the names in the hello are ignored, so `catalogue` isn't among the kinds.
  expect([...capabilitiesOf(10, ['catalogue'])]).toEqual(['timeAsk', 'cloudHeld', 'ownerMarks'])
})
