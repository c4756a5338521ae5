/**
 * The staff module: who works here, who is signed in, and what each may do. It is opened before all other modules, since they
 * use its functions.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import type { Db } from '../database/tables.ts'
import type { WriteEntries } from '../log/write-entries.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { openManagingStaff } from './managing-staff.ts'
import type { PinHasher } from './pins.ts'
import { openRoles } from './roles.ts'
import { openSession } from './session.ts'
import { openSignIn } from './sign-in.ts'
import { type AddSignupTax, openSignup } from './signup.ts'
import { openStaffLists } from './staff-lists.ts'

export interface StaffDeps {
  db: Db
  scope: Scope
  device: { id: string }
  clock: { correctedNow(): number }
  ids: { next(): string }
  pins: PinHasher
  countryPack: CountryPack
  writeEntries: WriteEntries
  today: () => string
  addSignupTax: AddSignupTax
}

export const openStaff = (deps: StaffDeps) => {
  const { scope } = deps
  const session = openSession(deps)
  const { requireActor, requireOwner, writeAs, actorFor, signedIn } = session
  const signIn = openSignIn({ ...deps, session })
  const roles = openRoles({ ...deps, businessId: scope.businessId, requireActor, requireOwner, signedIn })
  const managing = openManagingStaff({ ...deps, writeAs, requireOwner, actorFor })
  const signup = openSignup({ ...deps, session })
  const lists = openStaffLists({ ...deps, signedIn })

  return {
    requireActor,
    requireOwner,
    writeAs,
    requireDispensingReader: session.requireDispensingReader,
    mayReadDispensing: session.mayReadDispensing,
    actorFor,
    signedIn,
    signOut: session.signOut,
    giveUpSignIn: session.giveUpSignIn,
    sessionNumber: session.sessionNumber,
    checkPinFirst: signIn.checkPinFirst,
    checkPin: signIn.checkPin,
    commands: { ...signIn.commands, ...roles.commands, ...managing.commands, ...signup.commands },
    queries: { ...session.queries, ...roles.queries, ...lists.queries },
  }
}
