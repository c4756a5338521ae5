/**
 * The time that the pharmacy's records carry. All its PCs agree on it: the hub, or a PC alone, takes it from the cloud, and the
 * others take it from the hub. It is the PC's own clock plus an offset.
 *
 * 1. The time never goes back with the PC's clock. What somebody sets the clock back by is added again (`absorbed`), until the
 *    clock comes forward or a new offset is taken.
 * 2. Once a hub or the cloud has told the time in this run, it doesn't go forward with the PC's clock either (`skipped`): when
 *    a wrong clock is put right, its offset would push the time into the future. Before that, a clock that is set past the time
 *    is believed.
 * 3. A PC that follows a hub keeps the cloud's last answer, for when it has to follow the cloud again. The answer is dropped
 *    when the PC's clock is set.
 * 4. When the time moves by more than 5 minutes, the PC whose clock was wrong reports it, once. A PC whose time moved because
 *    its hub's did says so in its report. Setting the clock forward where the time doesn't follow (2) isn't reported, nor is
 *    setting it back from there.
 */
import type { Core } from '@corvessa/domain-core'
import type { CloudTimeSample, SyncNodeOptions, TimeAnswer } from '@corvessa/sync'
import { FRESH_CLOCK, isInDates, type KeptClock } from './kept-clock.ts'

export type ClockChange = Parameters<Core['noteClockChange']>[0]

/** The role of this PC on the pharmacy's network. Until it is known, no new time is taken. */
export type LanRole = 'undecided' | 'alone' | 'hub' | 'follower'

export interface DeviceClockOptions {
  /** The PC's clock. */
  raw(): number
  /** Milliseconds that nobody can set. */
  steady(): number
  provenTime(proof: string): number | null
  kept: KeptClock | null
  keep(state: KeptClock): void
  changed(change: ClockChange): void
  role: LanRole
}

/** A smaller jump of the PC's clock is no sign that somebody has set it. */
const SET_BACK_MS = 2000
const MAX_ROUND_TRIP_MS = 10_000
const KEEP_EVERY_MS = 60_000
const CLOCK_TOLERANCE_MS = 300_000
/** A PC that is still in use is hardly ever off for longer. */
const LONGEST_OFF_MS = 14 * 24 * 3_600_000

export type DeviceClock = ReturnType<typeof openDeviceClock>

