/** Windows' print spooler: its printers, and jobs of raw bytes that reach a printer as they are. */
import { promisify } from 'node:util'
import koffi from 'koffi'
import { NoSuchPrinter } from '../no-such-printer.ts'
import type { InstalledPrinter, JobState } from '../system.ts'

const winspool = koffi.load('winspool.drv')

koffi.struct('PRINTER_INFO_5W', {
  pPrinterName: 'str16',
  pPortName: 'str16',
  Attributes: 'uint32',
  DeviceNotSelectedTimeout: 'uint32',
  TransmissionRetryTimeout: 'uint32',
})
koffi.struct('DOC_INFO_1W', { pDocName: 'str16', pOutputFile: 'str16', pDatatype: 'str16' })

const enumPrinters = winspool.func(
  'bool __stdcall EnumPrintersW(uint32 flags, void *name, uint32 level, void *buffer, uint32 size, _Out_ uint32 *needed, _Out_ uint32 *count)',
)
const getDefaultPrinter = winspool.func('bool __stdcall GetDefaultPrinterW(void *buffer, _Inout_ uint32 *characters)')

const localAndConnected = 2 | 4 // PRINTER_ENUM_LOCAL, PRINTER_ENUM_CONNECTIONS
const networkAttribute = 0x10 // PRINTER_ATTRIBUTE_NETWORK

/**
 * The name of the default printer, or null when Windows gives none.
 */
const defaultPrinter = (): string | null => {
  const buffer = Buffer.alloc(1_024)
  // In: the room in characters, 1,024 bytes / 2. Out: the length with the closing null. "Receipt"
  // comes back as 8, so (8 - 1) * 2 = 14 bytes are read.
  const characters = [512]
  if (!getDefaultPrinter(buffer, characters)) return null
  return buffer.toString('utf16le', 0, ((characters[0] ?? 1) - 1) * 2)
}

export const printers = (): InstalledPrinter[] => {
  const needed = [0]
  const count = [0]
  // The first call has no buffer and is there to learn the size in bytes. If none is needed, there
  // are no printers to list. The 5 has to match the structure decoded below.
  enumPrinters(localAndConnected, null, 5, null, 0, needed, count)
  if (!needed[0]) return []
  // The buffer takes more than the structures: the names they point to lie in it as well. That is
  // why the number of printers comes from `count` and not from the size.
  const buffer = Buffer.alloc(needed[0])
  if (!enumPrinters(localAndConnected, null, 5, buffer, buffer.length, needed, count))
    throw new Error("Windows couldn't list its printers.")
  // Without a default printer this is null, which equals no name, so no printer is marked as the
  // default.
  const chosen = defaultPrinter()
  const found: { pPrinterName: string; pPortName: string; Attributes: number }[] = koffi.decode(
    buffer,
    koffi.array('PRINTER_INFO_5W', count[0] ?? 0),
  )
  return found.map(({ pPrinterName, pPortName, Attributes }) => ({
    name: pPrinterName,
    port: pPortName,
    isDefault: pPrinterName === chosen,
    network: (Attributes & networkAttribute) !== 0,
  }))
}

/** Each call runs on a thread of its own, so that the process goes on while the spooler works. */
const call = (definition: string) => promisify(winspool.func(definition).async)
const openPrinter = call('bool __stdcall OpenPrinterW(str16 name, _Out_ void **printer, void *defaults)')
const startDocPrinter = call('uint32 __stdcall StartDocPrinterW(void *printer, uint32 level, DOC_INFO_1W *document)')
const startPagePrinter = call('bool __stdcall StartPagePrinter(void *printer)')
const writePrinter = call(
  'bool __stdcall WritePrinter(void *printer, void *bytes, uint32 count, _Out_ uint32 *written)',
)
const endPagePrinter = call('bool __stdcall EndPagePrinter(void *printer)')
const endDocPrinter = call('bool __stdcall EndDocPrinter(void *printer)')
const closePrinter = call('bool __stdcall ClosePrinter(void *printer)')

const getJob = call(
  'bool __stdcall GetJobW(void *printer, uint32 job, uint32 level, void *buffer, uint32 size, _Out_ uint32 *needed)',
)
const setJob = call('bool __stdcall SetJobW(void *printer, uint32 job, uint32 level, void *info, uint32 command)')
const getPrinter = call(
  'bool __stdcall GetPrinterW(void *printer, uint32 level, void *buffer, uint32 size, _Out_ uint32 *needed)',
)

/**
 * Opens the printer for as long as `use` takes. A printer that can't be opened gives
 * `NoSuchPrinter`, which callers can tell from the plain errors thrown later.
 */
const withPrinter = async <Result>(name: string, use: (printer: unknown) => Promise<Result>): Promise<Result> => {
  const opened = [null]
  if (!(await openPrinter(name, opened, null))) throw new NoSuchPrinter(`Windows has no printer named "${name}".`)
  try {
    // The `await` matters: without it `finally` would close the handle while `use` is still
    // working with it.
    return await use(opened[0])
  } finally {
    await closePrinter(opened[0])
  }
}

/**
 * Sends the bytes as one document of one page and answers the job's number, which `jobState` and
 * `takeJobBack` take. Each start has its end, also on failure.
 */
