/** Windows' print spooler: its printers, and jobs of raw bytes that reach a printer as they are. */
import { promisify } from 'node:util'
import koffi from 'koffi'
import { NoSuchPrinter } from '../no-such-printer.ts'
import type { InstalledPrinter } from '../system.ts'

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

const defaultPrinter = (): string | null => {
  const buffer = Buffer.alloc(1_024)
  const characters = [512]
  if (!getDefaultPrinter(buffer, characters)) return null
  return buffer.toString('utf16le', 0, ((characters[0] ?? 1) - 1) * 2)
}

export const printers = (): InstalledPrinter[] => {
  const needed = [0]
  const count = [0]
  enumPrinters(localAndConnected, null, 5, null, 0, needed, count)
  if (!needed[0]) return []
  const buffer = Buffer.alloc(needed[0])
  if (!enumPrinters(localAndConnected, null, 5, buffer, buffer.length, needed, count))
    throw new Error("Windows couldn't list its printers.")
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

export const printRaw = async (name: string, documentName: string, bytes: Uint8Array): Promise<void> => {
  const opened = [null]
  if (!(await openPrinter(name, opened, null))) throw new NoSuchPrinter(`Windows has no printer named "${name}".`)
  const printer = opened[0]
  try {
    if (!(await startDocPrinter(printer, 1, { pDocName: documentName, pOutputFile: null, pDatatype: 'RAW' })))
      throw new Error(`"${name}" wouldn't start a RAW print job.`)
    try {
      if (!(await startPagePrinter(printer))) throw new Error(`"${name}" wouldn't start a page.`)
      const written = [0]
      const took = await writePrinter(printer, bytes, bytes.length, written).finally(() => endPagePrinter(printer))
      if (!took || written[0] !== bytes.length)
        throw new Error(`"${name}" took ${written[0]} of ${bytes.length} bytes.`)
    } finally {
      await endDocPrinter(printer)
    }
  } finally {
    await closePrinter(printer)
  }
}
