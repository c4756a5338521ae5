/**
 * Setting this PC up: the one place that knows how far it has come, and decides what a call of the page does.
 *
 * 1. One step runs at a time; another that comes meanwhile is refused. On a PC that is ready every step is.
 * 2. What this PC is about to become is kept in its sealed file before the cloud is asked for it. Each step, and each
 *    start of the program, looks there first and finishes what was begun: so nothing depends on an answer that got lost.
 * 3. In the file a code or a registration may give way to another. A device never does: one that was retired is put aside.
 * 4. The owner's sign-in is kept in memory while they choose, and signed out once it is of no more use.
 */

import { addedPharmacyOf, CloudClient, isSignedIn, SetupError } from '@corvessa/cloud'
import { isText } from '@corvessa/domain-core/signed'
import type { DeviceSecrets } from '../../shared/device-secrets.ts'
import type {
  DeviceAnswer,
  DeviceCall,
  DeviceStatus,
  ListedPc,
  OwnerBusiness,
  SetupFailure,
} from '../../shared/device-setup.ts'
import { failureName } from '../../shared/failure-name.ts'
import { businessesOf } from '../../shared/owner-businesses.ts'
import type { MayLeave } from '../../shared/retirements.ts'
import {
  type PendingPairing,
  type PendingRegistration,
  readSealedDevice,
  type SealedDevice,
  writeSealedDevice,
} from '../sealed-device.ts'
import type { TextSealer } from '../sealed-file.ts'
import { hasLeftPc, leaveEarlierPc, makeRoomFor } from './earlier-pc.ts'
import { isOwnerOf, listedPcs, suggestedReplacement } from './owner-choices.ts'
import { askPairingCode, cancelPairing, checkPairing } from './pairing.ts'
import { newPendingPairing, registerDevice, resumeRegistration } from './registration.ts'

type Ready = Extract<DeviceStatus, { kind: 'ready' }>
/** A step is finished by the page's next call, or by the next start of the program. */
type Occasion = DeviceCall['kind'] | 'start'
type CallOf<Kind extends DeviceCall['kind']> = Extract<DeviceCall, { kind: Kind }>

export interface DeviceSetupDeps {
  /** The file that says what this PC is, or is about to become. */
  file: string
  sealer: TextSealer
  /** The address of the cloud where a new PC registers. */
  cloudUrl: string
  /** Whether this run offers pairing codes. */
  codes: boolean
  /** Starts the writer. Resolves once it has opened the records. */
  openDevice(secrets: DeviceSecrets, opening: Opening): Promise<Ready>
  /** Called when the Owner has proved who they are, before they choose a PIN. */
  onOwnerVerified(): void
  mayLeave(isOwner: boolean): Promise<MayLeave>
  /** Ends the program, which then starts again. */
  startAgain(): void
}

interface Opening {
  /** The owner has just proved who they are, by setting this PC up. */
  ownerVerified: boolean
  /** The Owner has chosen their PIN. */
  firstSetupDone(): void
}

interface OwnerSession {
  token: string
  pharmacyIds: string[]
  businesses: OwnerBusiness[]
  choosing: { pharmacyId: string; pcs: ListedPc[] } | null
}

export type DeviceSetup = ReturnType<typeof openDeviceSetup>

