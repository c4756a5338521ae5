/** Who this PC is, and the keys that it alone holds. Only the main process and the writer ever have them. */
export interface DeviceSecrets {
  identity: {
    id: string
    businessId: string
    pharmacyId: string
    receiptPrefix: string
  }
  /** 32 bytes as lower-case hex; for a registered PC the key of its whole pharmacy. */
  databaseKey: string
  /** Ed25519, PKCS#8 PEM. */
  signingKey: string
  /** Absent on a PC that was set up without the cloud. */
  registered?: Registration
}

export interface Registration {
  /** Every later call of this PC goes to this origin. */
  cloudUrl: string
  /** What the Owner gave when they signed up; null once the cloud knows that it was used here. */
  setup: FirstSetup | null
  name?: string
  replacing?: { deviceId: string; receiptPrefix: string; name: string | null }
}

export interface FirstSetup {
  owner: {
    staffMemberId: string
    name: string
    /** Null when the cloud kept none: the Owner then chooses a PIN on this PC. */
    pinHash: string | null
    /** The registration number, if the Owner is a pharmacist. */
    pharmacistRegistration: string | null
  }
  /** The phone number in international form. */
  pharmacy: { name: string; town: string; area?: string | null; phone: string }
  taxRegistration: { tin: string; registeredOn: string } | null
}

/** How the pharmacy's id begins on a PC that was never registered. */
export const SELF_NAMED_PHARMACY = 'local-pharmacy-'

export const isSelfNamed = ({ pharmacyId }: { pharmacyId: string }): boolean =>
  pharmacyId.startsWith(SELF_NAMED_PHARMACY)
