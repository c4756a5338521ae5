/*
 * Keeps what the cloud knows of a pharmacy's PCs, from registration through replacement to a
 * signed retirement. The state lives in the pharmacy objects that `accounts` holds, and `find`
 * returns those same objects, so changes made here are seen by the sync service and the other
 * services. A request with a proof passes through `proven`, which first retires PCs that have
 * finished draining, while the owner's requests come in by token. A PC that may still hold entries
 * is first marked as leaving, and its retirement is signed once its own count shows that the cloud
 * has them all, or once somebody chooses not to wait. Registering and retiring both raise the
 * version of the key list and call `changed`.
 */
import {
  type DeviceBundle,
  type DeviceKeyList,
  MAX_DEVICES_PER_PHARMACY,
  type OwnerPc,
  type OwnerPharmacyDetail,
  type PcDraining,
  type PcRetired,
  type ReplaceStatus,
  type SetupApplied,
} from '@corvessa/cloud'
import type { DeviceRetirement } from '@corvessa/domain-core'
import type { CloudHeld, CloudPurpose } from '@corvessa/sync'
import type { Accounts, Pharmacy } from './accounts.ts'
import type { Proofs } from './proofs.ts'
import { refuse } from './refusal.ts'
import { type CloudWord, timeOf } from './word.ts'

type Leaving = Pick<DeviceRetirement, 'reason' | 'replacedBy' | 'by'>

/**
 * A retired PC stays in its pharmacy's list, so a set `retirement`, not absence, marks it as gone.
 * `leaving` isn't cleared when the retirement is signed, so code that looks for draining PCs has
 * to test both fields.
 */
export interface RegisteredPc {
  deviceId: string
  publicKey: string
  receiptPrefix: string
  registeredAt: number
  /**
   * The time of the last accepted proof or of the end of a sync connection. Registration alone
   * leaves it null.
   */
  lastSeenAt: number | null
  /** Approved through its pairing code, and never given its pharmacy's key. */
  awaitingPickup: boolean
  /** The name that the Owner gave it when it was registered. */
  name: string | null
  /** The PC whose place it takes. */
  replaces: string | null
  /** Set when the PC is to be retired, once the cloud has all its entries. */
  leaving: (Leaving & { since: number }) | null
  retirement: DeviceRetirement | null
}

export type NewPc = Pick<RegisteredPc, 'deviceId' | 'publicKey'> &
  Partial<Pick<RegisteredPc, 'awaitingPickup' | 'name' | 'replaces'>>

export type RegisteredPcs = ReturnType<typeof openRegisteredPcs>

export interface RegisteredPcsOptions {
  word: CloudWord
  accounts: Accounts
  proofs: Proofs
  /** Whether the PC speaks with the cloud just now. */
  isConnected(deviceId: string): boolean
  /** How many entries the PC itself says to have, while it is connected. */
  writtenBy(pharmacy: Pharmacy, deviceId: string): number | null
  /** Called when the keys of the pharmacy's PCs have changed. */
  changed(pharmacy: Pharmacy): void
}

/**
 * Less than this since a PC was last heard counts as reachable: 119,999 ms does, 120,000 ms
 * doesn't.
 */
const HEARD_LATELY_MS = 120_000

/** The first PC of a pharmacy prints AA before its receipt numbers, the next AB. */
const prefixOf = (number: number): string => String.fromCharCode(65 + Math.floor(number / 26), 65 + (number % 26))

