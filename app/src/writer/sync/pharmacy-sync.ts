/**
 * How this PC works with the pharmacy's others: it exchanges entries with them, keeps the list of those that may take part,
 * and knows which is the Main PC. When main starts the LAN process anew, `attachLan` gets the new port.
 */

import { CLOUD_NODE } from '@corvessa/cloud'
import type { Core } from '@corvessa/domain-core'
import { isWhole } from '@corvessa/domain-core/signed'
import type { Port } from '@corvessa/shell/child'
import {
  catalogueRelay,
  contributionsRelay,
  type DeviceKey,
  ed25519Verifier,
  type HeldKeys,
  heldOf,
  isCloudHeld,
  ownerMarkSink,
  type TimeKey,
  verifyCloudHeld,
} from '@corvessa/sync'
import type { DeviceSecrets } from '../../shared/device-secrets.ts'
import { failureName } from '../../shared/failure-name.ts'
import type { LanToWriter, WriterToLan } from '../../shared/lan-port.ts'
import type { SplitReport } from '../../shared/writer-messages.ts'
import { openBackupWatch } from '../backups/backup-watch.ts'
import type { DeviceClock, LanRole } from '../clock/device-clock.ts'
import type { OwnChain } from '../own-chain/own-chain.ts'
import { relayTellingChain, watchedLog } from '../own-chain/watched-log.ts'
import { copyBetweenParts } from '../quiet-copying.ts'
import { openCloudLink } from './cloud-link.ts'
import { openDeviceSync } from './device-sync.ts'
import { openJoining } from './joining.ts'
import { withAloneCap } from './lan-role.ts'
import { pacedLog } from './paced-log.ts'
import { openWaits, steadyClock } from './waits.ts'
import { ALONE_AFTER_MS, openWriterLan, type WriterLan } from './writer-lan.ts'

export interface PharmacySyncDeps {
  core: Core
  secrets: DeviceSecrets
  /** The cloud service's address. */
  cloudUrl: string
  country: string
  lanKeys: HeldKeys
  cloudKeys: { timeKeys(): readonly TimeKey[] }
  clock: DeviceClock
  ownChain: OwnChain
  /** The file with the cloud's newest word of which entries it has. */
  cloudHeldFile: string
  /** Whether a LAN process runs beside the writer. */
  lanSync: boolean
  /** Called when the cloud may know PCs that this one doesn't. */
  onCloudWanted(): void
  /** Moves what was written from SQLite's write-ahead log into the database itself. */
  copyLog(): void
  /** Looks whether entries that came in say that this PC itself was retired. */
  checkRetired(): Promise<void>
}

const MAIN_PC_EVERY_MS = 15_000

export type PharmacySync = Awaited<ReturnType<typeof openPharmacySync>>

