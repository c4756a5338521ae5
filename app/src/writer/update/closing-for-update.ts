/**
 * An update replaces the program only at a quiet moment, and only once a checked backup of all records lies beside them.
 * From the moment it is asked, the page's requests are refused; when it can't be done now, they are answered again, unless
 * the program quits anyway.
 */

import { mkdir, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { failureName } from '../../shared/failure-name.ts'
import type { NotNow, UpdateCloseAnswer, UpdateMoment } from '../../shared/updates.ts'

const DRAIN_WITHIN_MS = 5000
const BACKUPS_KEPT = 3
const BACKUP_NAME = /^before-update-[0-9TZ-]+\.corvessa-backup$/
const PARTIAL_NAME = /^before-update-[0-9TZ-]+\.corvessa-backup\.partial$/

export interface QuietState {
  tillOpen: boolean
  /** How many requests of the page are in progress. */
  writing: number
  recovering: boolean
  importing: boolean
  merging: boolean
  signedIn: boolean
}

export interface ClosingMeans {
  refuse(on: boolean): void
  drained(ms: number): Promise<void>
  quietState(): Promise<QuietState>
  stopSync(): Promise<void>
  /** Answers whether the backup was made and proved. */
  backUp(file: string): Promise<boolean>
  /** The corrected time. */
  now(): number
}

export const closeForUpdate = async (
  moment: UpdateMoment,
  folder: string,
  means: ClosingMeans,
): Promise<UpdateCloseAnswer> => {
  const { refuse, drained, quietState, stopSync, backUp, now } = means
  const decline = (because: NotNow): UpdateCloseAnswer => {
    if (moment !== 'quit') refuse(false)
    return { apply: false, because }
  }

  refuse(true)
  let because: NotNow | null
  try {
    await drained(DRAIN_WITHIN_MS)
    if (moment === 'quit') await stopSync()
    because = restartVerdict(moment, await quietState())
  } catch (error) {
    console.error("writer: couldn't weigh the update", failureName(error))
    because = 'writing'
  }
  if (because) return decline(because)

  let backup: string
  try {
    const name = `before-update-${new Date(now()).toISOString().replaceAll(/[:.]/g, '-')}.corvessa-backup`
    backup = path.join(folder, name)
    await mkdir(folder, { recursive: true })
    await removeNamed(folder, await namesIn(folder, PARTIAL_NAME))
    if (!(await backUp(backup))) return decline('backup')
  } catch (error) {
    console.error("writer: the backup before the update couldn't be made", failureName(error))
    return decline('backup')
  }
  await pruneBackups(folder, path.basename(backup)).catch(() => {})

  if (moment !== 'quit') {
    await stopSync().catch(error =>
      console.error("writer: sync didn't close cleanly for the update", failureName(error)),
    )
  }
  return { apply: true, backup }
}

/** Why the program can't be replaced now; null when it can. */
export const restartVerdict = (moment: UpdateMoment, state: QuietState): NotNow | null => {
  if (state.tillOpen) return 'tillOpen'
  if (state.writing > 0) return 'writing'
  if (state.recovering) return 'recovering'
  if (state.importing) return 'importing'
  if (state.merging) return 'merging'
  // A person who asks for the update, or quits, is usually signed in: that is no reason to wait.
  return state.signedIn && moment === 'start' ? 'signedIn' : null
}

/** Removes the oldest backups, by the time in their names. The one just made is kept even if the clock has gone back since. */
const pruneBackups = async (folder: string, newest: string): Promise<void> => {
  const older = (await namesIn(folder, BACKUP_NAME)).filter(name => name !== newest).sort()
  await removeNamed(folder, older.slice(0, 1 - BACKUPS_KEPT))
}

const namesIn = async (folder: string, like: RegExp): Promise<string[]> =>
  (await readdir(folder)).filter(name => like.test(name))

const removeNamed = async (folder: string, names: readonly string[]): Promise<void> => {
  for (const name of names) await rm(path.join(folder, name), { force: true })
}
