export const LOCKOUT_MS = 300_000

/** When the clock was put back by hours since, nobody waits them out; a small correction ends no lockout. */
export const isLockedOut = (until: number | null, now: number): until is number =>
  until !== null && until > now && until <= now + 2 * LOCKOUT_MS
