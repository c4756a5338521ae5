/**
 * The first owner sets the pharmacy up: on its first PC, or from what was typed when it signed up. This needs no permission,
 * since nobody could have one yet. A set-up that was cut short may run again and completes what is missing.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import type { Transaction } from '../database/tables.ts'
import type { Add, WriteEntries } from '../log/write-entries.ts'
import { readRegistration, refuseLongNumber, registrationNumber } from '../medicines/registrations.ts'
import { holdsKeptEntries } from '../projections/joining.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { checkStaffName } from './managing-staff.ts'
import { inTableOrder } from './permissions.ts'
import { readPharmacySettings } from './pharmacy-settings.ts'
import { checkNewPin, checkPinHash, type PinHasher } from './pins.ts'
import { readRoles } from './roles.ts'
import type { ActingSession } from './session.ts'
import {
  PHARMACY_ADDRESS_MAX,
  PHARMACY_NAME_MAX,
  PHARMACY_PHONE_MAX,
  type PharmacySettings,
  receiptText,
} from './setting-values.ts'

export interface SignupDeps {
  scope: Scope
  ids: { next(): string }
  pins: PinHasher
  countryPack: CountryPack
  writeEntries: WriteEntries
  session: ActingSession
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
        const begun = session.sessionNumber()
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
          // Entries that are here but not worked out yet hold the first Owner, and all that was set since.
          if (first ? !isAgain : await holdsKeptEntries(trx)) {
            refuse('alreadySetUp', 'This Business already has its first Owner.')
          }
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
        // If the page was loaded anew meanwhile, it asks for their PIN.
        if (isNew && session.sessionNumber() === begun) session.signIn({ staffMemberId: owner, mustChangePin: false })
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

const STAFF_ID = /^[A-Za-z0-9_-]{1,64}$/

const checkStaffMemberId = (id: unknown): string =>
  typeof id === 'string' && STAFF_ID.test(id) ? id : refuse('invalidStaffMember', "That isn't a staff id.")

/**
 * What was typed when the pharmacy signed up. It only fills what is still empty, so a set-up that runs again overwrites
 * nothing.
 */
interface SignupDetails {
  pharmacy?: { name?: string | null; address?: string | null; phone?: string | null }
  /** The owner's registration number. */
  pharmacistRegistration?: string | null
  taxRegistration?: { tin: string; registeredOn: string }
}

type OnReceipts = Pick<PharmacySettings, 'pharmacyName' | 'pharmacyAddress' | 'pharmacyPhone'>

interface CheckedSignupDetails {
  pharmacy: OnReceipts | null
  pharmacistRegistration: string | null
  taxRegistration: unknown
}

/** Records the registration for taxes, unless there is one or the sign-up got it wrong. */
export type AddSignupTax = (trx: Transaction, add: Add, registration: unknown) => Promise<void>

const checkSignupDetails = (details: SignupDetails): CheckedSignupDetails => {
  const { pharmacy, pharmacistRegistration: registration, taxRegistration } = details
  const onReceipts = pharmacy
    ? {
        pharmacyName: pharmacyDetail(pharmacy.name, 'name', PHARMACY_NAME_MAX),
        pharmacyAddress: pharmacyDetail(pharmacy.address, 'address', PHARMACY_ADDRESS_MAX),
        pharmacyPhone: pharmacyDetail(pharmacy.phone, 'phone number', PHARMACY_PHONE_MAX),
      }
    : null
  if (registration !== undefined && registration !== null && typeof registration !== 'string') {
    refuse('invalidRegistration', 'A Pharmacist Registration number is text.')
  }
  const pharmacistRegistration = registrationNumber(registration)
  refuseLongNumber(pharmacistRegistration)
  return { pharmacy: onReceipts, pharmacistRegistration, taxRegistration }
}

const pharmacyDetail = (value: unknown, what: string, most: number): string | null =>
  receiptText(value ?? null, what, most, `The Pharmacy's ${what} is text.`)

const addSignupDetails = async (
  trx: Transaction,
  add: Add,
  { owner, pharmacyId, addTax }: { owner: string; pharmacyId: string; addTax: AddSignupTax },
  { pharmacy, pharmacistRegistration: number, taxRegistration }: CheckedSignupDetails,
): Promise<void> => {
  const settings = await readPharmacySettings(trx, pharmacyId)
  const changes: Partial<PharmacySettings> = {}
  for (const name of ['pharmacyName', 'pharmacyAddress', 'pharmacyPhone'] as const) {
    if (pharmacy?.[name] && settings[name] === null) changes[name] = pharmacy[name]
  }
  if (number !== null) {
    if ((await readRegistration(trx, owner)) === null) {
      await add('pharmacistRegistrationSet', { staffMemberId: owner, number, expiry: null, by: null })
    }
    if (settings.superintendentPharmacistId === null) changes.superintendentPharmacistId = owner
  }
  await addTax(trx, add, taxRegistration)
  if (Object.keys(changes).length > 0) await add('pharmacySettingsSet', { pharmacyId, ...changes, by: owner })
}
