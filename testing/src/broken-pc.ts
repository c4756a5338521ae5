import type { Entry } from '@corvessa/domain-core'
import { projectionRules } from '@corvessa/domain-core/testing'
import { type Chance, chanceOf } from './chance.ts'
import { makePcKey, PHARMACY, type PharmacyPc } from './pharmacy-pc.ts'
import { sealEntry } from './signed-chain.ts'

/**
 * A PC of the pharmacy that is broken, or in a stranger's hands. Its entries are chained and signed as they should be, and may
 * say anything: each is like one that was truly recorded, with odd values here and there, or values of other entries.
 */
export const openBrokenPc = (chance: Chance) => {
  const deviceId = chance.id()
  const key = makePcKey()
  const chain: Entry[] = []

  const record = (like: Entry, others: readonly unknown[], now: number): void => {
    let payload = like.payload
    for (let changes = chance.below(4); changes > 0; changes--) {
      const odd = changed(payload, chance, others)
      // Every PC refuses an entry whose payload is anything else.
      if (isObject(odd) && !Array.isArray(odd)) payload = odd
    }
    const type = chance.below(15) === 0 ? chance.pick(ODD_TYPES) : like.type
    const version = chance.below(12) === 0 ? chance.pick([0, 99, Number.MAX_SAFE_INTEGER]) : like.version
    copy({ type, version, payload }, now)
  }

  /** Records the same under this PC's name. */
  const copy = ({ type, version, payload }: Pick<Entry, 'type' | 'version' | 'payload'>, now: number): void => {
    const last = chain.at(-1)
    const sequence = chain.length + 1
    const time = chance.below(6) > 0 ? now + chance.below(1_000_000) - 500_000 : chance.pick(ODD_TIMES)
    const entry = {
      id: `${deviceId}-${sequence}`,
      pharmacyId: PHARMACY.pharmacyId,
      deviceId,
      sequence,
      rawTime: time,
      correctedTime: time,
      // Every PC refuses an order that goes back, so one at the end of all time would be the last.
      order: Math.max(last?.order ?? chance.pick([0, now]), Math.min(time, now + 1_000_000)),
      timeProof: 'none',
      type,
      version,
      payload,
      previousHash: last?.hash ?? null,
    }
    chain.push(sealEntry(entry, key))
  }

  /** Sends a PC the entries after the first `before`, or all. */
  const tell = (pc: PharmacyPc, before: number): Promise<void> =>
    chance.below(3) > 0 ? tellAll(pc) : pc.core.log.receive(chain.slice(before))

  const tellAll = ({ core }: PharmacyPc): Promise<void> => core.log.receive(chain)

  return {
    deviceId,
    key,
    tellAll,
    /** Records a few entries, and sends a PC these or all. */
    meet: async (pc: PharmacyPc): Promise<void> => {
      const held = await pc.core.query({ type: 'entries' })
      if (held.length === 0) return
      const before = chain.length
      for (let entries = 1 + chance.below(5); entries > 0; entries--) {
        record(chance.pick(held), valuesIn(chance.pick(held).payload), pc.clock.now)
      }
      await tell(pc, before)
    },
    /** Records a few of one PC's entries once more, word for word, and sends another PC these or all. */
    copySome: async (from: PharmacyPc, to: PharmacyPc): Promise<void> => {
      const held = (await from.core.query({ type: 'entries' })).filter(
        ({ type }) => projectionRules.types.get(type)?.copies?.takeBack,
      )
      if (held.length === 0) return
      const before = chain.length
      for (let entries = 1 + chance.below(5); entries > 0; entries--) copy(chance.pick(held), from.clock.now)
      await tell(to, before)
    },
  }
}

const ODD_TIMES = [0, -5, Number.MAX_SAFE_INTEGER, Number.MIN_SAFE_INTEGER]

const ODD_TYPES = [
  ...['__proto__', 'toString', 'somethingNew'],
  ...['deviceRetired', 'chainSplit', 'pcNamed', 'exceptionSeen', 'clockChanged', 'entriesRecovered', 'cashPayout'],
]

const ODD_VALUES: readonly unknown[] = [
  ...[null, true, false, -1, 0, 1.5, 1e300, Number.MAX_SAFE_INTEGER, '', 'null', '%_:"\'\\', '__proto__', '\ud800'],
  ...['x'.repeat(5000), {}, [], [[]], [null], [1], JSON.parse('{"__proto__": {"a": 1}}')],
  // In the form of what the maker of a change had seen.
  ...[[[chanceOf(1).id(), Number.MAX_SAFE_INTEGER]], [['a']]],
]

const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null

/** The value with one odd thing somewhere in it, or without one of its fields. */
export const changed = (value: unknown, chance: Chance, others: readonly unknown[] = []): unknown => {
  const names = isObject(value) ? Object.keys(value) : []
  if (!isObject(value) || names.length === 0 || chance.below(30) === 0) {
    return chance.pick(chance.below(3) === 0 && others.length > 0 ? others : ODD_VALUES)
  }
  const name = chance.pick(names)
  const fields = Object.entries(value).flatMap(([field, held]): [string, unknown][] => {
    if (field !== name) return [[field, held]]
    return chance.below(8) === 0 ? [] : [[field, changed(held, chance, others)]]
  })
  return Array.isArray(value) ? fields.map(([, held]) => held) : Object.fromEntries(fields)
}

const valuesIn = (value: unknown): unknown[] => (isObject(value) ? Object.values(value).flatMap(valuesIn) : [value])
