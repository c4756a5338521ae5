/** The printers that this PC's system has, and jobs of raw bytes for them. */
import { NoSuchPrinter, printers, printRaw } from '@corvessa/shell/system'
import { type HardwarePorts, PrinterUnreachable } from './hardware-ports.ts'

const JOB_MS = 60_000

export const windowsSpooler = (system = { printers, printRaw }): HardwarePorts['spooler'] => {
  /**
   * The printers with a job that the system hasn't come back from. Each of those keeps one of this process's few threads,
   * on which PINs are checked too: such a printer gets no other job.
   */
  const busy = new Set<string>()

  return {
    printers: system.printers,
    printRaw: async (printer, documentName, bytes) => {
      const silent = new PrinterUnreachable(`"${printer}" doesn't answer.`)
      if (busy.has(printer)) throw silent
      busy.add(printer)
      const late = Promise.withResolvers<never>()
      const timer = setTimeout(() => late.reject(silent), JOB_MS)
      const job = system.printRaw(printer, documentName, bytes).finally(() => busy.delete(printer))
      try {
        await Promise.race([job, late.promise])
      } catch (error) {
        throw error instanceof NoSuchPrinter ? new PrinterUnreachable(error.message) : error
      } finally {
        clearTimeout(timer)
      }
    },
  }
}
