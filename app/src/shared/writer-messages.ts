/** Messages between the main process and the writer. Both are of the same version. */
import type { CloudTimeSample, DeviceKey, HeldKeys, TimeKey } from '@corvessa/sync'
import type { DeviceSecrets } from './device-secrets.ts'
import type { MayLeave } from './retirements.ts'
import type { UpdateCloseAnswer, UpdateMoment, UpdateState } from './updates.ts'

export type DemoMode =
  'none' | 'plain' | 'busy' | 'conflicts' | 'fast-clock' | 'catalogue-change' | 'product-merge' | 'history'

/** Sent once, right after the writer has started. */
export interface OpenMessage {
  type: 'open'
  /** The database. The writer's other files lie beside it. */
  file: string
  secrets: DeviceSecrets
  seedDemo: DemoMode
  hardwareFile: string
  chainMarkFile: string
  /** Whether the Owner has signed in with their cloud password on this PC in this run. */
  ownerVerified: boolean
  /** The pharmacy's key list, for a registered PC. */
  lanKeys: HeldKeys | null
  /** Whether a LAN process runs beside the writer. */
  lanSync: boolean
}

export type ToWriter =
  | OpenMessage
  /** Comes with a port for the requests of a page. */
  | { type: 'connect' }
  /** Comes with the port to a LAN process that has just started; the one before it has gone. */
  | { type: 'lanPort' }
  /** The pharmacy's key list has changed, or the cloud has confirmed it again. */
  | { type: 'keys'; keys: DeviceKey[]; version: number; timeKeys: TimeKey[] }
  /** How many entries of each PC the cloud has, unchecked, and which PCs made two different entries at one place. */
  | { type: 'cloudHeld'; held: unknown; splits: SplitReport[] }
  /** The cloud's statements, at least one. The writer checks their signatures. */
  | { type: 'retirements'; retirements: unknown[] }
  | { type: 'cloudTime'; sample: CloudTimeSample }
  | { type: 'ownerVerified' }
  | { type: 'updateState'; update: UpdateState }
  /** An update may be installed once the writer has closed. It leaves a checked backup in the folder before. */
  | { type: 'closeForUpdate'; moment: UpdateMoment; backupDir: string }
  | { type: 'close' }
  /** Whether this PC may be set up afresh. `isOwner`: its Owner has just signed in with the cloud. */
  | { type: 'mayLeave'; isOwner: boolean }
  /** The answers to what the writer asked; `error` is null when it was done. */
  | PagePrinted
  | { type: 'shared'; id: number; error: string | null }
  | { type: 'filePicked'; id: number; path: string | null }

/** The cloud's report that a PC made two different entries at one place. Only the id has been checked. */
export interface SplitReport {
  deviceId: string
  sequence: unknown
  how: unknown
  at: unknown
}

/** Whether the Owner from signing up is set up here, or still chooses a PIN here; "none": there is none, or not yet. */
export type FirstSetupState = 'none' | 'ownerPin' | 'done'

export type FileKind = 'workbook' | 'csv' | 'backup' | 'disk'

/** `job`: its number in the system's queue, in which it may still wait for the printer. */
export type PagePrinted = { type: 'pagePrinted'; id: number; error: string | null; job: number | null }
export type PrintPageRequest = { type: 'printPage'; id: number; printer: string; html: string }
export type ShareRequest = { type: 'share'; id: number } & (
  | { via: 'copy'; text: string }
  | { via: 'link'; url: string }
)
export type PickFileRequest = { type: 'pickFile'; id: number; mode: 'open' | 'save'; name: string; file: FileKind }

export type FromWriter =
  | { type: 'ready'; firstSetup: FirstSetupState }
  | { type: 'failed'; message: string }
  /** Comes again and again before "ready" or "failed", while many entries are worked out anew. */
  | { type: 'workingOut'; done: number; of: number }
  | PrintPageRequest
  | ShareRequest
  | PickFileRequest
  /** Asks main to fetch the cloud's newest keys, its time, and its word of which entries it has. Main limits how often. */
  | { type: 'cloudWanted' }
  /** The Owner has chosen their PIN on this PC. */
  | { type: 'firstSetupDone' }
  | { type: 'mayLeave'; may: MayLeave }
  /** Somebody wants to install the update that is ready. */
  | { type: 'updateNow' }
  /** The writer exits after it where `apply` is true, and when the program quits. */
  | ({ type: 'closedForUpdate' } & UpdateCloseAnswer)
