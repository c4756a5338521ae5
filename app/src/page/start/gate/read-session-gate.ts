import { writerClient } from '../../kit/clients/writer-client.ts'
import type { Session } from '../../screens/session.ts'

export type GateState =
  | { kind: 'loading' }
  | { kind: 'signedIn'; session: Session }
  /** `pendingChange` is the person who signed in with a PIN that was given to them, and must choose another. */
  | { kind: 'signIn'; pendingChange: Session | null }
  /** The pharmacy has no staff yet. */
  | { kind: 'setUp' }

type Ask = typeof writerClient.query

const readGate = async (query: Ask): Promise<GateState> => {
  const session = await query({ type: 'session' })
  if (session) return session.mustChangePin ? { kind: 'signIn', pendingChange: session } : { kind: 'signedIn', session }
  const staff = await query({ type: 'staff' })
  return staff.length === 0 ? { kind: 'setUp' } : { kind: 'signIn', pendingChange: null }
}

/** Reads who is signed in, or which step has to come first. A failed read leads to signing in, never to a dead end. */
export const readSessionGate = (): Promise<GateState> =>
  readGate(writerClient.query).catch(() => ({ kind: 'signIn', pendingChange: null }))

/**
 * Reads the state again while somebody works, since what they may do may have changed, here or on another PC. The questions of
 * their screen go first. Answers `now` itself when nothing has changed or the read failed, so that nothing is drawn anew.
 */
export const readSessionAgain = async (now: GateState): Promise<GateState> => {
  const next = await readGate(writerClient.queryLast).catch(() => now)
  return JSON.stringify(next) === JSON.stringify(now) ? now : next
}
