import { ANY_SIGNATURE } from '@corvessa/testing'
import { expect, test } from 'vitest'
import { isEnvelope } from './envelope.ts'

const entry = {
  id: 'a-1',
  pharmacyId: 'p',
  deviceId: 'a',
  sequence: 1,
  rawTime: -5,
  correctedTime: 0,
  order: 0,
  timeProof: 'none',
  type: 'sale',
  version: 6,
  payload: { note: 'two\nlines', lines: [{ price: 1.5 }, null] },
  previousHash: null,
  hash: 'h',
  signature: ANY_SIGNATURE,
}

const nested = (depth: number) => JSON.parse(`{"a":${'['.repeat(depth)}${']'.repeat(depth)}}`)

test.each<[string, unknown, boolean]>([
  ['a whole entry', entry, true],
  ['members besides', { ...entry, more: '\0' }, true],
  ['a proven time', { ...entry, timeProof: `cloud-1.1700000000000.${ANY_SIGNATURE}` }, true],
  ['a time with half a character', { ...entry, timeProof: `\ud800.1700000000000.${ANY_SIGNATURE}` }, false],
  ['a time past all numbers', { ...entry, timeProof: `cloud-1.9999999999999999.${ANY_SIGNATURE}` }, false],
  ['an id as long as may be', { ...entry, deviceId: 'a'.repeat(200) }, true],
  ['a longer one', { ...entry, deviceId: 'a'.repeat(201) }, false],
  ['a longer type', { ...entry, type: 'a'.repeat(201) }, false],
  ['a version below none', { ...entry, version: -1 }, false],
  ['a signature of another length', { ...entry, signature: ANY_SIGNATURE.slice(4) }, false],
  ['a previous hash left out', { ...entry, previousHash: undefined }, false],
  ['no payload', { ...entry, payload: null }, false],
  ['a list for a payload', { ...entry, payload: [] }, false],
  ['a number that is not finite', { ...entry, payload: JSON.parse('{"roles":[1e999]}') }, false],
  ['a control character', { ...entry, payload: { 'a\x01': 1 } }, false],
  ['as deep as may be', { ...entry, payload: nested(99) }, true],
  ['deeper', { ...entry, payload: nested(100) }, false],
  ['lists in lists without end', { ...entry, payload: nested(100_000) }, false],
  ['nothing', null, false],
])('an entry from outside: %s', (_what, value, expected) => {
  expect(isEnvelope(value)).toBe(expected)
})