export const openPharmacySync = async (deps: PharmacySyncDeps) => {
  const { core, secrets, cloudUrl, lanKeys, country, cloudKeys, clock, ownChain, cloudHeldFile, lanSync } = deps
  const { id, pharmacyId, businessId } = secrets.identity
  const waits = openWaits(steadyClock)
  const believed = { timeKeys: cloudKeys.timeKeys, verifier: ed25519Verifier }

  const cloudsWord = { pharmacyId, deviceId: id, timeKeys: cloudKeys.timeKeys, now: clock.correctedNow }
  const backupWatch = openBackupWatch({ ...cloudsWord, core, file: cloudHeldFile })
  /** The cloud's word from an earlier run may show that this PC's data has been replaced by an older copy since. */
  const tellChainOfKept = async (): Promise<void> => {
    const kept = backupWatch.relay.latest()
    if (kept) await ownChain.cloudSaid(heldOf(kept, id), false).catch(uncheckedChain)
  }

  /** Records that a PC made two different entries at one place. For this PC itself `ownChain` does that. */
  const noteSplit = (deviceId: string | null, sequence: number | null): void => {
    if (deviceId === null || deviceId === id) return
    core
      .noteChainSplit({ deviceId, sequence, how: 'conflict' })
      .catch(error => console.error("writer: couldn't record a PC's split records", failureName(error)))
  }

  const store = watchedLog(core.log, ownChain, {
    received: () => void lookAtPcs(),
    notKept: error => joining.keepingFailed(error),
    split: ({ deviceId, sequence }) => noteSplit(deviceId, sequence),
  })

  const sync = openDeviceSync({
    secrets,
    lanKeys,
    now: clock.correctedNow,
    time: clock.sessionTime,
    store: pacedLog(store, copyBetweenParts(deps.copyLog)),
    onUnknownPc: deps.onCloudWanted,
    cloudHeld: relayTellingChain(backupWatch.relay, ownChain, cloudsWord),
    ownerMarks: ownerMarkSink({ ...cloudsWord, core }),
    ownChain: {
      heard: (peer, sequence) => {
        ownChain.heard(peer, sequence, peer === CLOUD_NODE).catch(uncheckedChain)
      },
      delivered: ownChain.delivered,
      left: ownChain.left,
    },
    catalogue: catalogueRelay(core.catalogueCopies, {
      ...believed,
      country,
      onLoaded: ({ serial }) => console.log(`writer: Master Catalogue copy ${serial} loaded`),
    }),
    contributions: contributionsRelay(core.contributionPages, { ...believed, business: businessId }),
  })

  const joining = openJoining({
    core,
    clock: steadyClock,
    heldByOthers: () =>
      sync.node
        .connectedPeers()
        .flatMap(peer => [...(sync.node.confirmedBy(peer) ?? [])])
        // Of a PC that nobody registered no entry is ever taken.
        .filter(([deviceId]) => sync.keys.entries.keyOf(deviceId) !== null),
  })

  const cloud = openCloudLink({
    cloudUrl,
    deviceId: id,
    pharmacyId,
    node: sync.node,
    sign: sync.signer.sign,
    timeKeys: cloudKeys.timeKeys,
    onTime: clock.fromCloud,
    // This PC may have been retired: then what it sells would reach nobody.
    onRefused: deps.onCloudWanted,
    hubBacksUp: backupWatch.backedUpThroughHub,
    onState: state => console.log(`writer: cloud sync ${state}`),
  })

  let lan: WriterLan | null = null
  let mainPc: string | null = null
  let isStopped = false
  const role = withAloneCap((next: LanRole) => {
    if (isStopped) return // a PC that is closed takes no other time for it
    clock.setRole(next)
    cloud.roleChanged(next)
  })

  const keysChanged = (list: readonly DeviceKey[], version: number): void => {
    if (sync.keysChanged(list, version)) lan?.keysChanged()
  }

  /** Marks PCs as retired that the log knows to be, though the key list doesn't say so yet. */
  const turnAwayRetired = async (): Promise<void> => {
    const retiredAt = new Map((await core.retiredDevices()).map(pc => [pc.deviceId, pc.retiredAt]))
    const { keys, version } = sync.keys.held
    const marked = keys.map(key => {
      const at = retiredAt.get(key.deviceId)
      if (at === undefined || key.retiredAt !== null || key.deviceId === id) return key
      return { ...key, retiredAt: new Date(at).toISOString() }
    })
    if (marked.some((key, index) => key !== keys[index])) keysChanged(marked, version)
  }

  const readPcs = async (): Promise<void> => {
    await deps.checkRetired().catch(error => console.error("writer: couldn't see if it is retired", failureName(error)))
    await turnAwayRetired().catch(error => console.error("writer: couldn't turn away retired PCs", failureName(error)))
    const settings = await core.query({ type: 'pharmacySettings' })
    if (settings.mainPc === mainPc) return
    mainPc = settings.mainPc
    lan?.mainPcChanged()
  }

  let looking: Promise<void> | null = null
  let isAskedAgain = false
  /** To be called whenever entries were recorded or came in. Calls during a look lead to one more look. */
  const lookAtPcs = (): Promise<void> => {
    isAskedAgain = true
    looking ??= (async () => {
      while (isAskedAgain && !isStopped) {
        isAskedAgain = false
        await readPcs().catch(error => console.error("writer: couldn't read the Main PC", error))
      }
      looking = null
    })()
    return looking
  }

  if (!lanSync) role.set('alone')
  await tellChainOfKept()
  await lookAtPcs()
  waits.every(MAIN_PC_EVERY_MS, () => void lookAtPcs())
  waits.after(ALONE_AFTER_MS, () => {
    if (!lan) role.set('alone')
  })

  return {
    /** The log, for all that comes from outside. */
    store,
    keys: sync.keys,
    isMerging: (): boolean => sync.node.merging || joining.isBusy(),
    joining: joining.view,
    arriving: joining.arriving,
    connectedPeers: sync.node.connectedPeers,
    tooLarge: sync.node.tooLarge,
    backupWatch,
    /** Answers whether the cloud was reached. */
    tryCloud: cloud.tryNow,

    keysChanged: (list: readonly DeviceKey[], version: number): void => {
      keysChanged(list, version)
      backupWatch.keysChanged()
      cloud.keysChanged()
      void tellChainOfKept()
    },

    /**
     * The cloud's word that main got with the keys: how many entries of each PC it has, and which PCs made two different
     * entries at one place.
     */
    cloudSaid: async (held: unknown, reports: readonly SplitReport[]): Promise<void> => {
      const splits = reports
        .filter(({ how }) => how === 'conflict')
        .map(({ deviceId, sequence }) => ({ deviceId, at: isWhole(sequence) ? sequence : null }))
      const own = splits.find(({ deviceId }) => deviceId === id)
      ownChain.cloudSplit(own ? own.at : false)
      for (const { deviceId, at } of splits) noteSplit(deviceId, at)
      if (!isCloudHeld(held) || held.pharmacyId !== pharmacyId) return
      if (!verifyCloudHeld(held, cloudKeys.timeKeys(), ed25519Verifier)) return
      if (backupWatch.relay.heard(held, CLOUD_NODE)) sync.node.shareCloudHeld(held)
      await ownChain.cloudSaid(heldOf(held, id), true)
    },

    /** To be called when this PC has recorded something. */
    wrote: (): void => {
      void sync.node.changed()
      void lookAtPcs()
    },

    attachLan: async (port: Port<WriterToLan, LanToWriter>): Promise<void> => {
      if (isStopped) return port.close()
      const before = lan
      lan = openWriterLan({
        deviceId: id,
        pharmacyId,
        sync,
        port,
        mainPc: () => mainPc,
        onRole: role.set,
        onHub: hub => {
          const name = hub === id ? 'this PC' : hub
          console.log(name === null ? 'writer: syncing alone on the LAN' : `writer: LAN sync through ${name}`)
        },
      })
      await before?.close()
    },

    close: async (): Promise<void> => {
      isStopped = true
      waits.cancelAll()
      role.stop()
      cloud.close()
      // First, since it may take minutes to work the records out, and sync waits for that.
      await joining.close()
      await lan?.close()
      await sync.node.idle()
      await looking
      await backupWatch.close()
    },
  }
}

/** No harm is done: `ownChain` keeps what it was told, and looks again at the next occasion. */
const uncheckedChain = (error: unknown): void =>
  console.error("writer: couldn't check this PC's chain", failureName(error))
