/** An owner's account, business and pharmacies as the cloud tells of them. Times are milliseconds by its clock. */
import type { ExceptionCategory } from '@corvessa/domain-core/rules'
import { fields, type Is, isText, orNone } from '@corvessa/domain-core/signed'
import type { CloudSplit } from './devices.ts'

export interface SignedIn {
  /** The owner's session. */
  token: string
  businessId: string
  pharmacyId: string
}

export const isSignedIn = fields<SignedIn>({ token: isText, businessId: isText, pharmacyId: isText })

/** A pharmacy in which the owner may set up a PC. */
export interface OwnerPharmacy {
  pharmacyId: string
  businessId: string
  businessName: string
  name: string
  town: string
  /** A region of the country pack; null for a pharmacy made before regions were asked. */
  region: string | null
  /** What tells it from another branch in its town. */
  area: string | null
}

export const isOwnerPharmacy = fields<OwnerPharmacy>({
  pharmacyId: isText,
  businessId: isText,
  businessName: isText,
  name: isText,
  town: isText,
  region: orNone(isText),
  area: orNone(isText),
})

export interface OwnerPharmacies {
  pharmacies: OwnerPharmacy[]
}

export interface OwnerPc {
  deviceId: string
  receiptPrefix: string
  registeredAt: number
  /** Null for never. */
  lastSeenAt: number | null
  /** Its code is approved, but it has never been given the pharmacy's key. */
  awaitingPickup: boolean
  name: string | null
  /** What it records now can't reach the other PCs: it must be replaced. */
  split: CloudSplit | null
}

/** The answer to an owner who approved a PC's code. */
export interface PcApproved {
  pc: OwnerPc
}

export interface OwnerPharmacyCard {
  pharmacyId: string
  name: string
  town: string
  region: string | null
  area: string | null
  /** The time of the newest entry in the cloud's figures; null when there are none. */
  asOf: number | null
  /** How many exceptions nobody has marked seen; null when the cloud keeps no figures. */
  unseen: Partial<Record<ExceptionCategory, number>> | null
  /** Those not retired, the first registered first. */
  pcs: OwnerPc[]
}

export interface OwnerPharmacyDetail extends OwnerPharmacyCard {
  /** The time of the answer, by which to tell how long ago a PC was last seen. */
  checkedAt: number
  businessId: string
  businessName: string
  staff: { staffMemberId: string; name: string }[]
  allPcs: { deviceId: string; receiptPrefix: string; retired: boolean }[]
}

export interface PharmacyAdded {
  pharmacyId: string
  businessId: string
  businessName: string
  name: string
  town: string
  region: string
  area: string | null
  /** The day by the cloud's clock. */
  addedOn: string
}

const upTo =
  (most: number): Is<string> =>
  (value): value is string =>
    isText(value) && value.length >= 1 && value.length <= most

/** What a PC takes from the answer about a new pharmacy. */
export type AddedPharmacy = Omit<PharmacyAdded, 'businessId' | 'addedOn'>

const isAddedPharmacy = fields<Omit<AddedPharmacy, 'area'>>({
  pharmacyId: upTo(64),
  businessName: upTo(80),
  name: upTo(80),
  town: upTo(60),
  region: upTo(40),
})

/** Null for an answer that tells of no pharmacy. */
export const addedPharmacyOf = (answer: { readonly area?: unknown }): AddedPharmacy | null => {
  if (!isAddedPharmacy(answer)) return null
  const { pharmacyId, businessName, name, town, region } = answer
  return { pharmacyId, businessName, name, town, region, area: isText(answer.area) ? answer.area : null }
}
