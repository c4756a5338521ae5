/** The file in which the clock's state is kept from one run to the next. */
import { readFileSync } from 'node:fs'
import { fields, type Is, isOne, isText, isTimeProof, isWhole, orNone } from '@corvessa/domain-core/signed'

export interface KeptClock {
  /** How much is added to the PC's clock, who told that, and the cloud's time proof for it. */
  offset: number
  source: 'own' | 'cloud' | 'hub'
  proof: string | null
  /** The cloud's last word on the time, kept even while its time isn't followed. */
  cloud: { offset: number; proof: string } | null
  /** The latest time ever given out. */
  issued: number
  /** How far the PC's clock was set back without the time following it. */
  absorbed: number
  /** The time last taken from a hub. */
  hub: { id: string; offset: number } | null
}

export const FRESH_CLOCK: KeptClock = {
  offset: 0,
  source: 'own',
  proof: null,
  cloud: null,
  issued: 0,
  absorbed: 0,
  hub: null,
}

const LAST_TIME = Date.UTC(9999, 11, 30)

/** A time that no calendar has counts as none. */
export const isInDates = (time: number): boolean => Math.abs(time) <= LAST_TIME

const isMs: Is<number> = (value): value is number => isWhole(value) && isInDates(value)
const isProof = (value: unknown): value is string => isText(value) && value !== 'none' && isTimeProof(value)

const isKeptClock: Is<KeptClock> = fields<KeptClock>({
  offset: isMs,
  source: isOne('own', 'cloud', 'hub'),
  proof: orNone(isProof),
  cloud: orNone(fields<{ offset: number; proof: string }>({ offset: isMs, proof: isProof })),
  issued: isMs,
  absorbed: (value): value is number => isMs(value) && value >= 0,
  hub: orNone(fields<{ id: string; offset: number }>({ id: isText, offset: isMs })),
})

/** Earlier builds kept neither what was absorbed nor the hub. */
export const keptClockFrom = (value: unknown): KeptClock | null => {
  if (typeof value !== 'object' || value === null) return null
  const kept = { absorbed: 0, hub: null, ...value }
  return isKeptClock(kept) ? kept : null
}

/** Null when the file can't be read: the PC begins with its own time. */
export const readKeptClock = (file: string): KeptClock | null => {
  try {
    return keptClockFrom(JSON.parse(readFileSync(file, 'utf8')))
  } catch {
    return null
  }
}
