export const RECONNECTS_PER_MINUTE = 6

export interface RateOptions {
  limit?: number
  withinMs?: number
  /** How many keys to remember. The one that tried longest ago is forgotten first. */
  keys?: number
}

/** Limits how often each key, as a PC's id, may do something within a minute. Refused tries don't count. */
export class ReconnectLimit {
  private readonly now: () => number
  private readonly options: Required<RateOptions>
  /** For each key the times of its allowed tries. The key with the latest try comes last. */
  private readonly allowed = new Map<string, number[]>()

  constructor(now: () => number, options: RateOptions = {}) {
    this.now = now
    this.options = { limit: RECONNECTS_PER_MINUTE, withinMs: 60_000, keys: 1000, ...options }
  }

  allow(key: string): boolean {
    const { limit, withinMs, keys } = this.options
    const now = this.now()
    const times = (this.allowed.get(key) ?? []).filter(time => time > now - withinMs)
    const allowed = times.length < limit
    if (allowed) times.push(now)
    this.allowed.delete(key)
    this.allowed.set(key, times)
    for (const oldest of this.allowed.keys()) {
      if (this.allowed.size <= keys) break
      this.allowed.delete(oldest)
    }
    return allowed
  }
}
