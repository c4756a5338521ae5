/** What tests and benchmarks may reach besides the running program. */
import path from 'node:path'
import { openDesktop } from '@corvessa/shell'
import { loadOrCreateDeviceSecrets } from './main/sealed-device.ts'
import { openWallClock, openWriter, type Writer } from './writer/open-writer.ts'

export { purchaseOrderTextWords, purchaseOrderWords, receiptWords } from './shared/paper-words.ts'

/** The file that starts the program. */
export const program = path.join(import.meta.dirname, 'main/main.ts')

/** Opens the records in a data folder on which no program runs; a new PC's when there are none. */
export const openRecords = (userData: string): Promise<Writer> => {
  const { sealer } = openDesktop({
    name: 'Corvessa',
    id: 'test',
    folder: path.join(import.meta.dirname, '..'),
    userData,
  })
  return openWriter({
    file: path.join(userData, 'pharmacy.db'),
    secrets: loadOrCreateDeviceSecrets(path.join(userData, 'device.sealed'), sealer),
    openClock: openWallClock,
    ownerVerified: false,
    onFirstSetupDone: () => {},
  })
}
