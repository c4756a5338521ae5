/** The printers that this PC's system has, and jobs of raw bytes for them. */
import { type JobState, jobState, NoSuchPrinter, printers, printRaw, takeJobBack } from '@corvessa/shell/system'
import { type HardwarePorts, PrinterUnreachable } from './hardware-ports.ts'

const JOB_MS = 60_000
/** After this time a receipt is in its printer, unless something is wrong. */
const IN_PRINTER_MS = 4_000
const LOOK_EVERY_MS = 200

const WHY_NOT: Record<Exclude<JobState, 'gone' | 'waiting'>, string> = {
  offline: 'is off, or not connected',
  paperOut: 'is out of paper',
  paused: 'is paused in Windows',
  error: 'has an error',
}

const SYSTEM = { printers, printRaw, jobState, takeJobBack }

export const windowsSpooler = (system: typeof SYSTEM = SYSTEM) => {
  /**
   * The printers for which a call to the system hasn't returned. Each such call keeps one of this process's few threads, on
   * which PINs are checked too, so such a printer gets no other job.
   */
  const busy = new Set<string>()

  /**
   * Waits until a job is in its printer. The system also takes jobs for a printer that is off, and prints them all once it is
   * on: hours later the paper would come out, and the drawer open by itself. So such a job is taken back. If the system knows
   * no reason why a job still waits, it is being printed.
   */
  const seeThrough = async (printer: string, job: number): Promise<void> => {
    for (let waited = 0; ; waited += LOOK_EVERY_MS) {
      const state = await system.jobState(printer, job).catch(() => 'gone' as const)
      if (state === 'gone') return
      if (waited >= IN_PRINTER_MS) {
        if (state === 'waiting' || !(await system.takeJobBack(printer, job))) return
        throw new PrinterUnreachable(`"${printer}" ${WHY_NOT[state]}.`)
      }
      await new Promise(resolve => setTimeout(resolve, LOOK_EVERY_MS))
    }
  }

  /** Makes a call for a printer that may never return. After a minute the printer counts as unreachable. */
  const within = async (printer: string, work: () => Promise<void>): Promise<void> => {
    const silent = new PrinterUnreachable(`"${printer}" doesn't answer.`)
    if (busy.has(printer)) throw silent
    busy.add(printer)
    const late = Promise.withResolvers<never>()
    const timer = setTimeout(() => late.reject(silent), JOB_MS)
    const job = work().finally(() => busy.delete(printer))
    try {
      await Promise.race([job, late.promise])
    } catch (error) {
      throw error instanceof NoSuchPrinter ? new PrinterUnreachable(error.message) : error
    } finally {
      clearTimeout(timer)
    }
  }

  return {
    printers: system.printers,
    printRaw: (printer, documentName, bytes) =>
      within(printer, async () => {
        const job = await system.printRaw(printer, documentName, bytes)
        if (job !== null) await seeThrough(printer, job)
      }),
    /** Waits until the printer has a job that something else gave to the system. */
    seeThrough: (printer: string, job: number | null) =>
      job === null ? Promise.resolve() : within(printer, () => seeThrough(printer, job)),
  } satisfies HardwarePorts['spooler'] & { seeThrough: unknown }
}
