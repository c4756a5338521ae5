/*
 * Keeps owners, their pharmacies and their sign-ins in memory, and carries out what an owner asks
 * for. Signing up or in puts a random token into the session map, and the calls that take a token
 * look its owner up there first, refusing with 401 when there is none. Signing up and adding a
 * pharmacy both check the typed form, then share one builder that gives the pharmacy its id, its
 * key and an empty log. The lists are handed out as they are, so callers see later changes in
 * them.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import {
  type AddPharmacyForm,
  type CleanForm,
  type OwnerPharmacies,
  type OwnerPharmacy,
  type PharmacyAdded,
  type SignedIn,
  validateAddPharmacyForm,
  validateSignupForm,
} from '@corvessa/cloud'
import { type CloudLog, openCloudLog } from './cloud-log.ts'
import { refuse } from './refusal.ts'
import type { RegisteredPc } from './registered-pcs.ts'
import type { CloudWord } from './word.ts'

export interface Owner {
  staffMemberId: string
  name: string
  email: string
  password: string
  /** Kept until a PC has set the Owner up. */
  pinHash: string | null
  /**
   * Made at sign-up, one for each owner, and copied to the pharmacies that the owner adds.
   */
  businessId: string
  businessName: string
}

export interface Pharmacy extends OwnerPharmacy {
  owner: Owner
  phone: string
  taxRegistration: { tin: string; registeredOn: string } | null
  /** The Owner's registration number, when they said that they are a pharmacist. */
  pharmacistRegistration: string | null
  /**
   * Random for each pharmacy: 32 bytes, written as 64 hex digits.
   */
  pharmacyKey: string
  /** Whether one of its PCs has set the Owner up. */
  isSetUp: boolean
  /** The PCs that it ever had, the first registered first. */
  pcs: RegisteredPc[]
  /** When the last of them was registered or retired. */
  version: number
  log: CloudLog
}

export interface AccountsOptions {
  word: CloudWord
  hashPin(pin: string): Promise<string>
}

export type Accounts = ReturnType<typeof openAccounts>

/** The owners, and the pharmacies that they have. */
export const openAccounts = ({ word, hashPin }: AccountsOptions) => {
  const owners: Owner[] = []
  const pharmacies: Pharmacy[] = []
  /** Who is signed in, by the token. */
  const sessions = new Map<string, Owner>()
  // Handed out as an object, so a caller that changes the number changes the limit for later
  // additions.
  const limits = { pharmacies: 20 }

  // The day in UTC by the clock of `word`, not by the time zone of the machine.
  const today = () => new Date(word.now()).toISOString().slice(0, 10)

  const openSession = (owner: Owner): string => {
    const token = randomBytes(24).toString('base64url')
    // An owner can hold several tokens at a time: signing in again leaves the earlier ones in
    // place.
    sessions.set(token, owner)
    return token
  }

  const signedIn = (token: string | null): Owner => sessions.get(token ?? '') ?? refuse(401, 'notSignedIn')

  const addPharmacyOf = (owner: Owner, form: CleanForm<AddPharmacyForm>): Pharmacy => {
    const { pharmacyName: name, town, region, area, phone, vat, pharmacist } = form
    const { businessId, businessName } = owner
    const pharmacy: Pharmacy = {
      pharmacyId: randomUUID(),
      businessId,
      businessName,
      name,
      town,
      region,
      area,
      owner,
      phone,
      taxRegistration: vat,
      pharmacistRegistration: pharmacist?.registrationNumber ?? null,
      pharmacyKey: randomBytes(32).toString('hex'),
      isSetUp: false,
      pcs: [],
      version: word.now(),
      log: openCloudLog(),
    }
    pharmacies.push(pharmacy)
    return pharmacy
  }

  return {
    owners,
    pharmacies,
    sessions,
    limits,
    signedIn,

    signUp: async (typed: unknown): Promise<SignedIn> => {
      const checked = validateSignupForm(typed, today())
      if (!checked.ok) return refuse(400, 'invalidForm', { problems: checked.problems })
      const { ownerName: name, email, password, pin, businessName } = checked.form
      const pinHash = await hashPin(pin)
      // This comes after the wait for the hash, and nothing waits between here and the push below.
      // If it came before the hash, two sign-ups with one email at the same time could both pass.
      if (owners.some(owner => owner.email === email)) refuse(409, 'emailTaken')
      const person = { staffMemberId: randomUUID(), name, email, password, pinHash }
      const owner = { ...person, businessId: randomUUID(), businessName }
      owners.push(owner)
      const { businessId, pharmacyId } = addPharmacyOf(owner, checked.form)
      return { token: openSession(owner), businessId, pharmacyId }
    },

    signIn: ({ email, password }: { email?: unknown; password?: unknown }): { token: string } => {
      // The typed email is trimmed and put in lower case, so an owner is found only if the stored
      // email has that form too. The password must match exactly.
      const typed = String(email).trim().toLowerCase()
      const owner = owners.find(one => one.email === typed && one.password === password)
      // An unknown email and a wrong password get the same answer.
      return { token: openSession(owner ?? refuse(401, 'wrongPassword')) }
    },

    signOut: (token: string | null): object => {
      // Signing out twice with one token fails the second time with 401, since the first removed
      // the session.
      signedIn(token)
      sessions.delete(token ?? '')
      return {}
    },

    pharmaciesOf: (token: string | null): OwnerPharmacies => {
      const owner = signedIn(token)
      // Owners are compared as objects, not by id. Replacing an Owner with a copy would part them
      // from their pharmacies.
      const own = pharmacies.filter(pharmacy => pharmacy.owner === owner)
      return {
        pharmacies: own.map(({ pharmacyId, businessId, businessName, name, town, region, area }) => ({
          pharmacyId,
          businessId,
          businessName,
          name,
          town,
          region,
          area,
        })),
      }
    },

    pharmacyOf: (token: string | null, pharmacyId: unknown): Pharmacy => {
      const owner = signedIn(token)
      // A pharmacy that doesn't exist and one of another owner end in the same 403, so the answer
      // doesn't tell which it was.
      const pharmacy = pharmacies.find(one => one.pharmacyId === pharmacyId && one.owner === owner)
      return pharmacy ?? refuse(403, 'notYours')
    },

    addPharmacy: (token: string | null, businessId: string, typed: unknown): PharmacyAdded => {
      const owner = signedIn(token)
      if (owner.businessId !== businessId) refuse(403, 'notYours')
      const checked = validateAddPharmacyForm(typed, today())
      if (!checked.ok) return refuse(400, 'invalidForm', { problems: checked.problems })
      const own = pharmacies.filter(pharmacy => pharmacy.businessId === businessId)
      // Counted before the new one is added: at a limit of 20, an owner with 19 gets one more, and
      // an owner with 20 is refused.
      if (own.length >= limits.pharmacies) refuse(409, 'pharmacyLimit')
      const { pharmacyId, name, town, area } = addPharmacyOf(owner, checked.form)
      const { businessName } = owner
      return { pharmacyId, businessId, businessName, name, town, region: checked.form.region, area, addedOn: today() }
    },
  }
}
