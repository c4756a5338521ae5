import type { AddedPharmacy, AddPharmacyForm, OwnerPharmacy, SetupFailure, SignupForm } from '@corvessa/cloud'

export type { AddedPharmacy, AddPharmacyForm, OwnerPharmacy, SetupFailure, SignupForm }

/** The page's calls to the main process for setting this PC up. They work without a writer. */
export interface DeviceBridge {
  /** `corvessaDevice`, the other of the page's two objects. Rejects only when the main process itself failed. */
  call<Call extends DeviceCall>(call: Call): Promise<DeviceAnswer<Call>>
  call(call: LanCall): Promise<LanAnswer>
}

/**
 * All but "status", "verifyOwner" and "setUpAfresh" are steps of a PC that is not set up yet. One step runs at a time:
 * another that comes meanwhile is refused.
 */
export type DeviceCall =
  | { kind: 'status' }
  /** Proves that the person who is about to choose the Owner's PIN is the Owner. */
  | { kind: 'verifyOwner'; email: string; password: string }
  /**
   * Sets a PC up as a new one: a retired one on which an Owner is signed in, or one that lacks records. Nobody can sign in
   * there, so its Owner's sign-in with the cloud comes along. The program ends, and starts again at the welcome. The records
   * stay on the disk. Only a refusal is answered.
   */
  | { kind: 'setUpAfresh'; owner?: { email: string; password: string } }
  /** A new owner with their business and its first pharmacy, in which this PC is then registered. */
  | { kind: 'signUp'; form: SignupForm }
  /** An owner who has several pharmacies is asked to choose one. */
  | { kind: 'signIn'; email: string; password: string }
  | { kind: 'choosePharmacy'; pharmacyId: string }
  | { kind: 'addPharmacy'; businessId: string; form: AddPharmacyForm }
  /** Sets this PC up in the place of a listed one. With null it is added to them, under the name that was typed. */
  | { kind: 'replaceOrAdd'; replaces: string | null; name?: string }
  /** Gives up the sign-in. */
  | { kind: 'leaveReplace' }
  /** Shows a code that the Owner approves elsewhere; asked again, a new one. */
  | { kind: 'askCode' }
  | { kind: 'checkCode' }
  | { kind: 'leaveCode' }

/**
 * Any step may find that this PC is set up already, because an earlier one reached the cloud and only its answer was lost:
 * it is then answered "ready". After "ready" the main process loads the page again.
 */
export type DeviceAnswer<Call extends DeviceCall = DeviceCall> =
  | { ok: true; status: DeviceStatus }
  | (Call extends { kind: 'signIn' } ? ChoosePharmacy : never)
  | (Call extends { kind: 'addPharmacy' } ? PharmacyAdded : never)
  | { ok: false; failure: SetupFailure }

/** The owner has to choose a pharmacy: the next call is "choosePharmacy" or "addPharmacy". */
export interface ChoosePharmacy {
  ok: true
  status: { kind: 'choosePharmacy' }
  pharmacies: OwnerPharmacy[]
}

/** The next call may be "choosePharmacy" with the new pharmacy. */
export interface PharmacyAdded {
  ok: true
  status: { kind: 'pharmacyAdded' }
  added: AddedPharmacy
}

/** Whether this PC is set up, on its way to that, or ready with a writer. */
export type DeviceStatus =
  | WorkingOut
  /** `codes`: whether this run offers pairing codes; `wasPc`: this computer was a PC until it was set up afresh. */
  | { kind: 'unregistered'; codes: boolean; wasPc?: boolean }
  /** `code` is null when the code that was shown no longer counts. */
  | { kind: 'pairing'; code: ShownCode | null }
  | ReplaceOrAdd
  | { kind: 'ready'; registered: boolean; ownerToSetUp: OwnerToSetUp | null }

/** The records are being worked out anew, as after an update: `done` of `of` entries. */
export interface WorkingOut {
  kind: 'workingOut'
  done: number
  of: number
}

export interface ShownCode {
  /** 8 characters. */
  code: string
  /** In milliseconds, by this PC's clock. */
  expiresAt: number
}

/** The signed-in owner's pharmacy has PCs: this one takes the place of one of them, or is added. */
export interface ReplaceOrAdd {
  kind: 'replaceOrAdd'
  pcs: ListedPc[]
  /** The device id of the PC that is offered first for replacement. */
  suggested: string | null
  /** When the cloud looked, in milliseconds: `lastSeenAt` is told against it. */
  checkedAt: number
  /** Where the owner may add a pharmacy instead. */
  businesses: OwnerBusiness[]
}

export interface ListedPc {
  deviceId: string
  receiptPrefix: string
  name: string | null
  /** Null when the cloud has never heard from it. */
  lastSeenAt: number | null
}

export interface OwnerBusiness {
  businessId: string
  name: string
  /** The name of the first pharmacy. */
  pharmacyName: string
}

/** The Owner from the sign-up, who has to choose a PIN on this PC. */
export interface OwnerToSetUp {
  name: string
  /** First they prove with their password that they are the Owner. */
  signInFirst: boolean
}

/** The page's questions about the other PCs. They can be asked at any time. */
export type LanCall =
  /** Whether the firewall keeps this PC from the others. */
  | { kind: 'lanListening' }
  | { kind: 'lanFirewall' }
  /** Has Windows ask for an administrator's approval to let the program in. */
  | { kind: 'allowLanFirewall' }

/** "notPrivate": the firewall lets the program in on private networks, and this PC is on none. */
export type LanFirewall = 'allowed' | 'blocked' | 'notAllowed' | 'notPrivate'

export type LanAnswer =
  | { ok: true; status: { kind: 'lanListening' }; notReaching: boolean }
  /** `firewall` is null when Windows doesn't say. `asked` is what came of asking for the approval. */
  | { ok: true; status: { kind: 'lanFirewall' }; firewall: LanFirewall | null; asked?: FirewallAsked }
  | { ok: false; failure: { code: 'refused' } }

export type FirewallAsked = 'added' | 'declined' | 'notAdded'