export const openDeviceSetup = (deps: DeviceSetupDeps) => {
  const { file, sealer, cloudUrl, codes, openDevice, onOwnerVerified } = deps
  const cloud = new CloudClient({ baseUrl: cloudUrl })
  const unregistered: DeviceStatus = { kind: 'unregistered', codes, wasPc: hasLeftPc(file) }
  let status: DeviceStatus = unregistered
  let device: DeviceSecrets | null = null
  let session: OwnerSession | null = null
  let isBusy = false

  const keep = (sealed: SealedDevice): void => {
    try {
      if ('device' in sealed) makeRoomFor(sealed.device.identity.pharmacyId, file)
      writeSealedDevice(file, sealer, sealed)
    } catch (error) {
      console.error("main: couldn't keep how far this PC is set up", failureName(error))
      throw new SetupError({ code: 'internal' })
    }
  }

  const standAt = (next: DeviceStatus): DeviceAnswer => {
    status = next
    return { ok: true, status }
  }

  /** Signs the owner out of the cloud, without waiting for its answer. */
  const forget = (): void => {
    if (session) void cloud.signOut(session.token).catch(() => {})
    session = null
  }

  const remember = (token: string): OwnerSession => {
    forget()
    session = { token, pharmacyIds: [], businesses: [], choosing: null }
    return session
  }

  const firstSetupDone = (): void => {
    if (status.kind === 'ready') status = { ...status, ownerToSetUp: null }
  }

  const open = async (secrets: DeviceSecrets, ownerVerified = false): Promise<DeviceAnswer> => {
    forget()
    const ready = await openDevice(secrets, { ownerVerified, firstSetupDone })
    device = secrets
    return standAt(ready)
  }

  const become = (secrets: DeviceSecrets, ownerVerified = false): Promise<DeviceAnswer> => {
    keep({ device: secrets })
    return open(secrets, ownerVerified)
  }

  /** Finishes what the sealed file says was begun. Null when nothing was begun, or it came to nothing. */
  const finishBegun = async (begun: SealedDevice | null, kind: Occasion): Promise<DeviceAnswer | null> => {
    if (!begun) return null
    if ('device' in begun) return open(begun.device)
    if ('pairing' in begun) return finishPairing(begun.pairing, kind)
    const secrets = await resumeRegistration(new CloudClient({ baseUrl: begun.pending.cloudUrl }), begun.pending)
    return secrets && become(secrets)
  }

  const finishPairing = async (pairing: PendingPairing, kind: Occasion) => {
    const itsCloud = new CloudClient({ baseUrl: pairing.cloudUrl })
    /** The PC was approved, and retired before it was set up. Its key is of no use any more, so it gets a new one. */
    const unlessRetired = (error: unknown): 'gone' => {
      if (!(error instanceof SetupError && error.failure.code === 'retired')) throw error
      keep({ pairing: newPendingPairing(pairing.cloudUrl) })
      return 'gone'
    }
    if (!['start', 'askCode', 'checkCode'].includes(kind)) {
      await cancelPairing(itsCloud, pairing).catch(unlessRetired)
      return null
    }
    const found = await checkPairing(itsCloud, pairing).catch(unlessRetired)
    if (typeof found === 'object') return become(found)
    if (kind !== 'checkCode') return null
    return standAt(found === 'gone' && status.kind === 'pairing' ? { kind: 'pairing', code: null } : status)
  }

  /**
   * The id and key with which this PC asked for a code. They are used again, since that code may have been approved already.
   */
  const pairingHere = (): PendingPairing | null => {
    const begun = readSealedDevice(file, sealer)
    return begun && 'pairing' in begun && begun.pairing.cloudUrl === cloudUrl ? begun.pairing : null
  }

  /** Registers this PC in the pharmacy. The owner is signed out at the end, also after a failure. */
  const register = async (
    { token }: OwnerSession,
    pharmacyId: string,
    how: Pick<PendingRegistration, 'replacing' | 'name'> = {},
  ): Promise<DeviceAnswer> => {
    try {
      const pending = { ...(pairingHere() ?? newPendingPairing(cloudUrl)), pharmacyId, ...how }
      keep({ pending })
      return await become(await registerDevice(cloud, token, pending), true)
    } finally {
      forget()
    }
  }

  const choose = async (owner: OwnerSession, pharmacyId: string): Promise<DeviceAnswer> => {
    const detail = await cloud.pharmacy(owner.token, pharmacyId)
    const thisPc = pairingHere()?.deviceId // on the list when its code was approved just before
    const pcs = listedPcs(detail).filter(({ deviceId }) => deviceId !== thisPc)
    if (pcs.length === 0) return register(owner, pharmacyId)
    const checkedAt = Number.isSafeInteger(detail.checkedAt) ? Number(detail.checkedAt) : Date.now()
    owner.choosing = { pharmacyId, pcs }
    const suggested = suggestedReplacement(pcs, checkedAt)
    return standAt({ kind: 'replaceOrAdd', pcs, suggested, checkedAt, businesses: owner.businesses })
  }

  const signIn = async ({ email, password }: CallOf<'signIn'>): Promise<DeviceAnswer> => {
    if (!isText(email) || !isText(password)) return failed('wrongPassword')
    const owner = remember(await cloud.signIn(email, password))
    const pharmacies = await cloud.pharmacies(owner.token)
    owner.pharmacyIds = pharmacies.map(({ pharmacyId }) => pharmacyId)
    owner.businesses = businessesOf(pharmacies)
    const [first, second] = owner.pharmacyIds
    if (first === undefined) {
      forget()
      return failed('noPharmacy')
    }
    return second === undefined ? choose(owner, first) : { ok: true, status: { kind: 'choosePharmacy' }, pharmacies }
  }

  const addPharmacy = async ({ businessId, form }: CallOf<'addPharmacy'>): Promise<DeviceAnswer> => {
    if (!session?.businesses.some(business => business.businessId === businessId)) return failed('refused')
    const added = addedPharmacyOf(await cloud.addPharmacy(session.token, businessId, form))
    if (!added) return failed('internal')
    session.pharmacyIds.push(added.pharmacyId)
    return { ok: true, status: { kind: 'pharmacyAdded' }, added }
  }

  const replaceOrAdd = async ({ replaces, name }: CallOf<'replaceOrAdd'>): Promise<DeviceAnswer> => {
    if (!session?.choosing) return failed('refused')
    const { pharmacyId, pcs } = session.choosing
    if (replaces === null) return register(session, pharmacyId, name === undefined ? {} : { name })
    const replaced = pcs.find(({ deviceId }) => deviceId === replaces)
    if (!replaced) return failed('refused')
    const { lastSeenAt: _, ...replacing } = replaced
    return register(session, pharmacyId, { replacing })
  }

  const askCode = async (): Promise<DeviceAnswer> => {
    if (!codes) return failed('refused')
    const pairing = pairingHere() ?? newPendingPairing(cloudUrl)
    keep({ pairing })
    return standAt({ kind: 'pairing', code: await askPairingCode(cloud, pairing) })
  }

  const step = async (call: DeviceCall): Promise<DeviceAnswer> => {
    const begun = readSealedDevice(file, sealer)
    if (call.kind === 'leaveCode' || call.kind === 'leaveReplace') {
      // Going back works without the cloud too.
      const ready = await finishBegun(begun, call.kind).catch(onlyFailures)
      forget()
      return ready ?? standAt(unregistered)
    }
    const ready = await finishBegun(begun, call.kind)
    if (ready) return ready
    switch (call.kind) {
      case 'signUp': {
        const owner = await cloud.signUp(call.form)
        return isSignedIn(owner) ? register(remember(owner.token), owner.pharmacyId) : failed('internal')
      }
      case 'signIn':
        return signIn(call).catch((error: unknown) => {
          forget()
          throw error
        })
      case 'choosePharmacy':
        return session?.pharmacyIds.includes(call.pharmacyId) ? choose(session, call.pharmacyId) : failed('refused')
      case 'addPharmacy':
        return addPharmacy(call)
      case 'replaceOrAdd':
        return replaceOrAdd(call)
      case 'askCode':
        return askCode()
      case 'checkCode':
        return standAt(unregistered)
      default:
        return failed('refused')
    }
  }

  /** Fails unless this is an Owner's sign-in with the cloud at which this PC is registered. */
  const requireItsOwner = async ({ email, password }: { email: string; password: string }): Promise<void> => {
    if (!device?.registered) throw new SetupError({ code: 'refused' })
    if (!isText(email) || !isText(password)) throw new SetupError({ code: 'wrongPassword' })
    const itsCloud = new CloudClient({ baseUrl: device.registered.cloudUrl })
    const isOwner = await isOwnerOf(itsCloud, { email, password, pharmacyId: device.identity.pharmacyId })
    if (!isOwner) throw new SetupError({ code: 'refused' })
  }

  const verifyOwner = async (owner: CallOf<'verifyOwner'>): Promise<DeviceAnswer> => {
    if (status.kind !== 'ready' || !status.ownerToSetUp?.signInFirst) return failed('refused')
    await requireItsOwner(owner)
    onOwnerVerified()
    return standAt({ ...status, ownerToSetUp: { ...status.ownerToSetUp, signInFirst: false } })
  }

  /**
   * Has the program start again as a new PC. It answers only when that is refused: until the program has ended, no other step
   * may begin.
   */
  const setUpAfresh = async ({ owner }: CallOf<'setUpAfresh'>): Promise<DeviceAnswer> => {
    if (owner) await requireItsOwner(owner)
    const may = await deps.mayLeave(owner !== undefined)
    if (!device || may === 'no') return failed('refused')
    leaveEarlierPc(file, device.identity, may)
    deps.startAgain()
    return new Promise(() => {})
  }

  const work = (call: DeviceCall): Promise<DeviceAnswer> => {
    if (call.kind === 'verifyOwner') return verifyOwner(call)
    return call.kind === 'setUpAfresh' ? setUpAfresh(call) : step(call)
  }

  return {
    /** Finishes what an earlier run began, if it can. Fails at once when this PC's file can't be read. */
    start: (withoutCloud: (() => DeviceSecrets) | null): Promise<void> => {
      const begun = readSealedDevice(file, sealer)
      return finishBegun(begun, 'start')
        .catch(onlyFailures)
        .then(async ready => {
          if (!ready && withoutCloud) await open(withoutCloud())
        })
    },

    answer: async (call: DeviceCall): Promise<DeviceAnswer> => {
      if (call.kind === 'status') return { ok: true, status }
      const isCheck = call.kind === 'verifyOwner'
      if (isBusy || (status.kind === 'ready') !== (isCheck || call.kind === 'setUpAfresh')) return failed('refused')
      isBusy = true
      try {
        return await work(call)
      } catch (error) {
        if (error instanceof SetupError) return { ok: false, failure: error.failure }
        const what = isCheck ? 'checking the Owner' : 'setting this PC up'
        console.error(`main: ${what} failed`, failureName(error))
        return failed('internal')
      } finally {
        isBusy = false
      }
    },
  }
}

const failed = (code: SetupFailure['code']): DeviceAnswer => ({ ok: false, failure: { code } })

/** Drops a refusal or silence of the cloud, which can be tried again later. Other errors are thrown. */
const onlyFailures = (error: unknown): null => {
  if (error instanceof SetupError) return null
  throw error
}
