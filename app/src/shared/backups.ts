/** What the writer tells the page of backups, and of bringing records back. */

/** A backup file that was read again after it was written, and found whole. */
export interface LastBackup {
  at: number
  entries: number
  sales: number
}

/** How far this PC's records are held online. */
export interface BackupStatus {
  registered: boolean
  /** Whether this PC was retired. What the cloud doesn't have yet then stays here until the PC is set up afresh. */
  retired: boolean
  /**
   * Whether it stays here even then: the records are an older copy, or their chain split, so the next PC doesn't go on with
   * them.
   */
  staysHere: boolean
  /** How many of this PC's entries the cloud doesn't have yet, and how many of them are sales. */
  entries: number
  sales: number
  oldestAt: number | null
  /** Whether the oldest of them has waited for too long. */
  overdue: boolean
  /** When the cloud last said which entries it has; null while it has none of this PC's, and some are waiting. */
  backedUpAt: number | null
  checkedAt: number
  lastBackup: LastBackup | null
}

export const NOT_REGISTERED: BackupStatus = {
  registered: false,
  retired: false,
  staysHere: false,
  entries: 0,
  sales: 0,
  oldestAt: null,
  overdue: false,
  backedUpAt: null,
  checkedAt: 0,
  lastBackup: null,
}

export type BackupExported =
  | { saved: true; entries: number; sales: number }
  /** Nobody chose a file, or the written backup could not be proved and was deleted. */
  | { saved: false; unchecked?: true }

/** A backup file, or the database of another PC. */
export type RecoverySource = 'backup' | 'disk'

export type RecoveryRefusal =
  | 'notBackup'
  | 'otherPharmacy'
  | 'unreadable'
  | 'notData'
  | 'ownDisk'
  | 'incomplete'
  /** This PC's own disk is full. What was brought back before stays. */
  | 'diskFull'

/** What became of the entries that were read. */
export interface RecoveryTally {
  read: number
  added: number
  /** Entries that this PC had already. */
  held: number
  /** Entries of PCs whose key this PC doesn't have. */
  unknown: number
  refused: number
}

export type RecoveryStatus =
  | { state: 'idle' }
  | { state: 'reading'; source: RecoverySource; read: number; total: number | null }
  | ({
      state: 'done'
      source: RecoverySource
      /** The PC whose records they were: its receipt prefix, or how its id begins. */
      pc: string | null
      /** Whether some of the source could not be read. */
      partly: boolean
    } & RecoveryTally)
  | { state: 'refused'; source: RecoverySource; reason: RecoveryRefusal }

export const RECOVERY_IDLE: RecoveryStatus = { state: 'idle' }
