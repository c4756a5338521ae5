/** The updates of this run, for the rest of the main process: whether one is ready, and its installing. */
import { readFileSync, writeFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { Desktop } from '@corvessa/shell'
import type { UpdateMoment, UpdateState } from '../../shared/updates.ts'
import { installedUpdateConfig } from '../update-config.ts'
import type { UpdateFeed } from './feed.ts'
import { hasRoom, installChecked, type ReadyUpdate } from './installer-check.ts'
import { reopenAfter, startInstaller } from './installer-start.ts'
import { refusalNoteAt } from './refusal-note.ts'
import { UPDATE_CHANNEL } from './release.ts'
import type { Headers } from './update-check.ts'
import { UpdateKeeper } from './update-keeper.ts'
import { openUpdater } from './updater.ts'

export interface UpdatesOptions {
  desktop: Pick<Desktop, 'name' | 'version' | 'paths'>
  feed: UpdateFeed
  headers(): Promise<Headers>
  changed(state: UpdateState): void
}

export interface Updates {
  state(): UpdateState
  /** Whether an update is ready to install. */
  ready(): boolean
  /** Whether an earlier run tried to install the ready update, which failed since the old version still runs. */
  triedBefore(): boolean
  /** To be called when the program closes to install the ready update, and then to open again. */
  noteTry(): void
  setRestarting(restarting: boolean): void
  /** Whether the installer of the ready update was started. It waits for the end of this program. */
  apply(moment: UpdateMoment, runAfter: boolean): Promise<boolean>
}

const FIRST_CHECK_MS = 20_000

/** Null when the installer left no update config, which names the folder for downloads. */
export const openUpdates = ({ desktop, feed, headers, changed }: UpdatesOptions): Updates | null => {
  const { name, version, paths } = desktop
  const folder = feed.fake ? path.join(paths.userData, 'update-cache') : installedFolder(paths)
  if (folder === null) return null
  const trust = { keys: feed.keys, channel: UPDATE_CHANNEL, running: version }
  const triedFile = path.join(paths.userData, 'update-tried.txt')
  const tried = readTried(triedFile)
  const keeper: UpdateKeeper = new UpdateKeeper({
    updater: openUpdater({ feedUrl: feed.feedUrl, folder, running: version, installing: () => keeper.isStopped() }),
    trust,
    headers,
    changed: state =>
      changed(state.state === 'ready' && state.version === tried ? { ...state, failedBefore: true } : state),
    note: refusalNoteAt(path.join(paths.userData, 'update-refusal.json')),
    log: line => console.log(`main: ${line}`),
    random: Math.random,
  })
  keeper.start(feed.fake ? 0 : FIRST_CHECK_MS)

  const install = async (file: string, runAfter: boolean): Promise<boolean> => {
    const pid = await startInstaller(file, runAfter)
    if (pid !== null && runAfter) await reopenAfter(pid, name, paths.executable)
    return pid !== null
  }
  /** Notes an update from a test's feed in a file, instead of running it. */
  const note = async (update: ReadyUpdate, moment: UpdateMoment, runAfter: boolean): Promise<boolean> => {
    const applied = { version: update.version, file: update.file, moment, runAfter }
    await writeFile(path.join(paths.userData, 'update-applied.json'), JSON.stringify(applied))
    return true
  }

  return {
    state: () => keeper.state(),
    ready: () => keeper.readyUpdate() !== null,
    triedBefore: () => tried !== null && keeper.readyUpdate()?.version === tried,
    noteTry: () => {
      try {
        writeFileSync(triedFile, keeper.readyUpdate()?.version ?? '')
      } catch {} // a disk that takes nothing takes no update either
    },
    setRestarting: restarting => keeper.setRestarting(restarting),
    apply: async (moment, runAfter) => {
      const update = keeper.readyUpdate()
      if (!update) return false
      keeper.stop()
      if (!(await hasRoom(update.file, paths.executable))) {
        console.log('main: the update waits (no room to install)')
        keeper.resume()
        return false
      }
      const installed = await installChecked(update, trust, file =>
        feed.fake ? note(update, moment, runAfter) : install(file, runAfter),
      )
      if (installed === 'started') return true
      if (installed === 'notStarted') {
        console.error("main: the update isn't applied (it didn't start)")
        keeper.resume()
      } else {
        console.error(`main: the update isn't applied (${installed.refused})`)
        keeper.refused({ version: update.version, reason: installed.refused })
      }
      return false
    },
  }
}

const readTried = (file: string): string | null => {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return null
  }
}

const installedFolder = ({ resources, userData }: Desktop['paths']): string | null => {
  const config = installedUpdateConfig(resources)
  return config && path.join(userData, '../../Local', config.updaterCacheDirName)
}
