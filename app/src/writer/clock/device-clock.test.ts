import { ANY_SIGNATURE } from '@corvessa/testing'
import { expect, test } from 'vitest'
import { type ClockChange, type LanRole, openDeviceClock } from './device-clock.ts'
import { FRESH_CLOCK, type KeptClock, keptClockFrom } from './kept-clock.ts'

const MINUTE = 60_000
const YEARS = 7 * 365 * 24 * 60
const START = Date.UTC(2026, 8, 1, 8)
/** Too large for a date. */
const NEVER = 8_700_000_000_000_000

const proofOf = (time: number) => `cloud.${time}.${ANY_SIGNATURE}`

/** A PC whose clock somebody sets, and the true time. */
const openClockOf = (role: LanRole, kept: KeptClock | null = null) => {
  let passed = 0
  let wrong = 0
  let saved: KeptClock | null = kept
  const told: string[] = []
  const start = (as: LanRole) =>
    openDeviceClock({
      raw: () => START + passed + wrong,
      steady: () => passed,
      provenTime: proof => Number(proof.split('.')[1]) || null,
      kept: keptClockFrom(JSON.parse(JSON.stringify(saved))),
      keep: state => {
        saved = state
      },
      changed: ({ change, by, source, followed }: ClockChange) =>
        void told.push(`${change} ${Math.round(by / MINUTE)} ${source}${followed ? ' followed' : ''}`),
      role: as,
    })
  let clock = start(role)
  const cloudAnswer = (roundTrip: number) => {
    const now = START + passed + wrong
    return { proof: proofOf(START + passed - roundTrip / 2), sentAt: now - roundTrip, receivedAt: now }
  }
  return {
    told,
    pass: (minutes: number) => {
      passed += minutes * MINUTE
      clock.correctedNow()
    },
    /** Somebody sets the PC's clock. */
    set: (minutes: number) => {
      wrong += minutes * MINUTE
    },
    restart: (as: LanRole, whileOff: { passes?: number; set?: number } = {}) => {
      clock.flush()
      passed += (whileOff.passes ?? 0) * MINUTE
      wrong += (whileOff.set ?? 0) * MINUTE
      clock = start(as)
    },
    role: (next: LanRole) => clock.setRole(next),
    cloud: (roundTrip = 0) => clock.fromCloud(cloudAnswer(roundTrip)),
    /** An answer of the cloud that has come, and is taken in later. */
    answerOfCloud: () => {
      const answer = cloudAnswer(0)
      return () => clock.fromCloud(answer)
    },
    hub: (ahead = 0, hub = 'h', proof: string | null = null) =>
      clock.sessionTime.heard(hub, { at: START + passed + ahead * MINUTE, proof }, passed, passed),
    /** How far the time is off the true one, in minutes. */
    off: () => (clock.correctedNow() - START - passed) / MINUTE,
    proof: () => clock.timeProof(),
    answer: () => clock.sessionTime.answer(),
  }
}

type Pc = ReturnType<typeof openClockOf>