export const printRaw = (name: string, documentName: string, bytes: Uint8Array): Promise<number> =>
  withPrinter(name, async printer => {
    // 0 means that no document was started, so there is none to end; hence this check stands
    // before the `try`.
    const job = await startDocPrinter(printer, 1, { pDocName: documentName, pOutputFile: null, pDatatype: 'RAW' })
    if (!job) throw new Error(`"${name}" wouldn't start a RAW print job.`)
    try {
      if (!(await startPagePrinter(printer))) throw new Error(`"${name}" wouldn't start a page.`)
      const written = [0]
      // The page is ended before the outcome is judged, so it is closed whether the write
      // succeeded, failed or rejected.
      const took = await writePrinter(printer, bytes, bytes.length, written).finally(() => endPagePrinter(printer))
      // A write can succeed and still take fewer bytes than it was given; 300 of 500 is a failure
      // here too.
      if (!took || written[0] !== bytes.length)
        throw new Error(`"${name}" took ${written[0]} of ${bytes.length} bytes.`)
    } finally {
      await endDocPrinter(printer)
    }
    return job
  })

/** What the spooler writes of a job or a printer; null when there is none such. */
const read = async (get: (buffer: Buffer | null, size: number, needed: number[]) => Promise<boolean>) => {
  // Asks twice, as `printers` does: first for the size, then for the content. A job that vanishes
  // between the two calls makes the second one fail, which also gives null.
  const needed = [0]
  await get(null, 0, needed)
  if (!needed[0]) return null
  const buffer = Buffer.alloc(needed[0])
  return (await get(buffer, buffer.length, needed)) ? buffer : null
}

/** In `JOB_INFO_1W` the status comes after the number and six texts. */
const JOB_STATUS_AT = 56
/** JOB_STATUS_DELETING, _PRINTED, _DELETED, _COMPLETE and _RETAINED: nothing more of it comes out. */
const JOB_OVER = 0x4 | 0x80 | 0x100 | 0x1000 | 0x2000

type Why = Exclude<JobState, 'gone' | 'waiting'>
/** JOB_STATUS_PAUSED, _ERROR, _OFFLINE, _PAPEROUT, _BLOCKED_DEVQ and _USER_INTERVENTION. */
const JOB_WHY: readonly [number, Why][] = [
  [0x40, 'paperOut'],
  [0x20, 'offline'],
  [0x2 | 0x200 | 0x400, 'error'],
  [0x1, 'paused'],
]
/** PRINTER_STATUS_PAUSED, _ERROR, _PAPER_JAM, _PAPER_OUT, _PAPER_PROBLEM, _OFFLINE, _NOT_AVAILABLE, _USER_INTERVENTION, _DOOR_OPEN. */
const PRINTER_WHY: readonly [number, Why][] = [
  [0x10, 'paperOut'],
  [0x80 | 0x1000, 'offline'],
  [0x2 | 0x8 | 0x40 | 0x100000 | 0x400000, 'error'],
  [0x1, 'paused'],
]
const WORKS_OFFLINE = 0x400 // PRINTER_ATTRIBUTE_WORK_OFFLINE, which Windows sets for a USB printer that is off

/**
 * The first entry that matches wins, so the order of a table is its order of precedence. A job
 * with status 0x22 has both 0x20 and 0x2 set and is reported as "offline", which stands before
 * "error".
 */
const whyIn = (known: readonly [number, Why][], status: number): Why | undefined =>
  known.find(([flags]) => (status & flags) !== 0)?.[1]

/**
 * Looks at the job first and asks about the printer only when the job gives no reason of its own.
 */
export const jobState = (name: string, job: number): Promise<JobState> =>
  withPrinter(name, async printer => {
    const found = await read((...into) => getJob(printer, job, 1, ...into))
    // The number takes 4 bytes and 4 of padding, then come six pointers of 8 bytes in a 64-bit
    // process: 8 + 48 = 56. A job that the spooler no longer knows counts as over.
    const status = found?.readUInt32LE(JOB_STATUS_AT) ?? JOB_OVER
    // Comes before the reasons: a job with 0x80 and 0x1 set is "gone", not "paused".
    if ((status & JOB_OVER) !== 0) return 'gone'
    const why = whyIn(JOB_WHY, status)
    if (why) return why
    // Level 6 is nothing but the status, at offset 0. The attributes are not in it and need level
    // 5.
    const level6 = await read((...into) => getPrinter(printer, 6, ...into))
    const level5 = await read((...into) => getPrinter(printer, 5, ...into))
    const { Attributes = 0 } = level5 ? koffi.decode(level5, 'PRINTER_INFO_5W') : {}
    // A status flag goes before the attribute. With status 0 and attributes 0x440 the flag 0x400
    // is set, so the answer is "offline"; without it the job is merely "waiting".
    return (
      whyIn(PRINTER_WHY, level6?.readUInt32LE() ?? 0) ?? ((Attributes & WORKS_OFFLINE) !== 0 ? 'offline' : 'waiting')
    )
  })

/**
 * Level 0 with no info changes nothing about the job but carries out the command. Resolves to
 * false when Windows refuses, and rejects when the printer can't be opened.
 */
export const takeJobBack = (name: string, job: number): Promise<boolean> =>
  withPrinter(name, printer => setJob(printer, job, 0, null, 5)) // JOB_CONTROL_DELETE
