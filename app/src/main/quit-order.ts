/**
 * How a run ends. The writer closes the records itself and has a fixed time for it; an update is installed only after the
 * writer has closed for it and gone.
 *
 * 1. With an update ready, the writer is asked to close for it: soon after the start, when somebody asks, and when the
 *    program quits. It may say that the update waits.
 * 2. A quit that comes while the writer closes for an update waits for its answer: the program then stays closed.
 * 3. When Windows itself ends, nothing is installed and nothing opens again.
 * 4. A PC that is set up afresh ends without installing anything, and opens again.
 */
import type { Desktop } from '@corvessa/shell'
import type { UpdateCloseAnswer, UpdateMoment } from '../shared/updates.ts'
import type { ToWriter } from '../shared/writer-messages.ts'
import type { Updates } from './updates/open-updates.ts'

const CLOSE_WITHIN_MS = 3_000
/** Longer, since the writer makes the backup before the update in this time. */
const UPDATE_CLOSE_WITHIN_MS = 120_000
/** A counter that has just been opened can close again for a moment. */
const START_RESTART_AFTER_MS = 5_000
const START_WINDOW_MS = 5 * 60_000

export interface QuitOrderDeps {
  desktop: Pick<Desktop, 'quit' | 'exit' | 'relaunchAfterExit'>
  /** Null on a PC that is not set up. */
  writer(): { post(message: ToWriter): void } | null
  /** Null in a run without updates. */
  updates(): Pick<Updates, 'state' | 'ready' | 'triedBefore' | 'noteTry' | 'setRestarting' | 'apply'> | null
  stopLan(): void
  /** Where the writer leaves its backups before updates. */
  backupDir: string
  sessionEnds(): boolean
}

export const openQuitOrder = ({ desktop, writer, updates, stopLan, backupDir, sessionEnds }: QuitOrderDeps) => {
  const startedAt = performance.now()
  let pageLoadedAt: number | null = null
  let startRestart: NodeJS.Timeout | null = null
  let quitting = false
  let closingFor: UpdateMoment | null = null
  let quitAsked = false
  let applyOnExit: { moment: UpdateMoment; runAfter: boolean } | null = null
  let opensAgain = false
  let forcedExit: NodeJS.Timeout | undefined

  const exit = (): void => {
    clearTimeout(forcedExit)
    if (opensAgain && !sessionEnds()) desktop.relaunchAfterExit()
    desktop.exit(0)
  }

  /** Ends the process after a time, whatever it is waiting for: otherwise the next start could never begin. */
  const exitWithin = (ms: number): void => {
    clearTimeout(forcedExit)
    forcedExit = setTimeout(() => {
      if (applyOnExit?.runAfter && !sessionEnds()) {
        updates()?.noteTry()
        desktop.relaunchAfterExit()
      }
      exit()
    }, ms)
  }

  const beginToQuit = (closeWithinMs: number): void => {
    quitting = true
    stopLan()
    exitWithin(closeWithinMs)
  }

  const askToClose = (moment: UpdateMoment): void => {
    closingFor = moment
    writer()?.post({ type: 'closeForUpdate', moment, backupDir })
  }

  const restartToUpdate = (moment: 'start' | 'asked'): void => {
    if (!updates()?.ready() || !writer() || quitting || closingFor) return
    updates()?.setRestarting(true)
    askToClose(moment)
  }

  /**
   * Restarts to install a ready update soon after the start, once in a run. If the writer declines, the update waits until
   * somebody asks for it or closes the program. So does an update that failed to install before: the program would close again
   * and again.
   */
  const considerStartRestart = (): void => {
    const now = performance.now()
    if (startRestart || pageLoadedAt === null || updates()?.state().state !== 'ready') return
    if (now - startedAt > START_WINDOW_MS || updates()?.triedBefore()) return
    const wait = Math.max(0, pageLoadedAt + START_RESTART_AFTER_MS - now)
    startRestart = setTimeout(restartToUpdate, wait, 'start')
  }

  const finishExit = async (): Promise<void> => {
    if (applyOnExit && !sessionEnds()) {
      const { moment, runAfter } = applyOnExit
      if (runAfter) updates()?.noteTry()
      const applied = await updates()
        ?.apply(moment, runAfter)
        .catch(() => false)
      if (!applied && runAfter) desktop.relaunchAfterExit()
    }
    exit()
  }

  return {
    quitting: () => quitting,
    /** Whether the program ends, or may be about to. */
    mayEnd: () => quitting || closingFor !== null,
    considerStartRestart,
    updateNow: () => restartToUpdate('asked'),

    pageLoaded: (): void => {
      if (pageLoadedAt !== null) return
      pageLoadedAt = performance.now()
      considerStartRestart()
    },

    /** To be called when the window is closed, or something else wants the program to end. */
    quit: (): 'go on' | 'hold' => {
      if (!writer()) return 'go on'
      if (quitting) {
        if (applyOnExit) applyOnExit.runAfter = false
        opensAgain = false
        return 'hold'
      }
      if (closingFor) {
        if (!quitAsked) setTimeout(() => desktop.exit(0), UPDATE_CLOSE_WITHIN_MS)
        quitAsked = true
        return 'hold'
      }
      if (updates()?.ready() && !sessionEnds()) {
        beginToQuit(UPDATE_CLOSE_WITHIN_MS)
        askToClose('quit')
      } else {
        beginToQuit(CLOSE_WITHIN_MS)
        writer()?.post({ type: 'close' })
      }
      return 'hold'
    },

    /** Ends the program, which then opens again. Not to be called while `mayEnd` answers true. */
    startAgain: (): void => {
      opensAgain = true
      beginToQuit(CLOSE_WITHIN_MS)
      writer()?.post({ type: 'close' })
    },

    closedForUpdate: (answer: UpdateCloseAnswer): void => {
      const moment = closingFor
      closingFor = null
      if (!moment) return
      if (answer.apply) {
        applyOnExit = { moment, runAfter: moment !== 'quit' && !quitAsked }
        if (moment !== 'quit') beginToQuit(UPDATE_CLOSE_WITHIN_MS)
        return
      }
      console.log(`main: the update waits (${answer.because})`)
      updates()?.setRestarting(false)
      if (quitAsked && moment !== 'quit') desktop.quit()
    },

    /** To be called when the writer's process has ended. Answers whether that was to be expected. */
    writerExited: (): boolean => {
      if (!quitting) return false
      exitWithin(UPDATE_CLOSE_WITHIN_MS)
      void finishExit()
      return true
    },
  }
}
