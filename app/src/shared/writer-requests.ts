/**
 * The page's requests to the writer, and their answers. The bridge numbers each request, and the answer has the same number:
 * answers may come in any order. Each load of the page begins with 1 again.
 */
import type { StockListQuestion } from '@corvessa/domain-core/rules'
import type { BackupExported, BackupStatus, RecoverySource, RecoveryStatus } from './backups.ts'
import type { DraftRequest } from './drafts.ts'
import type { HardwareRequest } from './hardware.ts'
import type { OpeningImportRequest } from './opening-import.ts'
import type { OwnRetirement, PcReport, PcReported, ReplaceView } from './retirements.ts'
import type { UpdateView } from './updates.ts'

/** For each kind of request, what it carries and what it gives. */
interface WriterOperations {
  /** A command of the records, with its `type`. */
  execute: { asks: { command: object }; gives: unknown }
  /** A question to the records, with its `type`. */
  query: { asks: { query: object }; gives: unknown }
  /** The receipt printer and the cash drawer. */
  hardware: { asks: { request: HardwareRequest }; gives: unknown }
  draft: { asks: { request: DraftRequest }; gives: unknown }
  /** A workbook that becomes opening stock. */
  import: { asks: { request: OpeningImportRequest }; gives: unknown }
  backup: { asks: object; gives: BackupStatus }
  /** Tries to reach the cloud now. */
  backupConnect: { asks: object; gives: { reached: boolean } }
  /** Writes a backup to where the user chooses. */
  backupExport: { asks: object; gives: BackupExported }
  /** Begins to bring records back from what the user chooses. */
  recover: { asks: { source: RecoverySource }; gives: { started: boolean } }
  recovery: { asks: object; gives: RecoveryStatus }
  /** Saves what the tax office asks for as a file, to where the user chooses. */
  taxExport: { asks: { request: TaxExportRequest }; gives: FileSaved }
  /** The same with a list about stock, whole and as the screen shows it. */
  analyticsExport: { asks: { request: AnalyticsExportRequest }; gives: FileSaved }
  update: { asks: object; gives: UpdateView }
  updateNow: { asks: object; gives: null }
  /** Before the first line of a sale: refused while this PC may record nothing. */
  saleStart: { asks: object; gives: null }
  pcs: { asks: object; gives: PcList }
  /** Null unless this PC has just joined the pharmacy, and its records are on their way. */
  joining: { asks: object; gives: JoiningView | null }
  /** Null unless this PC is new, and lacks some of the records that the pharmacy had when it joined. */
  arriving: { asks: object; gives: ArrivingView | null }
  ownChain: { asks: object; gives: OwnChainView }
  /** Tries to reach the cloud for the records that this PC lacks of its own. */
  ownChainConnect: { asks: object; gives: { reached: boolean } }
  /** Null while this PC belongs to the pharmacy. */
  ownRetirement: { asks: object; gives: OwnRetirement | null }
  /** Null when this PC takes no other's place, or that one is retired. */
  replacing: { asks: object; gives: ReplaceView | null }
  /** Asks the cloud not to wait for the PC whose place this one takes. */
  replaceNow: { asks: object; gives: ReplaceView | null }
  reportPc: { asks: { report: PcReport }; gives: PcReported }
  /** How many records are too large to reach the other PCs. */
  heldEntries: { asks: object; gives: { count: number } }
  /** The pharmacy's time, which may differ from this PC's clock. */
  time: { asks: object; gives: { now: number } }
}

export type RequestKind = keyof WriterOperations
export type WriterResult<Kind extends RequestKind> = WriterOperations[Kind]['gives']
export type RequestOf<Kind extends RequestKind> = { kind: Kind } & WriterOperations[Kind]['asks']
export type WriterRequest = { [Kind in RequestKind]: RequestOf<Kind> }[RequestKind]

export type WriterAnswer<Result> =
  | { ok: true; result: Result }
  /** The code says why to the program, the message to a developer. */
  | { ok: false; error: { code: string; message: string } }

/** The answer as it travels. A request without a number is answered without one. */
export type NumberedAnswer = WriterAnswer<unknown> & { id?: number }

/** `corvessaWriter`, one of the two objects through which alone the page reaches the other processes. */
export interface WriterBridge {
  /** Never rejects. Both ends belong to one build, so the result is what the caller knows the request to give. */
  call<Result>(request: WriterRequest): Promise<WriterAnswer<Result>>
}

export interface TaxExportRequest {
  /** Each sale and return, or the totals of each day. */
  kind: 'documents' | 'days'
  /** Calendar days, both counted. */
  from: string
  to: string
}

export interface AnalyticsExportRequest {
  /** The question that the screen asks for its list. */
  query: StockListQuestion
}

/** Not saved where the user chose no place. */
export type FileSaved = { saved: false } | { saved: true; rows: number }

export interface NamedPc {
  deviceId: string
  /** The letters before the PC's receipt numbers. */
  prefix: string | null
  /** The name that the pharmacy gave it. */
  name: string | null
}

export interface Pc extends NamedPc {
  thisPc: boolean
  /** Whether it is connected now. */
  on: boolean
  lastSeenAt: number | null
}

export interface RetiredPc extends NamedPc {
  retiredAt: number
  reason: string
  replacedBy: NamedPc | null
  /** Whether some of its records never reached another PC or the cloud. */
  dataLoss: boolean
}

export interface PcList {
  registered: boolean
  /** This PC first. */
  pcs: Pc[]
  /** The latest first. */
  retired: RetiredPc[]
  checkedAt: number
}

/** How far this PC has come in joining the pharmacy: `done` of `of`. */
export interface JoiningView {
  done: number
  of: number
  /** Whether the disk is full. The joining goes on by itself once there is room. */
  isDiskFull: boolean
}

/** How many records are here of those that there were when this PC joined. */
export interface ArrivingView {
  held: number
  of: number
}

/** Whether this PC holds all the records that it ever made. While it does not, it records nothing. */
export type OwnChainView =
  | { state: 'checking' }
  | { state: 'ok' }
  | { state: 'behind'; have: number; need: number; by: 'cloud' | 'pc' | 'mark'; contact: boolean }
  | { state: 'split'; at: number | null }
