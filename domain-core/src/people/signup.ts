/**
 * The first owner sets the pharmacy up: on its first PC, or from what was typed when it signed up. Nobody's right is
 * asked for, since there is nobody yet; a set-up that was cut short may run again and completes what is missing.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import type { WriteEntries } from '../log/write-entries.ts'
import { refuse } from '../vocabulary/refusal.ts'
import { inTableOrder } from './permissions.ts'
import { checkNewPin, checkPinHash, type PinHasher } from './pins.ts'
import { readRoles } from './roles.ts'
import type { Session } from './session.ts'
import { type AddSignupTax, addSignupDetails, checkSignupDetails, type SignupDetails } from './signup-details.ts'
import { checkStaffMemberId, checkStaffName } from './staff-input.ts'

export interface SignupDeps {
  scope: { businessId: string; pharmacyId: string }
  ids: { next(): string }
  pins: PinHasher
  countryPack: CountryPack
  writeEntries: WriteEntries
  session: Session
  addSignupTax: AddSignupTax
}

/** The PIN is typed on this PC, or its hash comes with the sign-up. */
export interface FirstOwner extends SignupDetails {
  name: string
  pin?: string
  pinHash?: string
  staffMemberId?: string
}

export const openSignup = (deps: SignupDeps) => {
  const { scope, ids, pins, countryPack, writeEntries, session, addSignupTax } = deps
  const { businessId, pharmacyId } = scope

  return {
    commands: {
      setUpFirstOwner: async (command: FirstOwner) => {
        const name = checkStaffName(command.name)
        const signedUp = 'pinHash' in command
        const pinHash = signedUp ? checkPinHash(command.pinHash) : await pins.hash(checkNewPin(command.pin))
        const details = checkSignupDetails(command)
        const given = command.staffMemberId === undefined ? null : checkStaffMemberId(command.staffMemberId)
        const newId = given ?? ids.next()

        const { owner, isNew } = await writeEntries(async (trx, add) => {
          const [first, second] = await anyTwoOfStaff(trx, { business: businessId })
          const isAgain =
            signedUp && !second && first?.owner === 1 && first.pin_hash === pinHash && (given ?? first.id) === first.id
          if (first && !isAgain) refuse('alreadySetUp', 'This Business already has its first Owner.')
          const staffMemberId = first?.id ?? newId

          if (!first) {
            const known = await readRoles(trx, businessId)
            for (const { roleId, name: roleName, permissions } of countryPack.starterRoles) {
              if (known.some(role => role.roleId === roleId)) continue
              const role = { roleId, businessId, name: roleName, permissions: inTableOrder(permissions), by: null }
              await add('roleDefined', role)
            }
            await add('staffMemberAdded', {
              staffMemberId,
              businessId,
              name,
              owner: true,
              pharmacyId,
              roleIds: [],
              pinHash,
              pinIsOneTime: false,
              by: null,
            })
          }
          await addSignupDetails(trx, add, { owner: staffMemberId, pharmacyId, addTax: addSignupTax }, details)
          if (!first) await add('staffSignedIn', { staffMemberId })
          return { owner: staffMemberId, isNew: !first }
        })
        if (isNew) session.signIn({ staffMemberId: owner, mustChangePin: false })
        return { staffMemberId: owner }
      },
    },
  }
}

const anyTwoOfStaff = prepared((db, p: { business: string }) =>
  db
    .selectFrom('staff_members')
    .select(['id', 'owner', 'pin_hash'])
    .where('business_id', '=', p.business)
    .limit(sql.lit(2)),
)
