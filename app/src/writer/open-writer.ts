/**
 * Opens the pharmacy's records on this PC, and puts together what the writer does around them: for the page, and on a
 * registered PC with the other PCs and the cloud.
 */

import { createHash, createPrivateKey, randomUUIDv7, sign } from 'node:crypto'
import path from 'node:path'
import { ghanaCatalogueFixture, ghanaCountryPack } from '@corvessa/country-pack-ghana'
import {
  type Core,
  type CoreDeps,
  nextTurn,
  openDomainCore,
  reusingStatements,
  sqliteDialect,
  tellingFailures,
} from '@corvessa/domain-core'
import type { DeviceKey, HeldKeys, TimeKey } from '@corvessa/sync'
import { Kysely } from 'kysely'
import type { DeviceSecrets } from '../shared/device-secrets.ts'
import { failureName } from '../shared/failure-name.ts'
import type { MayLeave } from '../shared/retirements.ts'
import type { UpdateCloseAnswer, UpdateMoment } from '../shared/updates.ts'
import type { FileKind, SplitReport } from '../shared/writer-messages.ts'
import { openBackups } from './backups/backups.ts'
import type { ClockChange } from './clock/device-clock.ts'
import { openPcClock } from './clock/pc-clock.ts'
import type { Demo } from './demo/demos.ts'
import { openDrafts } from './drafts.ts'
import { openExports } from './exports/exports.ts'
import { openFirstSetup } from './first-setup.ts'
import { openRecordsHere } from './found-records.ts'
import { openHardware } from './hardware/hardware.ts'
import { type HardwarePorts, noHardware } from './hardware/hardware-ports.ts'
import { mendRecords, noteDamage, refuseLostEntries } from './mended-records.ts'
import { openOpeningImport } from './opening-import/opening-import.ts'
import { readWorkbook } from './opening-import/read-workbook.ts'
import type { OwnChain } from './own-chain/own-chain.ts'
import { watchOwnChain } from './own-chain/watch-own-chain.ts'
import { openTurn } from './pace.ts'
import { openPageRequests } from './page-requests.ts'
import { openPcList } from './pc-list.ts'
import { scryptPinHasher } from './pin-hashing.ts'
import { dropNeedless } from './put-aside.ts'
import { copyLog, copyWhenQuiet } from './quiet-copying.ts'
import { openOwnRetirement } from './retirements/own-retirement.ts'
import { openRetirements, type Retirements } from './retirements/retirements.ts'
import { openCloudKeys } from './sync/cloud-keys.ts'
import { openPharmacySync, type PharmacySync } from './sync/pharmacy-sync.ts'
import { watchRequests } from './update/requests-in-progress.ts'
import { openUpdates } from './update/updates.ts'

/** Reading ahead can wait, since somebody has to sign in first. */
const READ_AHEAD_AFTER_MS = 5000

export interface WriterDeps {
  /** The database. The writer's other files lie beside it. */
  file: string
  secrets: DeviceSecrets
  /** The printer and the drawer. Left out where there is no counter, as in tests. */
  hardware?: HardwarePorts
  /** Asks the user for a file; null when they choose none. */
  pickFile?(mode: 'open' | 'save', name: string, file: FileKind): Promise<string | null>
  /** Whether the Owner has signed in with their cloud password on this PC in this run. */
  ownerVerified: boolean
  onFirstSetupDone(): void
  noteWorkedOut?: CoreDeps['noteWorkedOut']
  /** Called when somebody wants to install the update that is ready. */
  onUpdateNow?(): void
  /** Called when main should ask the cloud for its newest answer. */
  onCloudWanted?(): void
  /** The file in which a registered PC marks how far its own chain has come. It lies outside the data folder. */
  chainMarkFile: string
  /** The pharmacy's key list, for a registered PC. Without it there is nobody to sync with. */
  lanKeys: HeldKeys | null
  /** Whether a LAN process runs beside the writer. */
  lanSync: boolean
  /** The clock and the time keys of a made-up pharmacy, on a PC that isn't registered. */
  demo?: Pick<Demo, 'clock' | 'timeKeys'> | null
}

export type Writer = Awaited<ReturnType<typeof openWriter>>

