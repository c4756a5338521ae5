/**
 * The first owner sets the pharmacy up: on its first PC, or from what was typed when it signed up. It asks for nobody's
 * right, and it can be run again after it was cut short.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { prepared } from '../database/prepared.ts'
import type { WriteEntries } from '../log/write-entries.ts'
import { refuse } from '../vocabulary/refusal.ts'
import { inTableOrder } from './permissions.ts'
import { checkNewPin, checkPinHash, type PinHasher } from './pins.ts'
import { readRoles } from './roles.ts'
import type { Session } from './session.ts'
import { checkStaffMemberId, checkStaffName } from './staff-input.ts'

export interface SignupDeps {
  scope: { businessId: string; pharmacyId: string }
  ids: { next(): string }
  pins: PinHasher
  countryPack: CountryPack
  writeEntries: WriteEntries
  session: Session
}

export interface FirstOwner {
  name: string
  /** Typed on this PC, or as the sign-up kept it. */
  pin?: string
  pinHash?: string
  staffMemberId?: string
}

const anyTwo = prepared((db, p: { business: string }) =>
  db.selectFrom('staff_members').select(['id', 'owner', 'pin_hash']).where('business_id', '=', p.business),
)

export const openSignup = ({ scope, ids, pins, countryPack, writeEntries, session }: SignupDeps) => {
  const { businessId, pharmacyId } = scope

  return {
    commands: {
      setUpFirstOwner: async (command: FirstOwner) => {
        const name = checkStaffName(command.name)
        const signedUp = 'pinHash' in command
        const pinHash = signedUp ? checkPinHash(command.pinHash) : await pins.hash(checkNewPin(command.pin))
        const given = command.staffMemberId === undefined ? null : checkStaffMemberId(command.staffMemberId)
        const newId = given ?? ids.next()
        const owner = await writeEntries(async (trx, add) => {
          const staff = await anyTwo(trx, { business: businessId })
          const [first] = staff
          if (first) {
            const again =
              signedUp &&
              staff.length === 1 &&
              [null, first.id].includes(given) &&
              first.owner &&
              first.pin_hash === pinHash
            if (!again) refuse('alreadySetUp', 'This Business already has its first Owner.')
            return { staffMemberId: first.id, isNew: false }
          }
          const known = await readRoles(trx, businessId)
          for (const { roleId, name: roleName, permissions } of countryPack.starterRoles) {
            if (known.some(role => role.roleId === roleId)) continue
            const allowed = inTableOrder(permissions)
            await add('roleDefined', { roleId, businessId, name: roleName, permissions: allowed, by: null })
          }
          const staffMemberId = newId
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
          await add('staffSignedIn', { staffMemberId })
          return { staffMemberId, isNew: true }
        })
        const { staffMemberId } = owner
        if (owner.isNew) session.signIn({ staffMemberId, mustChangePin: false })
        return { staffMemberId }
      },
    },
  }
}