export const openDeviceClock = ({ raw, steady, provenTime, kept, keep, changed, ...start }: DeviceClockOptions) => {
  const clock: KeptClock = { ...(kept ?? FRESH_CLOCK) }
  let { role } = start
  /** The hub's time against the steady clock: it shows whether the hub's time moved, or this PC's. */
  let hubLine: number | null = null
  /** Whether the cloud's last answer came while this PC didn't follow it, and so was never compared with the time. */
  let isCloudUnseen = false
  /** Whether a hub or the cloud has told the time in this run: from then on the steady clock keeps it. */
  let isTold = false
  /** Whether the PC's clock went back while the PC was off, as with an empty battery. Only others know the time then. */
  let isBehind = false
  /** How far the PC's clock was set forward without the time following it. */
  let skipped = 0
  const read = () => ({ raw: raw(), steady: steady() })
  /** Both clocks when they were last read, or when a new offset was taken, which makes up for all that had happened before. */
  let mark = read()
  let keptAt = steady()

  const save = (): void => {
    keptAt = steady()
    // What is absorbed becomes part of the kept offset when others have told the time in this run, or when a clock that was
    // ahead is put right. The next run drops what is still absorbed, once the PC's clock has caught up.
    const settled = isTold ? clock.absorbed : Math.min(clock.absorbed, Math.max(0, -clock.offset))
    keep({ ...clock, offset: clock.offset + settled - skipped, absorbed: clock.absorbed - settled })
  }

  const report = (change: ClockChange): void => {
    if (Math.abs(change.by) > CLOCK_TOLERANCE_MS) changed(change)
  }

  const takesCloud = (): boolean => role === 'hub' || role === 'alone' || isBehind

  /** Drops the cloud's last answer: it was an offset to a clock that has been set since. */
  const forgetCloud = (): void => {
    clock.cloud = null
    isCloudUnseen = false
  }

  const correctedNow = (): number => {
    const now = read()
    const jump = Math.round(now.raw - mark.raw - (now.steady - mark.steady))
    mark = now
    if (Math.abs(jump) > SET_BACK_MS) forgetCloud()
    if (jump < -SET_BACK_MS) {
      const givenBack = Math.min(skipped, -jump)
      skipped -= givenBack
      clock.absorbed -= jump + givenBack
      save()
      report({ change: 'setBack', by: jump + givenBack, source: 'own' })
    } else if (jump > SET_BACK_MS) {
      const givenBack = Math.min(clock.absorbed, jump)
      clock.absorbed -= givenBack
      if (clock.absorbed === 0) isBehind = false
      const further = jump - givenBack
      const notFollowed = isTold ? further : Math.min(further, Math.max(0, clock.offset - skipped))
      skipped += notFollowed
      save()
      if (role === 'hub') report({ change: 'drift', by: further - notFollowed, source: 'own' })
    }
    const corrected = now.raw + clock.offset + clock.absorbed - skipped
    clock.issued = Math.max(clock.issued, corrected)
    if (now.steady - keptAt >= KEEP_EVERY_MS) save()
    return corrected
  }

  const take = (offset: number, source: 'cloud' | 'hub', proof: string | null): void => {
    Object.assign(clock, { offset, source, proof, absorbed: 0, issued: raw() + offset })
    mark = read()
    isBehind = false
    skipped = 0
    save()
  }

  const moveTo = (offset: number): number => offset - (clock.offset + clock.absorbed - skipped)

  /**
   * Answers whose clock was wrong when the hub's time differs from this PC's: "own", or "followed" if the hub's time has moved.
   * Null when there is nothing to report, or it was reported before.
   */
  const judge = (hub: string, offset: number, line: number, move: number): 'own' | 'followed' | null => {
    if (Math.abs(move) <= CLOCK_TOLERANCE_MS) return null
    if (clock.hub?.id !== hub) return 'own'
    if (hubLine !== null && Math.abs(move - (line - hubLine)) <= CLOCK_TOLERANCE_MS) return 'followed'
    // The same offset as before was reported when it was first taken. It comes again after a lost link, or a restart.
    return Math.abs(offset - clock.hub.offset) <= CLOCK_TOLERANCE_MS ? null : 'own'
  }

  const fromHub = ({ at, proof }: TimeAnswer, roundTrip: number, hub: string): void => {
    if (role !== 'follower' || !isQuick(roundTrip) || !isInDates(at)) return
    correctedNow() // drops the cloud's last answer if the PC's clock was set
    const now = raw()
    const steadyAt = steady()
    const offset = midpointOffset(at, now - roundTrip, now)
    const line = midpointOffset(at, steadyAt - roundTrip, steadyAt)
    const move = moveTo(offset)
    const judged = judge(hub, offset, line, move)
    clock.hub = { id: hub, offset }
    hubLine = line
    isTold = true
    take(offset, 'hub', proof !== null && provenTime(proof) !== null ? proof : null)
    if (judged) report({ change: 'drift', by: move, source: 'hub', ...(judged === 'followed' && { followed: true }) })
  }

  /** The time for another PC that asks. Null while this PC's own time is behind, since the other may know it better. */
  const answer = (): TimeAnswer | null => {
    const at = correctedNow()
    return isBehind ? null : { at, proof: clock.proof }
  }

  /** Works out what happened to the PC's clock while the program didn't run. */
  const resume = (): void => {
    const goesOn = (time: number) => time >= clock.issued - SET_BACK_MS && time <= clock.issued + LONGEST_OFF_MS
    // If the time goes on where it ended only without the offset, a wrong clock has been put right.
    if (!goesOn(raw() + clock.offset) && goesOn(raw())) {
      clock.offset = 0
      forgetCloud()
    }
    const behind = (absorbed: number) => clock.issued - (raw() + clock.offset + absorbed)
    if (behind(0) <= SET_BACK_MS) clock.absorbed = 0
    const setBack = behind(clock.absorbed)
    if (setBack <= SET_BACK_MS) return
    clock.absorbed += setBack
    isBehind = true
    forgetCloud()
    save()
    report({ change: 'setBack', by: -setBack, source: 'own' })
  }
  resume()

  return {
    rawNow: raw,
    correctedNow,
    /** The cloud's signed time that the offset comes from; null when there is none. */
    timeProof: (): string | null => clock.proof,

    setRole: (next: LanRole): void => {
      if (next === role) return
      correctedNow() // drops the cloud's last answer if the PC's clock was set
      role = next
      if (!takesCloud() || !clock.cloud) return
      const { offset, proof } = clock.cloud
      const move = moveTo(offset)
      const wasUnseen = isCloudUnseen
      isCloudUnseen = false
      isTold ||= wasUnseen // otherwise the answer is an earlier run's, and the PC's clock may have been set since
      if (clock.source !== 'cloud' || clock.offset !== offset || move !== 0) take(offset, 'cloud', proof)
      if (wasUnseen) report({ change: 'drift', by: move, source: 'cloud' })
    },

    fromCloud: ({ proof, sentAt, receivedAt }: CloudTimeSample): void => {
      const at = provenTime(proof)
      // If the PC's clock was set since the answer came, it says nothing of the clock as it is now.
      if (at === null || !isQuick(receivedAt - sentAt) || !isQuick(raw() - receivedAt) || !isInDates(at)) return
      const offset = midpointOffset(at, sentAt, receivedAt)
      if (!takesCloud()) {
        correctedNow() // takes in what happened to the PC's clock before, which the new offset doesn't cover
        clock.cloud = { offset, proof }
        isCloudUnseen = true
        save()
        return
      }
      const move = moveTo(offset)
      clock.cloud = { offset, proof }
      isTold = true
      take(offset, 'cloud', proof)
      report({ change: 'drift', by: move, source: 'cloud' })
    },

    /** Asking other PCs for the time, and telling it to them. */
    sessionTime: {
      answer,
      monotonic: steady,
      heard: (from, told, sentAt, receivedAt) => fromHub(told, receivedAt - sentAt, from),
    } satisfies NonNullable<SyncNodeOptions['time']>,

    flush: (): void => {
      correctedNow() // what happened to the PC's clock since it was last read would be lost with this run
      save()
    },
  }
}

const isQuick = (roundTrip: number): boolean => roundTrip >= 0 && roundTrip <= MAX_ROUND_TRIP_MS

/** The answer was true half way between the question and its coming. */
const midpointOffset = (answered: number, sentAt: number, receivedAt: number): number =>
  Math.round(answered - (sentAt + receivedAt) / 2)
