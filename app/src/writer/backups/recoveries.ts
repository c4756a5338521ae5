/**
 * An Owner brings records back that this PC lacks, from a backup or from another PC's disk, while selling goes on. One
 * recovery runs at a time, and what became of it stands until the next one begins.
 */

import path from 'node:path'
import {
  RECOVERY_IDLE,
  type RecoveryRefusal,
  type RecoverySource,
  type RecoveryStatus,
  type RecoveryTally,
} from '../../shared/backups.ts'
import { failureName } from '../../shared/failure-name.ts'
import { copyBetweenParts } from '../quiet-copying.ts'
import { isDiskFull } from '../why-not-opened.ts'
import { openBackupFile, type Pharmacy } from './backup-file.ts'
import { openDisk, removeScratch } from './old-disk.ts'
import { type Reading, RecoveryRefused } from './reading.ts'
import { keepRoomForSelling } from './room-for-selling.ts'
import { type TakingOptions, type TakingStore, take } from './taking-entries.ts'

export interface RecoveriesOptions extends Pharmacy, TakingOptions {
  /** This PC's id. */
  deviceId: string
  /** A folder beside the records for the copy of a database, which nothing else uses. */
  scratch: string
  record(recovery: {
    source: RecoverySource
    deviceId: string | null
    read: number
    added: number
    by: string
  }): Promise<void>
  /** Called when entries were added to the log. */
  changed(): void
  prefixOf(deviceId: string): string | null
  /** Moves what was written from SQLite's write-ahead log into the database itself. */
  copyLog(): void
}

export type Recoveries = ReturnType<typeof openRecoveries>

export const openRecoveries = (options: RecoveriesOptions) => {
  const { deviceId, scratch, record, changed, prefixOf, copyLog } = options
  let status = RECOVERY_IDLE
  let isStopped = false
  let running: Promise<void> | null = null
  // A program that was killed while it read a disk left its copy behind.
  const cleared = removeScratch(scratch).catch(() => {})

  const store: TakingStore = {
    ...options.store,
    receive: async entries => {
      await keepRoomForSelling(path.dirname(scratch))
      return options.store.receive(entries)
    },
  }

  const open = async (source: RecoverySource, file: string): Promise<Reading> => {
    if (source === 'backup') return openBackupFile(file, options)
    await cleared
    return openDisk(file, options)
  }

  const takeFrom = async (reading: Reading, source: RecoverySource, by: string): Promise<RecoveryStatus> => {
    if (source === 'disk' && reading.deviceId === deviceId) throw new RecoveryRefused('ownDisk')
    const { total } = reading
    status = { state: 'reading', source, read: 0, total }
    const copied = copyBetweenParts(copyLog)
    let told = 0
    const tell = ({ read, added }: RecoveryTally) => {
      status = { state: 'reading', source, read, total }
      const more = added - told
      told = added
      return copied(more)
    }
    const { brokenBy, sales: _, ...tally } = await take(reading, { ...options, store }, () => isStopped, tell)
    if (isStopped) return RECOVERY_IDLE
    const { read, added } = tally
    if (added > 0) {
      changed()
      await record({ source, deviceId: reading.deviceId, read, added, by }).catch(error =>
        console.error("writer: couldn't note what was brought back", failureName(error)),
      )
    }
    const partly = brokenBy !== undefined || reading.partly()
    if (foundFull(brokenBy)) throw new RecoveryRefused('diskFull')
    if (partly && read === 0) throw new RecoveryRefused('unreadable')
    const pc = reading.deviceId === null ? null : (prefixOf(reading.deviceId) ?? reading.deviceId.slice(0, 8))
    return { state: 'done', source, pc, partly, ...tally }
  }

  const bringBack = async (source: RecoverySource, file: string, by: string): Promise<RecoveryStatus> => {
    let reading: Reading | null = null
    try {
      reading = await open(source, file)
      return await takeFrom(reading, source, by)
    } catch (error) {
      return { state: 'refused', source, reason: reasonOf(error) }
    } finally {
      await reading?.close().catch(error => console.error("writer: couldn't remove a copied disk", failureName(error)))
    }
  }

  return {
    /** Begins a recovery, and answers whether it did: not while another one runs. */
    start: (source: RecoverySource, file: string, by: string): boolean => {
      if (isStopped || running) return false
      status = { state: 'reading', source, read: 0, total: null }
      running = bringBack(source, file, by).then(outcome => {
        status = outcome
        running = null
      })
      return true
    },

    status: (): RecoveryStatus => status,

    /** Resolves when no recovery runs any more. */
    idle: async (): Promise<void> => {
      await running
    },

    /** Ends the recovery that runs. No other begins after it. */
    stop: async (): Promise<void> => {
      isStopped = true
      await running
    },
  }
}

const reasonOf = (error: unknown): RecoveryRefusal => {
  if (error instanceof RecoveryRefused) return error.reason
  console.error("writer: couldn't bring records back", failureName(error))
  return isDiskFull(error) ? 'diskFull' : 'unreadable'
}

const foundFull = (error: unknown): boolean =>
  (error instanceof RecoveryRefused && error.reason === 'diskFull') || isDiskFull(error)
