/** The devices and services that printing needs, as functions that a test can replace. Each does its work, or rejects. */
import type { InstalledPrinter } from '@corvessa/shell/system'
import { DEFAULT_SETUP, type HardwareStore, memoryStore } from './hardware-file.ts'

/**
 * Nothing was printed, since the printer or its driver doesn't answer. Any other error means that the printing itself failed.
 */
export class PrinterUnreachable extends Error {
  override readonly name = 'PrinterUnreachable'
}

export interface HardwarePorts {
  spooler: {
    printers(): Promise<InstalledPrinter[]>
    printRaw(printer: string, documentName: string, bytes: Uint8Array): Promise<void>
  }
  network: { send(host: string, port: number, bytes: Uint8Array): Promise<void> }
  driver: { printPage(printer: string, html: string): Promise<void> }
  store: HardwareStore
  share: { copy(text: string): Promise<void>; openLink(url: string): Promise<void> }
}

/** For a writer without a counter around it, as in tests. */
export const noHardware = (): HardwarePorts => {
  const fail = async () => {
    throw new PrinterUnreachable('This counter has no printer.')
  }
  return {
    spooler: { printers: async () => [], printRaw: fail },
    network: { send: fail },
    driver: { printPage: fail },
    store: memoryStore(DEFAULT_SETUP),
    share: { copy: fail, openLink: fail },
  }
}
