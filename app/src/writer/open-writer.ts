/**
 * The pharmacy's records on this PC, opened with their key, and around them what the writer does for the page. A PC that
 * was set up without the cloud needs no more.
 */
import { createHash, createPrivateKey, randomUUID, sign } from 'node:crypto'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { ghanaCatalogueFixture, ghanaCountryPack } from '@corvessa/country-pack-ghana'
import { type Core, type CoreDeps, openDomainCore, reusingStatements, sqliteDialect } from '@corvessa/domain-core'
import { Kysely } from 'kysely'
import type { DeviceSecrets } from '../shared/device-secrets.ts'
import { openDrafts } from './drafts.ts'
import { openEncryptedDatabase } from './encrypted-database.ts'
import { openFirstSetup } from './first-setup.ts'
import { openHardware } from './hardware/hardware.ts'
import { type HardwarePorts, noHardware } from './hardware/hardware-ports.ts'
import { openPageRequests } from './page-requests.ts'
import { openPcList } from './pc-list.ts'
import { scryptPinHasher } from './pin-hashing.ts'

export type ClockChange = Parameters<Core['noteClockChange']>[0]

export interface WriterDeps {
  /** The database. What else the writer keeps stands beside it. */
  file: string
  secrets: DeviceSecrets
  /** The clock may tell of its changes from its first moment on, when there are no records yet to note them in. */
  openClock(changed: (change: ClockChange) => void): CoreDeps['clock']
  /** None where nobody stands at a counter. */
  hardware?: HardwarePorts
  /** The Owner has signed in with their cloud password on this PC in this run. */
  ownerVerified: boolean
  onFirstSetupDone(): void
}

/** The PC's own clock, believed as it is: it never tells of a change. */
export const openWallClock: WriterDeps['openClock'] = () => ({ correctedNow: Date.now, rawNow: Date.now })

export type Writer = Awaited<ReturnType<typeof openWriter>>

export const openWriter = async (deps: WriterDeps) => {
  const { file, secrets, openClock, hardware = noHardware(), ownerVerified, onFirstSetupDone } = deps
  const { identity, registered } = secrets
  const opened = Promise.withResolvers<Core>()
  const clock = openClock(notingClockChanges(opened.promise))
  const database = openEncryptedDatabase(file, secrets.databaseKey)
  const db: CoreDeps['db'] = new Kysely({ dialect: sqliteDialect(reusingStatements(database)) })
  try {
    const signingKey = createPrivateKey(secrets.signingKey)
    const core = await openDomainCore({
      db,
      clock,
      ids: { next: randomUUID },
      signer: { sign: text => sign(null, Buffer.from(text), signingKey).toString('base64') },
      hasher: { hash: text => createHash('sha256').update(text).digest('hex') },
      pins: scryptPinHasher,
      countryPack: ghanaCountryPack,
      device: identity,
    })
    await core.loadMasterCatalogue(ghanaCatalogueFixture)
    await core.reattest()
    const firstSetup = await openFirstSetup({ core, registered, ownerVerified, onDone: onFirstSetupDone })
    opened.resolve(core)

    const givenName = registered?.replacing?.name ?? registered?.name
    if (givenName !== undefined) {
      core.recordGivenName(givenName).catch(error => {
        console.error("writer: couldn't record this PC's name", kindOf(error))
      })
    }
    const pcList = openPcList({ core, registered: registered !== undefined, now: clock.correctedNow })
    const drafts = openDrafts(path.join(path.dirname(file), 'drafts.json'), () => core.query({ type: 'session' }))
    return {
      core,
      firstSetupState: firstSetup.state,
      ownerVerified: firstSetup.ownerVerified,
      answer: openPageRequests({
        ...{ core, registered: registered !== undefined, drafts, firstSetup, pcList },
        hardware: openHardware(core, hardware),
      }),
      /** What is being recorded at this moment is recorded to its end. */
      close: () => db.connection().execute(async () => void database.close()),
    }
  } catch (error) {
    database.close()
    throw error
  }
}

/** In the order in which the clock told of them, those from before the records were open first. */
const notingClockChanges = (opened: Promise<Core>) => {
  let last: Promise<unknown> = opened
  return (change: ClockChange): void => {
    last = last
      .then(() => nextTurn())
      .then(async () => (await opened).noteClockChange(change))
      .catch(error => console.error("writer: couldn't flag a clock change", error))
  }
}

/** For a log line of work in the background: a message may quote a record. */
const kindOf = (error: unknown): string => (error instanceof Error ? error.name : typeof error)