export const openRegisteredPcs = (options: RegisteredPcsOptions) => {
  const { word, accounts, proofs, isConnected, writtenBy, changed } = options

  // Searches all pharmacies, since a proof leads to a PC before its pharmacy is known. Device ids
  // must therefore be unique across pharmacies, which `registerWithOwner` keeps by refusing an id
  // that is already in use elsewhere.
  const find = (deviceId: string): { pharmacy: Pharmacy; pc: RegisteredPc } | null => {
    for (const pharmacy of accounts.pharmacies) {
      const pc = pharmacy.pcs.find(one => one.deviceId === deviceId)
      if (pc) return { pharmacy, pc }
    }
    return null
  }

  // A retired PC still yields its key, along with the time of its retirement. Null means that the
  // id isn't one of this pharmacy's PCs.
  const keysOf = ({ pharmacyId, pcs }: Pharmacy) => ({
    keyOf: (deviceId: string) => {
      const pc = pcs.find(one => one.deviceId === deviceId)
      return pc ? { pharmacyId, publicKey: pc.publicKey, retiredAt: pc.retirement?.retiredAt ?? null } : null
    },
  })

  /** Gives the key list a higher version, so that the PCs take it for newer than theirs. */
  const noteChange = (pharmacy: Pharmacy): void => {
    // The clock usually gives the version, but two changes in one millisecond, or a clock set
    // back, must still raise it: at version 1000 with the clock at 1000 or 400, the next is 1001.
    pharmacy.version = Math.max(word.now(), pharmacy.version + 1)
    changed(pharmacy)
  }

  const register = (pharmacy: Pharmacy, made: NewPc): RegisteredPc => {
    // A PC that is leaving still takes up a place until its retirement is signed, so a replacement
    // needs a free place of its own.
    if (pharmacy.pcs.filter(({ retirement }) => !retirement).length >= MAX_DEVICES_PER_PHARMACY)
      refuse(409, 'tooManyPcs')
    // `made` is spread after the defaults, which it may override, and before the fields that are
    // set here alone. The prefix follows from the length of the whole list, retired PCs included,
    // so a retired PC's prefix isn't given out again: after 27 PCs the next gets 27 / 26 = 1 and
    // 27 % 26 = 1, which is BB.
    const pc: RegisteredPc = {
      awaitingPickup: false,
      name: null,
      replaces: null,
      ...made,
      receiptPrefix: prefixOf(pharmacy.pcs.length),
      registeredAt: word.now(),
      lastSeenAt: null,
      leaving: null,
      retirement: null,
    }
    pharmacy.pcs.push(pc)
    noteChange(pharmacy)
    return pc
  }

  // Signs the retirement with the cloud's key. `held` names the newest entry that the cloud has
  // from the PC, or is null if it has none. The caller decides `dataLoss`: false after a completed
  // drain, true where nobody waited for one.
  const retire = (pharmacy: Pharmacy, pc: RegisteredPc, { reason, replacedBy, by }: Leaving, dataLoss: boolean) => {
    const { pharmacyId } = pharmacy
    const { deviceId } = pc
    const newest = pharmacy.log.newestOf(deviceId)
    const held: DeviceRetirement['held'] = newest ? [newest.sequence, newest.correctedTime] : null
    const statement = { pharmacyId, deviceId, retiredAt: word.now(), reason, replacedBy, held, dataLoss, by }
    pc.retirement = word.key.retirement(statement)
    // Has to follow the assignment above: `changed` leads to `keysChanged` in the sync service,
    // which ends the connections of PCs whose `retirement` is set.
    noteChange(pharmacy)
  }

  /**
   * Whether the cloud has all entries of the PC. For one that isn't connected, its signed report counts, which other PCs pass
   * on, if it was made after the PC was to leave.
   */
  const hasSentAll = (pharmacy: Pharmacy, { deviceId, awaitingPickup }: RegisteredPc, since: number): boolean => {
    // A report from before `since` may miss entries that the PC recorded later, so it doesn't
    // count: one made at 900 says nothing about a PC that was to leave at 1000.
    const report = pharmacy.log.reportOf(deviceId)
    const reported = report && report.at >= since ? report.sequence : null
    // The live count wins over the report. A live count of 0 is an answer too, which `??` keeps.
    const written = writtenBy(pharmacy, deviceId) ?? reported
    // With no count at all, the PC passes only if it never picked up its pharmacy's key. Otherwise
    // its count must be covered: 300 written with 299 held keeps it draining, 300 held lets it go,
    // and 0 written passes with nothing held.
    return written === null ? awaitingPickup : written <= (pharmacy.log.newestOf(deviceId)?.sequence ?? 0)
  }

  /** Retires the PCs that were to leave and have sent all that they recorded. */
  const retireDrained = (pharmacy: Pharmacy): void => {
    // No timer runs this. It is called from `proven`, `retireByOwner` and the owner's view of a
    // pharmacy, so a PC that has sent its last entry stays unretired until one of these comes.
    for (const pc of pharmacy.pcs) {
      if (!pc.retirement && pc.leaving && hasSentAll(pharmacy, pc, pc.leaving.since)) {
        retire(pharmacy, pc, pc.leaving, false)
      }
    }
  }

  /** The PC that has proved itself. One that is retired is told so. */
  const proven = (proof: unknown, purpose: CloudPurpose): { pharmacy: Pharmacy; pc: RegisteredPc } => {
    // The id in the proof leads to the pharmacy, and from there to the key to check against. An
    // unknown id is refused here and doesn't reach the check as a missing key.
    const keys = { keyOf: (id: string) => keysOf(find(id)?.pharmacy ?? refuse(401, 'unknownDevice')).keyOf(id) }
    const { pharmacy, pc } = find(proofs.check(proof, purpose, keys)) ?? refuse(401, 'unknownDevice')
    // Runs before the test below, so that a PC whose last entry has just arrived learns of its
    // retirement from this very request. A refused PC gets the signed statement along with the
    // refusal, and its `lastSeenAt` stays as it was.
    retireDrained(pharmacy)
    if (pc.retirement) refuse(410, 'retired', { retirement: pc.retirement })
    pc.lastSeenAt = word.now()
    return { pharmacy, pc }
  }

  // Changes nothing, so a PC whose answer was lost can be given it again. The owner's details,
  // with the PIN hash, go along until `setupApplied` marks the pharmacy as set up; from then on
  // `ownerSetup` is null.
  const bundleOf = (pharmacy: Pharmacy, pc: RegisteredPc): DeviceBundle => {
    const { owner, pharmacyId, businessId, name, town, area, phone, pharmacistRegistration } = pharmacy
    const { staffMemberId, name: ownerName, pinHash } = owner
    const { deviceId, receiptPrefix } = pc
    return {
      cloudTime: timeOf(word),
      timeKeys: word.timeKeys,
      deviceId,
      businessId,
      pharmacyId,
      receiptPrefix,
      name: pc.name,
      pharmacyKey: pharmacy.pharmacyKey,
      country: 'GH',
      pharmacy: { name, town, area, phone },
      taxRegistration: pharmacy.taxRegistration,
      ownerSetup: pharmacy.isSetUp ? null : { staffMemberId, name: ownerName, pinHash, pharmacistRegistration },
    }
  }

  const heldOf = ({ pharmacyId, log }: Pharmacy): CloudHeld => {
    // Takes the last entry of each chain. An empty chain gives `[]`, which `flatMap` drops, so
    // chains of 300, 0 and 12 entries give two heads.
    const heads = [...log.chains.values()].flatMap(chain => chain.at(-1) ?? [])
    const held = heads.map(({ deviceId, sequence, hash }): CloudHeld['heads'][number] => [deviceId, sequence, hash])
    return word.key.held({ pharmacyId, heads: word.heldHeads(held), t: word.now() })
  }

  const splitOf = ({ log }: Pharmacy, deviceId: string) => {
    const split = log.splitOf(deviceId)
    return split ? { sequence: split.sequence, how: 'conflict' as const, at: split.at } : null
  }

  const ownerPcOf = (pharmacy: Pharmacy, pc: RegisteredPc): OwnerPc => {
    const { deviceId, receiptPrefix, registeredAt, awaitingPickup, replaces } = pc
    const { log } = pharmacy
    // A name in the log goes first, then the logged name of the PC that this one replaces, and
    // last the name given at registration.
    const name = log.nameOf(deviceId) ?? (replaces === null ? null : log.nameOf(replaces)) ?? pc.name
    const split = splitOf(pharmacy, deviceId)
    return { deviceId, receiptPrefix, registeredAt, lastSeenAt: seenAt(pc), awaitingPickup, name, split }
  }

  // `lastSeenAt` isn't updated while a sync connection stays open, so a connected PC counts as
  // seen now.
  const seenAt = ({ deviceId, lastSeenAt }: RegisteredPc): number | null =>
    isConnected(deviceId) ? word.now() : lastSeenAt

  const draining = (pc: RegisteredPc, onLan = false): PcDraining => {
    const lastSeenAt = seenAt(pc)
    const heardLately = lastSeenAt !== null && word.now() - lastSeenAt < HEARD_LATELY_MS
    return { state: 'draining', reachable: onLan || heardLately, lastSeenAt }
  }

  return {
    keysOf,
    register,
    proven,
    bundleOf,
    heldOf,
    ownerPcOf,

    /** Registers a PC. If it asks again with the same key, since the answer was lost, it gets the same answer. */
    registerWithOwner: (token: string | null, body: Record<string, unknown>): DeviceBundle => {
      const pharmacy = accounts.pharmacyOf(token, body.pharmacyId)
      const publicKey = String(body.publicKey)
      // The PC isn't registered yet, so its proof is checked against the key that it brings along
      // itself.
      const deviceId = proofs.checkNew(body.proof, 'register', publicKey, pharmacy.pharmacyId)
      const known = find(deviceId)
      if (known) {
        // The answer carries the pharmacy's key, so a known id gets it again only with the same
        // pharmacy and the same public key.
        if (known.pharmacy !== pharmacy || known.pc.publicKey !== publicKey) refuse(409, 'idTaken')
        if (known.pc.retirement) refuse(410, 'retired', { retirement: known.pc.retirement })
        return bundleOf(pharmacy, known.pc)
      }
      // Null means that no replacement was asked for, undefined that the named PC isn't in this
      // pharmacy. The next line refuses the latter, along with a PC that is retired or already
      // being replaced. One that is leaving as unused has no `replacedBy` and can still be
      // replaced.
      const replaced = body.replaces === undefined ? null : pharmacy.pcs.find(pc => pc.deviceId === body.replaces)
      if (replaced === undefined || replaced?.retirement || replaced?.leaving?.replacedBy) refuse(409, 'notReplaceable')
      const pc = register(pharmacy, { deviceId, publicKey, replaces: replaced?.deviceId ?? null })
      if (replaced) {
        const by = pharmacy.owner.staffMemberId
        // Set after `register`, so that a registration refused for too many PCs leaves the old PC
        // as it was.
        replaced.leaving = { reason: 'replaced', replacedBy: deviceId, by, since: word.now() }
      }
      return bundleOf(pharmacy, pc)
    },

    bundle: (proof: unknown): DeviceBundle => {
      const { pharmacy, pc } = proven(proof, 'bundle')
      return bundleOf(pharmacy, pc)
    },

    keys: (proof: unknown): DeviceKeyList => {
      const { pharmacy } = proven(proof, 'keys')
      const { pharmacyId, version } = pharmacy
      // Retired PCs stay in the list with their signed retirement, which the receiving PCs can
      // verify for themselves.
      const keys = pharmacy.pcs.map(({ deviceId, publicKey, receiptPrefix, retirement }) => ({
        deviceId,
        pharmacyId,
        publicKey,
        receiptPrefix,
        retirement,
        split: splitOf(pharmacy, deviceId),
        retiredAt: retirement ? new Date(retirement.retiredAt).toISOString() : null,
      }))
      return { cloudTime: timeOf(word), timeKeys: word.timeKeys, version, keys, held: heldOf(pharmacy) }
    },

    setupApplied: (proof: unknown): SetupApplied => {
      const { pharmacy } = proven(proof, 'setupApplied')
      // From here on `bundleOf` leaves out the owner's setup, and the PIN hash is no longer
      // needed. A repeated call changes nothing more.
      pharmacy.isSetUp = true
      pharmacy.owner.pinHash = null
      return { cloudTime: timeOf(word) }
    },

    replace: ({ proof, retireNow, onLan }: Record<string, unknown>): ReplaceStatus => {
      const { pharmacy, pc } = proven(proof, 'replace')
      const cloudTime = timeOf(word)
      // `proven` has already retired the old PC if it was drained, so one that is still leaving
      // here has entries that the cloud can't account for. Retiring it now is therefore signed
      // with `dataLoss` true.
      const replaced = pharmacy.pcs.find(({ deviceId }) => deviceId === pc.replaces)
      if (!replaced) return { state: 'none', cloudTime }
      if (!replaced.retirement && replaced.leaving && retireNow === true) {
        retire(pharmacy, replaced, replaced.leaving, true)
      }
      const { retirement } = replaced
      return retirement
        ? { state: 'retired', retirement, cloudTime }
        : { ...draining(replaced, onLan === true), cloudTime }
    },

    /** A lost or stolen PC is retired at once. One that is put away first sends what it holds. */
    retireByOwner: (
      token: string | null,
      pharmacyId: string,
      deviceId: string,
      { reason, retireNow }: Record<string, unknown>,
    ): PcRetired | PcDraining => {
      const pharmacy = accounts.pharmacyOf(token, pharmacyId)
      const pc = pharmacy.pcs.find(one => one.deviceId === deviceId) ?? refuse(404, 'unknownDevice')
      if (reason !== 'lost' && reason !== 'stolen' && reason !== 'unused') return refuse(400, 'unknownReason')
      const leaving: Leaving = { reason, replacedBy: null, by: pharmacy.owner.staffMemberId }
      if (!pc.retirement && reason === 'unused' && retireNow !== true) {
        // Keeps an earlier mark, also one set by a replacement. Asking again thus doesn't move
        // `since`, which would make reports that already count too old.
        pc.leaving ??= { ...leaving, since: word.now() }
        retireDrained(pharmacy)
      } else if (!pc.retirement) retire(pharmacy, pc, leaving, true)
      // A PC that was retired before gets its existing statement back, whatever reason is given
      // this time.
      return pc.retirement ? { state: 'retired', retirement: pc.retirement } : draining(pc)
    },

    // Drained PCs are retired before the lists are made, so they are missing from `pcs` but remain
    // in `allPcs`, marked as retired.
    pharmacy: (token: string | null, pharmacyId: string): OwnerPharmacyDetail => {
      const pharmacy = accounts.pharmacyOf(token, pharmacyId)
      retireDrained(pharmacy)
      const { name, town, region, area, businessId, businessName, owner, pcs } = pharmacy
      const { staffMemberId, name: ownerName } = owner
      return {
        pharmacyId,
        name,
        town,
        region,
        area,
        asOf: null,
        unseen: null,
        checkedAt: word.now(),
        businessId,
        businessName,
        staff: [{ staffMemberId, name: ownerName }],
        pcs: pcs.filter(pc => !pc.retirement).map(pc => ownerPcOf(pharmacy, pc)),
        allPcs: pcs.map(({ deviceId, receiptPrefix, retirement }) => ({
          deviceId,
          receiptPrefix,
          retired: retirement !== null,
        })),
      }
    },
  }
}
