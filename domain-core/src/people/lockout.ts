export const LOCKOUT_MS = 300_000

/**
 * Whether a person is still locked out. If the clock was put back by hours meanwhile, the lockout ends, since nobody would
 * wait that long.
 */
export const isLockedOut = (until: number | null, now: number): until is number =>
  until !== null && until > now && until <= now + 2 * LOCKOUT_MS
