/** Calls to the operating system that need no window, for any process. */
import { spawn } from 'node:child_process'
import { constants } from 'node:fs'
import { type FileHandle, open, statfs } from 'node:fs/promises'

const spooler =
  process.platform === 'win32' ? await import('./windows/spooler.ts') : await import('./linux/printing.ts')
const windowsFolders = process.platform === 'win32' ? await import('./windows/system-folder.ts') : null
const windowsSession = process.platform === 'win32' ? await import('./windows/session.ts') : null

export interface InstalledPrinter {
  name: string
  /** The name of its port, for example a USB or TCP/IP port. */
  port: string
  isDefault: boolean
  /** Windows marks it as a network printer. */
  network: boolean
}

export const printers = async (): Promise<InstalledPrinter[]> => spooler.printers()

export { NoSuchPrinter } from './no-such-printer.ts'

/**
 * Sends bytes to a printer as they are. Rejects with `NoSuchPrinter` when the system has none of that name. Resolves with the
 * number of the job, which may still wait for the printer; null where the system tells none.
 */
export const printRaw = (printer: string, documentName: string, bytes: Uint8Array): Promise<number | null> =>
  spooler.printRaw(printer, documentName, bytes)

/**
 * "gone": the printer has all of the job. "waiting": the job waits, and the system knows no reason. The others are reasons why
 * it waits.
 */
export type JobState = 'gone' | 'waiting' | 'offline' | 'paperOut' | 'paused' | 'error'

export const jobState = (printer: string, job: number): Promise<JobState> => spooler.jobState(printer, job)

/** Takes a job back from the printer's queue. Answers whether it was still there. */
export const takeJobBack = (printer: string, job: number): Promise<boolean> => spooler.takeJobBack(printer, job)

/** Opens a file for reading so that, on Windows, nobody else can open, change or delete it until it is closed. */
export const holdFile = (file: string): Promise<FileHandle> => open(file, constants.O_RDONLY | holdFlag)
/** libuv's flag for opening without sharing; Node.js has it on Windows only. */
const holdFlag = process.platform === 'win32' ? 0x10000000 : 0

/** How many bytes the user may still write on the disk of this folder; null when the system doesn't say. */
export const freeBytes = async (folder: string): Promise<number | null> => {
  try {
    const { bavail, bsize } = await statfs(folder)
    return bavail * bsize
  } catch {
    return null
  }
}

/** Starts a program that goes on when this one has ended. Resolves with its process id once it runs. */
export const startDetached = (
  file: string,
  options: { args: string[]; env?: NodeJS.ProcessEnv; hidden?: boolean },
): Promise<number> =>
  new Promise((resolve, reject) => {
    const { args, env, hidden = false } = options
    const program = spawn(file, args, { detached: true, stdio: 'ignore', windowsHide: hidden, env: env ?? process.env })
    program.once('error', reject)
    program.once('spawn', () => {
      program.unref()
      resolve(program.pid ?? 0)
    })
  })

/** Where Windows keeps its own programs: those started by full path can't be replaced by others of their name. */
export const systemFolder = (): string => {
  if (!windowsFolders) throw new Error('Only Windows has a system folder')
  return windowsFolders.systemFolder()
}

/** Whether the user is logging off or the PC shuts down. */
export const sessionEnds = (): boolean => windowsSession?.sessionEnds() ?? false
