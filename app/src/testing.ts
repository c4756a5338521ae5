/** What tests and benchmarks may reach besides the running program. */
import { existsSync } from 'node:fs'
import path from 'node:path'
import { openDesktop } from '@corvessa/shell'
import { loadOrCreateDeviceSecrets } from './main/sealed-device.ts'
import { openWriter, type Writer } from './writer/open-writer.ts'

export { purchaseOrderTextWords, purchaseOrderWords, receiptWords } from './shared/paper-words.ts'
export { openEncryptedDatabase } from './writer/encrypted-database.ts'

/** The file that starts the program. */
export const program = path.join(import.meta.dirname, 'main/main.ts')

const deviceFile = (userData: string) => path.join(userData, 'device.sealed')

const deviceSecrets = (userData: string) => {
  const folder = path.join(import.meta.dirname, '..')
  const { sealer } = openDesktop({ name: 'Corvessa', id: 'test', folder, userData })
  return loadOrCreateDeviceSecrets(deviceFile(userData), sealer)
}

/** Unless it is a PC's already, the data folder becomes that of one set up without the cloud, where nobody works yet. */
export const setUpPc = (userData: string): void => {
  if (!existsSync(deviceFile(userData))) deviceSecrets(userData)
}

/** Opens the records in a data folder on which no program runs; a new PC's when there are none. */
export const openRecords = (userData: string): Promise<Writer> =>
  openWriter({
    file: path.join(userData, 'pharmacy.db'),
    secrets: deviceSecrets(userData),
    ownerVerified: false,
    onFirstSetupDone: () => {},
    chainMarkFile: `${userData}-chain/test.mark`,
    lanKeys: null,
    lanSync: false,
  })
