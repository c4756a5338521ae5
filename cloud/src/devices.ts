/**
 * What a PC and the cloud say to each other about the pharmacy's PCs. Times are milliseconds by the cloud's clock, keys
 * SPKI DER in base64. The statements that the cloud signs are checked where `sync` keeps their texts.
 */
import { type DeviceRetirement, fields, type Is, isText, orNone } from '@corvessa/domain-core/signed'
import type { CloudHeld, CloudTime, DeviceKey, DeviceProof, TimeKey } from '@corvessa/sync'

export { type CloudPurpose, cloudAudience } from '@corvessa/sync'
export type { CloudHeld, CloudTime, DeviceRetirement, TimeKey }

/** The word with which every audience of a proof for the cloud begins. */
export const CLOUD_AUDIENCE = 'cloud'

/** How many PCs, retirements or splits are taken from one answer at most. */
export const MAX_DEVICES_PER_PHARMACY = 50

export interface Challenge {
  /** To be signed in the next proof. */
  challenge: string
  audience: typeof CLOUD_AUDIENCE
  expiresAt: number
}

export interface RegisterDevice {
  pharmacyId: string
  publicKey: string
  /** For "register", signed with the new key. */
  proof: DeviceProof
  /** The PC whose place this one takes. */
  replaces?: string
}

/** The owner as they signed up, for the PC that sets them up. */
export interface OwnerSetup {
  /** The same on every PC that sets the owner up. */
  staffMemberId: string
  name: string
  /** Null once the cloud no longer keeps it. */
  pinHash: string | null
  /** Its number, when the owner is a pharmacist. */
  pharmacistRegistration: string | null
}

/** All that a new PC is set up with. */
export interface DeviceBundle {
  cloudTime: CloudTime
  timeKeys: TimeKey[]
  deviceId: string
  businessId: string
  pharmacyId: string
  receiptPrefix: string
  /** What the owner called the PC when they approved its code. */
  name: string | null
  /** 32 bytes in hex, the same for every PC of the pharmacy. */
  pharmacyKey: string
  country: string
  /** The phone number in international form. */
  pharmacy: { name: string; town: string; area: string | null; phone: string }
  taxRegistration: { tin: string; registeredOn: string } | null
  /** Null once a PC has told the cloud that it set the owner up. */
  ownerSetup: OwnerSetup | null
}

const isPharmacyKey: Is<string> = (value): value is string => isText(value) && /^[0-9a-f]{64}$/.test(value)

/** What a PC takes from its bundle. It takes the name too, when that is a good one. */
export type SetupBundle = Omit<DeviceBundle, 'cloudTime' | 'timeKeys' | 'country' | 'name'>

export const isSetupBundle = fields<SetupBundle>({
  deviceId: isText,
  businessId: isText,
  pharmacyId: isText,
  receiptPrefix: isText,
  pharmacyKey: isPharmacyKey,
  pharmacy: fields<DeviceBundle['pharmacy']>({ name: isText, town: isText, area: orNone(isText), phone: isText }),
  taxRegistration: orNone(fields<{ tin: string; registeredOn: string }>({ tin: isText, registeredOn: isText })),
  ownerSetup: orNone(
    fields<OwnerSetup>({
      staffMemberId: isText,
      name: isText,
      pinHash: orNone(isText),
      pharmacistRegistration: orNone(isText),
    }),
  ),
})

export interface SetupApplied {
  cloudTime: CloudTime
}

/** One PC signed two entries at one place of its chain. */
export interface CloudSplit {
  /** Null when the cloud doesn't know it. */
  sequence: number | null
  how: 'conflict'
  /** When the cloud first found it. */
  at: number
}

export interface ListedKey extends DeviceKey {
  receiptPrefix: string
  retirement?: DeviceRetirement | null
  split?: CloudSplit | null
}

/** The keys of all PCs that the pharmacy ever had. */
export interface DeviceKeyList {
  cloudTime: CloudTime
  timeKeys: TimeKey[]
  /** When a PC was last registered or retired. */
  version: number
  keys: ListedKey[]
  held?: CloudHeld
}