export const openWriter = async (deps: WriterDeps) => {
  const { file, secrets, hardware = noHardware(), ownerVerified, onFirstSetupDone, lanSync } = deps
  const { pickFile = async () => null, onUpdateNow = () => {}, onCloudWanted = () => {} } = deps
  const { identity, registered } = secrets
  const lanKeys = registered ? deps.lanKeys : null
  const demo = registered ? null : deps.demo
  const beside = (name: string) => path.join(path.dirname(file), name)
  const opened = Promise.withResolvers<Core>()
  const cloudKeys = openCloudKeys(lanKeys)
  if (demo) cloudKeys.learn(demo.timeKeys)
  const pcClock = demo?.clock
    ? null
    : openPcClock(beside('clock.json'), {
        provenTime: cloudKeys.provenTime,
        changed: notingClockChanges(opened.promise),
        role: lanKeys && lanSync ? 'undecided' : 'alone',
      })
  const clock = pcClock ?? demo!.clock!
  await mendRecords(deps)
  const database = openRecordsHere(file, secrets.databaseKey)
  copyWhenQuiet(database)
  // Whoever asked: when sync or a backup meets damage, nobody at the counter sees it.
  const connection = tellingFailures(database, error => noteDamage(file, error, 'canSell'))
  const db: CoreDeps['db'] = new Kysely({ dialect: sqliteDialect(reusingStatements(connection)) })
  let ownChain: OwnChain | null = null
  let sync: PharmacySync | null = null
  let retirements: Retirements | null = null
  const ownRetirement = openOwnRetirement(beside('own-retirement.json'), identity.id)
  /**
   * This PC's own chain, which keeps it from recording while it waits for lost entries. Null once it is retired: they don't
   * come back any more, and its Owner must be able to sign in.
   */
  const chainToHeed = () => (ownRetirement.now() ? null : ownChain)
  try {
    refuseLostEntries(database)
    const signingKey = createPrivateKey(secrets.signingKey)
    const core = await openDomainCore({
      db,
      clock,
      // These ids begin with the time, so rows that are recorded together lie together. With others, each would write a page.
      ids: { next: randomUUIDv7 },
      signer: { sign: text => sign(null, Buffer.from(text), signingKey).toString('base64') },
      hasher: { hash: text => createHash('sha256').update(text).digest('hex') },
      pins: scryptPinHasher,
      countryPack: ghanaCountryPack,
      device: identity,
      timeProofs: cloudKeys,
      openTurn,
      noteWorkedOut: deps.noteWorkedOut,
      ownEntries: {
        ready: async () => chainToHeed()?.ready(),
        check: () => chainToHeed()?.check(),
        written: sequence => {
          ownChain?.wrote(sequence)
          sync?.wrote()
        },
      },
    })
    await core.log.takeUpLeft().catch(error => {
      console.error("writer: couldn't take up waiting entries", failureName(error))
    })
    if (registered) ownChain = await watchOwnChain(core, secrets, deps.chainMarkFile)
    await core.loadMasterCatalogue(ghanaCatalogueFixture)
    await core.reattest()
    const firstSetup = await openFirstSetup({ core, registered, ownerVerified, onDone: onFirstSetupDone })
    if (registered) {
      retirements = openRetirements({
        core,
        secrets,
        cloudUrl: registered.cloudUrl,
        own: ownRetirement,
        timeKeys: cloudKeys.timeKeys,
        onLan: deviceId => sync?.connectedPeers().includes(deviceId) ?? false,
      })
    }
    if (registered && retirements && ownChain && lanKeys && pcClock) {
      sync = await openPharmacySync({
        core,
        secrets,
        lanKeys,
        cloudKeys,
        clock: pcClock,
        ownChain,
        lanSync,
        onCloudWanted,
        checkRetired: retirements.checkOwn,
        copyLog: () => copyLog(database),
        cloudUrl: registered.cloudUrl,
        cloudHeldFile: beside('cloud-held.json'),
        country: ghanaCountryPack.countryCode,
      })
    }
    opened.resolve(core)

    const givenName = registered?.replacing?.name ?? registered?.name
    if (givenName !== undefined) {
      core.recordGivenName(givenName).catch(error => {
        console.error("writer: couldn't record this PC's name", failureName(error))
      })
    }
    const pcList = openPcList({ core, registered: registered !== undefined, now: clock.correctedNow, sync })
    const areWhole = async () =>
      !['behind', 'split'].includes(ownChain?.view().state ?? 'ok') && !(await ownRetirement.isOlderCopy(core.log))
    const backups = openBackups({
      core,
      secrets,
      sync,
      ownRetirement,
      areWhole,
      beside,
      now: clock.correctedNow,
      pickFile,
      copyLog: () => copyLog(database),
    })
    const exports = openExports({
      core,
      countryPack: ghanaCountryPack,
      pickFile: name => pickFile('save', name, 'csv'),
    })
    const openingImport = openOpeningImport({
      core,
      ownRetirement,
      currency: ghanaCountryPack.currency.code,
      readWorkbook,
      copyLog: () => copyLog(database),
      pickFile: (mode, name) => pickFile(mode, name, 'workbook'),
    })
    setTimeout(core.readAhead, READ_AHEAD_AFTER_MS).unref()
    dropNeedless(file, secrets.databaseKey, core.log).catch(error => {
      console.error("writer: couldn't delete needless records", failureName(error))
    })
    const updates = openUpdates({ core, onUpdateNow })
    const drafts = openDrafts(beside('drafts.json'), () => core.query({ type: 'session' }))
    const requests = watchRequests(
      openPageRequests({
        core,
        drafts,
        firstSetup,
        pcList,
        ownChain,
        ownRetirement,
        retirements,
        sync,
        backups,
        exports,
        openingImport,
        updates,
        reachCloud: async () => {
          onCloudWanted()
          return { reached: (await sync?.tryCloud()) ?? false }
        },
        now: clock.correctedNow,
        hardware: openHardware(core, hardware),
        cannotSell: error => noteDamage(file, error, 'canNotSell'),
      }),
    )
    let syncStopped: Promise<void> | undefined
    /** Ends sync. A second call waits for the same end. */
    const stopSync = async (): Promise<void> => {
      syncStopped ??= sync?.close()
      await syncStopped
    }
    return {
      core,
      firstSetupState: firstSetup.state,
      ownerVerified: firstSetup.ownerVerified,
      answer: requests.answer,
      /** Undefined on a PC that doesn't sync. */
      attachLan: sync?.attachLan,

      keysChanged: (keys: readonly DeviceKey[], version: number, timeKeys: readonly TimeKey[]): void => {
        if (cloudKeys.learn(timeKeys)) {
          core.reattest().catch(error => console.error("writer: couldn't attest Entries again", error))
        }
        sync?.keysChanged(keys, version)
      },

      cloudTime: pcClock?.fromCloud,
      cloudSaid: (held: unknown, splits: readonly SplitReport[]): void => {
        sync?.cloudSaid(held, splits).catch(error => {
          console.error("writer: couldn't take what the cloud holds", failureName(error))
        })
      },

      /** Takes the cloud's statements on retired PCs; one may be of this PC. */
      retirementsHeard: retirements?.hear,

      mayLeave: async (isOwner = false): Promise<MayLeave> => {
        // Records that it lacks may never come back, and until then nobody can sign in.
        if (isOwner && chainToHeed() && !(await areWhole())) return 'withoutRecords'
        if (!ownRetirement.now() || !(await core.query({ type: 'session' }))?.owner) return 'no'
        await ownChain?.ready()
        return (await areWhole()) ? 'withRecords' : 'withoutRecords'
      },

      updateChanged: updates.changed,
      closeForUpdate: (moment: UpdateMoment, folder: string): Promise<UpdateCloseAnswer> =>
        updates.close(moment, folder, {
          refuse: requests.refuse,
          drained: requests.drained,
          stopSync,
          now: clock.correctedNow,
          backUp: async backup => (await backups.backupTo(backup, { quick: true })) !== null,
          busy: () => ({
            writing: requests.answering(),
            recovering: backups.isRecovering(),
            importing: openingImport.busy(),
            merging: sync?.isMerging() ?? false,
          }),
        }),

      /** Closes the records. A command that is being recorded is finished first. */
      close: async (): Promise<void> => {
        retirements?.close()
        await ownRetirement.written()
        await exports.close()
        await openingImport.close()
        await backups.close()
        await stopSync()
        await ownChain?.close()
        await pcClock?.close()
        await db.connection().execute(async () => void database.close())
      },
    }
  } catch (error) {
    retirements?.close()
    await ownChain?.close()
    database.close()
    throw error
  }
}

/** Flags changes of the clock in the order in which they happened, also those from before the records were open. */
const notingClockChanges = (opened: Promise<Core>) => {
  let last: Promise<unknown> = opened
  return (change: ClockChange): void => {
    last = last
      .then(() => nextTurn())
      .then(async () => (await opened).noteClockChange(change))
      .catch(error => console.error("writer: couldn't flag a clock change", error))
  }
}
