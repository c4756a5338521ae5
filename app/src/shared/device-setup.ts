/** What the page asks of the main process about setting this PC up. It is answered with or without a writer. */
export interface DeviceBridge {
  /** `corvessaDevice`, the other of the page's two objects. Rejects only when the main process itself failed. */
  call(call: DeviceCall): Promise<DeviceAnswer>
}

export type DeviceCall =
  | { kind: 'status' }
  /** Whoever is about to choose the Owner's PIN proves that they are the Owner. */
  | { kind: 'verifyOwner'; email: string; password: string }

export type DeviceAnswer = { ok: true; status: DeviceStatus } | { ok: false; failure: { code: string } }

/** What this PC is: not set up yet, on its way, or ready with a writer behind it. */
export type DeviceStatus =
  /** `codes`: whether this run offers pairing codes. */
  | { kind: 'unregistered'; codes: boolean }
  | { kind: 'pairing' }
  | { kind: 'replaceOrAdd' }
  | { kind: 'ready'; registered: boolean; ownerToSetUp: OwnerToSetUp | null }

/** The Owner from signing up, who still has to choose a PIN on this PC. */
export interface OwnerToSetUp {
  name: string
  /** First they prove with their password that they are the Owner. */
  signInFirst: boolean
}

/** What the page asks about the other PCs; answered at any time. */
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
