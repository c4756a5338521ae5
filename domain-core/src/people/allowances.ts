/**
 * Holds what somebody has allowed with their own PIN: an approval of a protected action, or a pharmacist's authorisation of a
 * sale. It is kept in memory, for the one sign-in under which it was asked for.
 *
 * Each allowance serves one command. It is taken inside the command's transaction, so that no other command finds it, and
 * comes back when the command fails, for the next try.
 */
export interface Allowances<T> {
  /** `session` is the number of the sign-in under which it was asked for. What is held for other sign-ins is forgotten. */
  hold(id: string, session: number, allowed: T): void
  spending: <R>(command: (take: Take<T>) => Promise<R>) => Promise<R>
}

/** Takes the allowance with this id, if it fits; null when there is none. */
export type Take<T> = (id: unknown, fits: (allowed: T) => boolean) => T | null

interface Held<T> {
  session: number
  allowed: T
}

export const openAllowances = <T>(sessionNumber: () => number): Allowances<T> => {
  const held = new Map<string, Held<T>>()

  return {
    hold: (id, session, allowed) => {
      for (const [other, { session: theirs }] of held) if (theirs !== sessionNumber()) held.delete(other)
      held.set(id, { session, allowed })
    },

    spending: async command => {
      const taken = new Map<string, Held<T>>()
      const take: Take<T> = (id, fits) => {
        const found = typeof id === 'string' ? held.get(id) : undefined
        if (!found || found.session !== sessionNumber() || !fits(found.allowed)) return null
        held.delete(id as string)
        taken.set(id as string, found)
        return found.allowed
      }
      try {
        return await command(take)
      } catch (error) {
        for (const [id, allowance] of taken) held.set(id, allowance)
        throw error
      }
    },
  }
}
