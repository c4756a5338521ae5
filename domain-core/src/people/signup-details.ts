/**
 * What was typed when the pharmacy signed up: its details for receipts, the owner's registration as a pharmacist, its
 * registration for taxes. They only fill what is still empty, so a set-up that runs again overwrites nothing.
 */
import type { Transaction } from '../database/tables.ts'
import type { Add } from '../log/write-entries.ts'
import { readRegistration, refuseLongNumber, registrationNumber } from '../medicines/registrations.ts'
import { refuse } from '../vocabulary/refusal.ts'
import { readPharmacySettings } from './pharmacy-settings.ts'
import {
  PHARMACY_ADDRESS_MAX,
  PHARMACY_NAME_MAX,
  PHARMACY_PHONE_MAX,
  type PharmacySettings,
  receiptText,
} from './setting-values.ts'

export interface SignupDetails {
  pharmacy?: { name?: string | null; address?: string | null; phone?: string | null }
  /** The owner's registration number. */
  pharmacistRegistration?: string | null
  taxRegistration?: { tin: string; registeredOn: string }
}

type OnReceipts = Pick<PharmacySettings, 'pharmacyName' | 'pharmacyAddress' | 'pharmacyPhone'>

export interface CheckedSignupDetails {
  pharmacy: OnReceipts | null
  pharmacistRegistration: string | null
  taxRegistration: unknown
}

/** Records the registration for taxes, unless there is one or the sign-up got it wrong. */
export type AddSignupTax = (trx: Transaction, add: Add, registration: unknown) => Promise<void>

export const checkSignupDetails = (details: SignupDetails): CheckedSignupDetails => {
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

export const addSignupDetails = async (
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
