/**
 * Reads a workbook in a process of its own, since one of a few kilobytes may take gigabytes to read. The process is started as
 * all others of the program are, and ends with this one.
 */
import { fork } from 'node:child_process'
import path from 'node:path'
import type { WorkbookRow } from '@corvessa/domain-core'
import type { ImportFailure, Unread } from '../../shared/opening-import.ts'

export type WorkbookRead =
  /** `file` is the workbook's identity: the SHA-256 of its bytes. */
  { ok: true; file: string; rows: WorkbookRow[]; unread: Unread } | { ok: false; failure: ImportFailure }

/** What the process sends: the rows in parts, so that no sale waits for them, and then the result. */
export type FromReading =
  { rows: WorkbookRow[] } | { ok: true; file: string; unread: Unread } | { ok: false; failure: ImportFailure }

export type ReadWorkbook = (file: string, dropped: AbortSignal) => Promise<WorkbookRead>

/** The process's file lies beside this one. In the installed program both are JavaScript. */
const PROCESS = path.join(import.meta.dirname, `reading-process${path.extname(import.meta.filename)}`)
const FAILED = 1
/** Reading is given up after this time. Even the largest workbook takes only seconds on an old PC. */
const GIVEN_UP_AFTER_MS = 60_000

export const readWorkbook: ReadWorkbook = (file, dropped) =>
  new Promise((resolve, reject) => {
    dropped.throwIfAborted()
    const reading = fork(PROCESS, [file], {
      serialization: 'advanced',
      execArgv: ['--title=Corvessa workbook'],
      timeout: GIVEN_UP_AFTER_MS,
      killSignal: 'SIGKILL',
    })
    const stop = () => void reading.kill('SIGKILL')
    dropped.addEventListener('abort', stop)
    const rows: WorkbookRow[] = []
    reading.on('message', (said: FromReading) => {
      if ('rows' in said) rows.push(...said.rows)
      else resolve(said.ok ? { ...said, rows } : said)
    })
    reading.once('error', reject)
    // The process's last message arrives before this event.
    reading.once('close', code => {
      dropped.removeEventListener('abort', stop)
      if (dropped.aborted || code === FAILED) reject(new Error(`The reading of a workbook ended with ${code}.`))
      else resolve({ ok: false, failure: 'tooBig' }) // it ran out of memory, or of time
    })
  })