test.each<[string, LanRole, (pc: Pc) => void, number, string[]]>([
  ['set back while it runs', 'alone', pc => pc.set(-60), 0, ['setBack -60 own']],
  [
    'set back, and forward again',
    'hub',
    pc => {
      pc.set(-60)
      pc.pass(1)
      pc.set(60)
    },
    0,
    ['setBack -60 own'],
  ],
  [
    'set back before another PC comes',
    'alone',
    pc => {
      pc.cloud()
      pc.set(-60)
      pc.role('hub')
    },
    0,
    ['setBack -60 own'],
  ],
  ['set back a little', 'alone', pc => pc.set(-1.5), 0, []],
  ['set back while it was off', 'alone', pc => pc.restart('alone', { set: -60 }), 0, ['setBack -60 own']],
  [
    'the PC was off for a night',
    'hub',
    pc => {
      pc.pass(600)
      pc.restart('hub')
    },
    0,
    [],
  ],
  ["the hub's jumps forward", 'hub', pc => pc.set(10), 10, ['drift 10 own']],
  [
    'the cloud puts it right',
    'alone',
    pc => {
      pc.set(10)
      pc.cloud()
      pc.pass(1)
    },
    0,
    ['drift -10 cloud'],
  ],
  [
    'the cloud was too slow',
    'alone',
    pc => {
      pc.set(10)
      pc.cloud(12_000)
    },
    10,
    [],
  ],
  [
    "the cloud's word came before the role was known",
    'undecided',
    pc => {
      pc.set(8)
      pc.cloud()
      expect(pc.off()).toBe(8)
      pc.role('alone')
      pc.role('hub')
    },
    0,
    ['drift -8 cloud'],
  ],
  [
    'a follower joins, loses its hub, and meets it again',
    'follower',
    pc => {
      pc.hub(8)
      pc.hub(8)
      pc.restart('follower')
      pc.hub(8)
    },
    8,
    ['drift 8 hub'],
  ],
  [
    "a follower's hub moves its time",
    'follower',
    pc => {
      pc.hub()
      pc.pass(1)
      pc.hub(10)
    },
    10,
    ['drift 10 hub followed'],
  ],
  [
    "a follower's own clock is set forward",
    'follower',
    pc => {
      pc.hub()
      pc.pass(1)
      pc.set(10)
      pc.pass(1)
      pc.hub()
    },
    0,
    [],
  ],
  [
    "a follower's own clock is set back as soon as the hub has told the time",
    'follower',
    pc => {
      pc.hub()
      pc.set(-60)
    },
    0,
    ['setBack -60 own'],
  ],
  [
    'a follower whose own clock was set forward loses its hub',
    'follower',
    pc => {
      pc.cloud()
      pc.hub()
      pc.set(10)
      pc.hub()
      pc.role('alone')
    },
    0,
    [],
  ],
  [
    'a follower that began with a wrong clock loses its hub',
    'alone',
    pc => {
      pc.cloud()
      pc.restart('follower', { set: -60 })
      pc.hub()
      pc.role('alone')
    },
    0,
    ['setBack -60 own'],
  ],
  [
    'a wrong clock is put right after the hub has told the time',
    'follower',
    pc => {
      pc.set(-YEARS)
      pc.hub()
      pc.set(YEARS)
      pc.pass(1)
      expect(pc.off()).toBe(0)
      pc.restart('follower')
    },
    0,
    [`setBack -${YEARS} own`],
  ],
  [
    "the hub's jumps forward after the cloud has told the time, and back",
    'hub',
    pc => {
      pc.cloud()
      pc.set(10)
      expect(pc.off()).toBe(0)
      pc.set(-10)
    },
    0,
    [],
  ],
  [
    "the hub's wrong clock is put right after the cloud has told the time, and the cloud tells it again",
    'hub',
    pc => {
      pc.set(-YEARS)
      pc.cloud()
      pc.set(YEARS)
      pc.pass(1)
      pc.cloud()
    },
    0,
    [`drift ${YEARS} cloud`],
  ],
  [
    'a wrong clock is put right while the PC is off',
    'alone',
    pc => {
      pc.set(-YEARS)
      pc.cloud()
      pc.restart('undecided', { passes: 600, set: YEARS })
    },
    0,
    [`drift ${YEARS} cloud`],
  ],
  [
    'an empty battery sets the clock back each night, and somebody puts it right',
    'alone',
    pc => {
      pc.set(-YEARS)
      pc.cloud()
      pc.restart('undecided', { passes: 600, set: -700 })
      expect(pc.off()).toBe(-600)
      pc.set(YEARS + 700)
    },
    0,
    [`drift ${YEARS} cloud`, 'setBack -100 own'],
  ],
  [
    'a clock that is ahead is put right while the PC runs, and it is off for the night',
    'follower',
    pc => {
      pc.set(300)
      pc.hub()
      pc.set(-300)
      pc.pass(1)
      pc.restart('undecided', { passes: 600 })
    },
    0,
    ['drift -300 hub', 'setBack -300 own'],
  ],
  [
    'a clock that is ahead is put right while the program starts anew',
    'follower',
    pc => {
      pc.set(300)
      pc.hub()
      pc.restart('undecided', { set: -300 })
    },
    0,
    ['drift -300 hub'],
  ],
  [
    'a clock that somebody set back over a long weekend is put right, and only an earlier run was told the time',
    'follower',
    pc => {
      pc.cloud()
      pc.hub()
      pc.restart('undecided', { passes: 4320, set: -1440 })
      pc.role('alone')
      pc.set(1440)
    },
    0,
    [],
  ],
  [
    "the PC's clock is put right just before the writer hears the cloud's answer",
    'alone',
    pc => {
      pc.set(-YEARS)
      pc.cloud()
      const heard = pc.answerOfCloud()
      pc.set(YEARS)
      heard()
    },
    0,
    [`drift ${YEARS} cloud`],
  ],
  ['the hub tells what no date can hold', 'follower', pc => pc.hub(NEVER / MINUTE), 0, []],
])("the pharmacy's time when %s", (_, role, happens, off, told) => {
  const pc = openClockOf(role)
  pc.pass(1)
  happens(pc)
  expect(pc.off()).toBe(off)
  expect(pc.told).toEqual(told)
})

test("a hub's proof is passed on only when a key of the cloud signed it", () => {
  const pc = openClockOf('follower')
  pc.hub(0, 'h', 'forged')
  expect(pc.proof()).toBeNull()
  pc.hub(0, 'h', proofOf(START))
  expect(pc.proof()).toBe(proofOf(START))
})

test('a PC that an empty battery has set back takes the first word of the cloud, and tells no time before', () => {
  const pc = openClockOf('hub')
  pc.pass(1)
  pc.restart('undecided', { passes: 600, set: -YEARS })
  expect([pc.off(), pc.answer()]).toEqual([-600, null])
  pc.cloud()
  expect([pc.off(), pc.answer()]).toEqual([0, { at: expect.any(Number), proof: expect.any(String) }])
})

test('a kept time that no date can hold is none', () => {
  const pc = openClockOf('alone', { ...FRESH_CLOCK, offset: NEVER - START, issued: NEVER })
  expect(pc.off()).toBe(0)
})
