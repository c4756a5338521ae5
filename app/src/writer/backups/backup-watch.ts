/**
 * The cloud's copy of the records is their online backup. The cloud says in signed statements how far it holds each PC's chain;
 * they come from the cloud itself, or through other PCs. From the newest one this PC knows which of its own entries no backup
 * has yet, and tells the owners, once, when one has waited for too long.
 *
 * A statement counts only where this PC's own entry has the hash that it names.
 */

import { readFileSync } from 'node:fs'
import type { Core } from '@corvessa/domain-core'
import {
  type CloudHeld,
  ed25519Verifier,
  heldOf,
  isCloudHeld,
  supersedes,
  type TimeKey,
  verifyCloudHeld,
} from '@corvessa/sync'
import type { BackupStatus } from '../../shared/backups.ts'
import { failureName } from '../../shared/failure-name.ts'
import { openKeptFile } from '../kept-file.ts'
import { HELD_STALE_MS } from '../own-chain/watched-log.ts'

const OVERDUE_AFTER_MS = 14 * 86_400_000
const UNCOVERED_MS = 120_000
const OWN_HEARD_KEPT = 16

export interface BackupWatchDeps {
  core: Pick<Core, 'unsent' | 'unsentFlaggedAt' | 'noteUnsentOverdue'> & { log: Pick<Core['log'], 'read'> }
  pharmacyId: string
  /** This PC's id. */
  deviceId: string
  timeKeys(): readonly TimeKey[]
  /** The corrected time. */
  now(): number
  /** The file with the newest statement. */
  file: string
}

export type BackupWatch = ReturnType<typeof openBackupWatch>

export const openBackupWatch = ({ core, pharmacyId, deviceId, timeKeys, now, file }: BackupWatchDeps) => {
  const keptFile = openKeptFile(file, '.partial', error =>
    console.error("writer: couldn't keep what the cloud holds", failureName(error)),
  )
  let held: CloudHeld | null = null
  /** The statement that an earlier run kept, while this PC doesn't know the key yet that signed it. */
  let unproven = readKept(file)
  let fromHub: CloudHeld | null = null
  const straightFromCloud: string[] = []
  let isFlagging = false

  const isGenuine = (statement: CloudHeld): boolean =>
    statement.pharmacyId === pharmacyId && verifyCloudHeld(statement, timeKeys(), ed25519Verifier)

  const keysChanged = (): void => {
    if (!unproven || !isGenuine(unproven)) return
    if (supersedes(unproven, held, deviceId)) held = unproven
    unproven = null
  }
  keysChanged()

  /** How many of this PC's entries the cloud has, going by the statement. */
  const backedUpTo = async (statement: CloudHeld | null): Promise<number> => {
    const place = statement && heldOf(statement, deviceId)
    if (!place) return 0
    const [entry] = await core.log.read(deviceId, place.sequence - 1, 1)
    return entry?.sequence === place.sequence && entry.hash === place.hash ? place.sequence : 0
  }

  /**
   * Flags each backlog once. It is a new one when none was flagged before, or when everything up to the last flag has reached
   * the cloud.
   */
  const flagOnce = async (overdue: Parameters<Core['noteUnsentOverdue']>[0]): Promise<void> => {
    if (isFlagging) return
    isFlagging = true
    try {
      const flaggedAt = await core.unsentFlaggedAt()
      if (flaggedAt === null || flaggedAt <= overdue.oldestSequence) await core.noteUnsentOverdue(overdue)
    } catch (error) {
      console.error("writer: couldn't flag Unsent Entries", failureName(error))
    } finally {
      isFlagging = false
    }
  }

  return {
    relay: {
      latest: (): CloudHeld | null => held,

      /** Answers whether the statement is newer than the one that this PC has: only then is it passed on. */
      heard: (statement: CloudHeld, from: string): boolean => {
        if (from === 'cloud') {
          straightFromCloud.push(statement.sig)
          if (straightFromCloud.length > OWN_HEARD_KEPT) straightFromCloud.shift()
        }
        const isRelayed = from !== 'cloud' && !straightFromCloud.includes(statement.sig)
        const isNewFromHub = isRelayed && supersedes(statement, fromHub, deviceId)
        const isNew = supersedes(statement, held, deviceId)
        if (!(isNewFromHub || isNew) || !isGenuine(statement)) return false
        if (isNewFromHub) fromHub = statement
        if (!isNew) return false
        held = statement
        keptFile.keep(JSON.stringify(statement))
        return true
      },
    },

    keysChanged,

    /**
     * For a retired PC, `heldUpTo` is the number of its entries that the cloud had when it retired it. The rest of them are
     * never overdue.
     */
    status: async (
      retired: { heldUpTo: number } | null = null,
    ): Promise<Omit<BackupStatus, 'lastBackup' | 'staysHere'>> => {
      const statement = held
      const upTo = Math.max(await backedUpTo(statement), retired?.heldUpTo ?? 0)
      const { entries, sales, oldest } = await core.unsent(upTo)
      const checkedAt = now()
      const overdue = !retired && oldest !== null && checkedAt - oldest.at > OVERDUE_AFTER_MS
      if (overdue) await flagOnce({ oldestSequence: oldest.sequence, oldestAt: oldest.at, entries, sales })
      // The cloud may hold the other PCs' records and none of this one's.
      const backedUpAt = entries > 0 && upTo === 0 ? null : (statement?.t ?? null)
      return {
        registered: true,
        retired: retired !== null,
        entries,
        sales,
        oldestAt: oldest?.at ?? null,
        overdue,
        backedUpAt,
        checkedAt,
      }
    },

    /**
     * Whether the hub passes this PC's entries on to the cloud, going by the statements that come through it. Then this PC
     * needs no connection to the cloud itself.
     */
    backedUpThroughHub: async (): Promise<boolean> => {
      if (!fromHub || now() - fromHub.t > HELD_STALE_MS) return false
      const { oldest } = await core.unsent(await backedUpTo(fromHub))
      return oldest === null || now() - oldest.at < UNCOVERED_MS
    },

    close: keptFile.written,
  }
}

const readKept = (file: string): CloudHeld | null => {
  try {
    const kept: unknown = JSON.parse(readFileSync(file, 'utf8'))
    return isCloudHeld(kept) ? kept : null
  } catch {
    return null
  }
}
