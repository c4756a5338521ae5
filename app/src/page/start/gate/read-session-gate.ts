import { writerClient } from '../../kit/clients/writer-client.ts'
import type { Session } from '../../screens/session.ts'

export type GateState =
  | { kind: 'loading' }
  | { kind: 'signedIn'; session: Session }
  /** `pendingChange` is somebody who signed in with a PIN that was given to them. */
  | { kind: 'signIn'; pendingChange: Session | null }
  /** The pharmacy has no staff yet. */
  | { kind: 'setUp' }

/** Who is signed in, or what has to come before. What can't be read leads to signing in, never to a dead end. */
export const readSessionGate = async (): Promise<GateState> => {
  try {
    const session = await writerClient.query({ type: 'session' })
    if (session)
      return session.mustChangePin ? { kind: 'signIn', pendingChange: session } : { kind: 'signedIn', session }
    const staff = await writerClient.query({ type: 'staff' })
    return staff.length === 0 ? { kind: 'setUp' } : { kind: 'signIn', pendingChange: null }
  } catch {
    return { kind: 'signIn', pendingChange: null }
  }
}
