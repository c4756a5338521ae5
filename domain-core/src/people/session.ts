/**
 * Who is signed in at this PC, and what they may do at this moment. Every command obtains the person it acts for here.
 *
 * It is never stored: each start begins with nobody signed in. Rights are read afresh each time. So a role that was changed
 * on another PC counts from the next command on, and a person who was removed there is signed out by it.
 */

import type { Db } from '../database/tables.ts'
import type { WriteEntries } from '../log/write-entries.ts'
import { isValidOn, readRegistration } from '../medicines/registrations.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import {
  type Actor,
  type ActorFor,
  permissionsOf,
  type RequireActor,
  type RequireOwner,
  type Role,
  type WriteAs,
  worksHere,
} from './actor.ts'
import { inTableOrder } from './permissions.ts'
import { readRoles } from './roles.ts'
import { readStaffMember } from './staff-members.ts'

export interface SignedInPerson {
  staffMemberId: string
  /** They signed in with a one-time PIN, and must choose their own before anything else. */
  mustChangePin: boolean
}

export interface SessionDeps {
  db: Db
  scope: Scope
  today: () => string
  writeEntries: WriteEntries
}

export type ActingSession = ReturnType<typeof openSession>

export const openSession = ({ db, scope, today, writeEntries }: SessionDeps) => {
  let person: SignedInPerson | null = null
  let number = 0

  const signOut = (): void => {
    person = null
    number++
  }

  const signIn = (next: SignedInPerson): void => {
    if (person?.staffMemberId !== next.staffMemberId) number++
    person = next
  }

  /** Drops a sign-in, or the choice of a new PIN, that is still under way. A person who is signed in stays so. */
  const giveUpSignIn = (): void => {
    if (!person || person.mustChangePin) number++
  }

  const actorFor: ActorFor = async (trx, staffMemberId, roles) => {
    const staff = await readStaffMember(trx, scope, staffMemberId)
    if (!staff || !worksHere(staff)) return null
    return { staff, permissions: new Set(permissionsOf(staff, roles ?? (await readRoles(trx, scope.businessId)))) }
  }

  /** The signed-in person, who is signed out when they don't work here any more. */
  const present = async (
    trx: Db,
    roles?: readonly Role[],
  ): Promise<{ actor: Actor; mustChangePin: boolean } | null> => {
    const asked = person
    if (!asked) return null
    const actor = await actorFor(trx, asked.staffMemberId, roles)
    if (actor) return { actor, mustChangePin: asked.mustChangePin }
    // Somebody else may have signed in meanwhile.
    if (person === asked) signOut()
    return null
  }

  const requireActor: RequireActor = async (
    trx,
    permission = null,
    { duringPinChange } = { duringPinChange: false },
  ) => {
    const here = await present(trx)
    if (!here) return refuse('notSignedIn', 'Nobody is signed in.')
    if (here.mustChangePin && !duringPinChange) refuse('mustChangePin', 'Choose your own PIN first.')
    if (permission !== null && !here.actor.permissions.has(permission)) {
      refuse('notPermitted', "You don't have permission to do that.")
    }
    return here.actor
  }

  const requireOwner: RequireOwner = ({ staff }) => {
    if (!staff.owner) refuse('notPermitted', 'Only an Owner can do that.')
  }

  const writeAs: WriteAs = (needs, work) =>
    writeEntries(async (trx, add) => {
      const actor = await requireActor(trx, needs === 'owner' ? null : needs)
      if (needs === 'owner') requireOwner(actor)
      return work(trx, add, actor)
    })

  /**
   * The person who is signed in, for answers that differ from person to person. Null too while they must change a one-time
   * PIN.
   */
  const signedIn = async (trx: Db, roles?: readonly Role[]): Promise<Actor | null> => {
    const here = await present(trx, roles)
    return here && !here.mustChangePin ? here.actor : null
  }

  const mayReadDispensing = async (trx: Db, { staff, permissions }: Actor): Promise<boolean> => {
    if (staff.owner || permissions.has('exportData')) return true
    const registration = await readRegistration(trx, staff.staffMemberId)
    return registration !== null && isValidOn(registration, today())
  }

  const requireDispensingReader = async (trx: Db): Promise<Actor> => {
    const actor = await requireActor(trx)
    if (!(await mayReadDispensing(trx, actor))) {
      refuse('notPermitted', 'Dispensing records are for Owners, pharmacists and those who may see Reports.')
    }
    return actor
  }

  return {
    person: () => person,
    signIn,
    signOut,
    giveUpSignIn,
    /** Changes when another person signs in, and at every sign-out. What was allowed under one number lapses with it. */
    sessionNumber: () => number,
    actorFor,
    requireActor,
    requireOwner,
    writeAs,
    signedIn,
    mayReadDispensing,
    requireDispensingReader,
    queries: {
      session: async () => {
        if (!person) return null
        const roles = await readRoles(db, scope.businessId)
        const here = await present(db, roles)
        if (!here) return null
        const { actor, mustChangePin } = here
        const { staffMemberId, name, owner, roleIds } = actor.staff
        return {
          staffMemberId,
          name,
          owner,
          roleNames: roles.filter(({ roleId }) => roleIds.includes(roleId)).map(role => role.name),
          permissions: inTableOrder([...actor.permissions]),
          readsDispensing: await mayReadDispensing(db, actor),
          mustChangePin,
        }
      },
    },
  }
}
