/** The backups that this PC makes of all its records. Each is read again and proved after it was written, or else not kept. */

import { readFileSync } from 'node:fs'
import type { Core } from '@corvessa/domain-core'
import { type EntryLog, fields, isWholeNumber } from '@corvessa/domain-core/signed'
import type { KeyList } from '@corvessa/sync'
import type { BackupExported, LastBackup } from '../../shared/backups.ts'
import { failureName } from '../../shared/failure-name.ts'
import { openKeptFile } from '../kept-file.ts'
import { exportBackup, type Pharmacy } from './backup-file.ts'
import { proveBackup } from './proving.ts'
import { RecoveryRefused } from './reading.ts'

export interface OwnBackupsDeps extends Pharmacy {
  core: Pick<Core, 'device' | 'log'>
  keys: KeyList
  /** The corrected time. */
  now(): number
  /** The file that says when the last backup was saved. */
  lastFile: string
  /** Asks the user where to save the backup; null when they chose no place. */
  pickFile(name: string): Promise<string | null>
}

export interface BackupCounts {
  entries: number
  sales: number
}

export const openOwnBackups = (deps: OwnBackupsDeps) => {
  const { core, keys, now, pharmacyId, pharmacyKey, lastFile, pickFile } = deps
  const kept = openKeptFile(lastFile, '.partial', error =>
    console.error("writer: couldn't keep when the backup was checked", failureName(error)),
  )
  let last = readLast(lastFile)

  const pharmacy = { pharmacyId, pharmacyKey }
  const closing = new AbortController()
  const log: Pick<EntryLog, 'heads' | 'read'> = {
    heads: () => core.log.heads(),
    read: async (...asked) => {
      closing.signal.throwIfAborted()
      return core.log.read(...asked)
    },
  }

  const prove = async (file: string, quick: boolean): Promise<BackupCounts> => {
    const pcs = quick ? [] : await core.log.heads()
    const keysOfAll = new Map(pcs.map(({ deviceId }) => [deviceId, keys.keyOf(deviceId)]))
    const { newest, ...counts } = await proveBackup(
      { ...pharmacy, file, keys: quick ? null : keysOfAll },
      closing.signal,
    )
    for (const { deviceId, sequence, hash } of newest) {
      const [entry] = await core.log.read(deviceId, sequence - 1, 1)
      if (entry?.sequence !== sequence || entry.hash !== hash) throw new RecoveryRefused('incomplete')
    }
    return counts
  }

  const write = async (file: string, quick: boolean): Promise<BackupCounts | null> => {
    let counts: BackupCounts | null = null
    try {
      await exportBackup(log, file, { ...pharmacy, deviceId: core.device.id, madeAt: now() }, async written => {
        counts = await prove(written, quick)
      })
    } catch (error) {
      if (error instanceof RecoveryRefused) return null
      throw error
    }
    return counts
  }

  let writing: Promise<unknown> = Promise.resolve()
  /**
   * Writes a backup; null when it could not be proved. A quick check leaves out the signatures, which the log has checked.
   * Backups are written one after another, since two may be meant for the same file.
   */
  const backupTo = (file: string, { quick }: { quick: boolean }): Promise<BackupCounts | null> => {
    const written = writing.then(() => write(file, quick))
    writing = written.catch(() => {})
    return written
  }

  return {
    last: (): LastBackup | null => last,
    backupTo,

    exportTo: async (): Promise<BackupExported> => {
      const day = new Date(now()).toISOString().slice(0, 10)
      const file = await pickFile(`Corvessa backup ${core.device.receiptPrefix} ${day}.corvessa-backup`)
      if (file === null) return { saved: false }
      const counts = await backupTo(file, { quick: false })
      if (!counts) return { saved: false, unchecked: true }
      last = { at: now(), ...counts }
      kept.keep(JSON.stringify(last))
      return { saved: true, ...counts }
    },

    /** The program has little time to close: a backup that is not done by then is given up, and its file removed. */
    close: async (): Promise<void> => {
      closing.abort()
      await writing
      await kept.written()
    },
  }
}

const isCount = (value: unknown): value is number => isWholeNumber(value, 0)
const isLastBackup = fields<LastBackup>({ at: isCount, entries: isCount, sales: isCount })

const readLast = (file: string): LastBackup | null => {
  try {
    const value: unknown = JSON.parse(readFileSync(file, 'utf8'))
    return isLastBackup(value) ? value : null
  } catch {
    return null
  }
}
