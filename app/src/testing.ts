/** What tests and benchmarks may reach besides the running program. */
import { generateKeyPairSync, randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import path from 'node:path'
import { openSealer } from '@corvessa/shell'
import { publicKeyOf, type TimeKey } from '@corvessa/sync'
import { loadOrCreateDeviceSecrets, writeSealedDevice } from './main/sealed-device.ts'
import { writeSealedFile } from './main/sealed-file.ts'
import { openWriter, type Writer, type WriterDeps } from './writer/open-writer.ts'
import { scryptPinHasher } from './writer/pin-hashing.ts'

export { NOT_REGISTERED } from './shared/backups.ts'
export type { DeviceAnswer, DeviceCall, DeviceStatus, LanAnswer, LanCall } from './shared/device-setup.ts'
export {
  IMPORT_SORTS,
  type OpeningImportAnswer,
  type OpeningImportRequestOf,
  type OpeningImportType,
} from './shared/opening-import.ts'
export { purchaseOrderTextWords, purchaseOrderWords, receiptWords } from './shared/paper-words.ts'
export type { RequestKind, WriterRequest, WriterResult } from './shared/writer-requests.ts'
export { openOwnBackups } from './writer/backups/own-backups.ts'
export { openRecoveries } from './writer/backups/recoveries.ts'
export { openDemoClock, openDemoTimeKey } from './writer/demo/demo-clock.ts'
export { openEncryptedDatabase } from './writer/encrypted-database.ts'
export { openExports } from './writer/exports/exports.ts'
export { openOpeningImport } from './writer/opening-import/opening-import.ts'
export { readWorkbook } from './writer/opening-import/read-workbook.ts'
export { openTurn } from './writer/pace.ts'
export { copyBetweenParts, copyLog, copyWhenQuiet } from './writer/quiet-copying.ts'
export { pacedLog } from './writer/sync/paced-log.ts'
export { scryptPinHasher }

/** The file that starts the program. */
export const program = path.join(import.meta.dirname, 'main/main.ts')

/** The folder of the built page. */
export const builtPage = path.join(import.meta.dirname, '../dist/page')

const deviceFile = (userData: string) => path.join(userData, 'device.sealed')

const sealerOf = (userData: string) => openSealer({ packaged: false, userData })

const deviceSecrets = (userData: string) => loadOrCreateDeviceSecrets(deviceFile(userData), sealerOf(userData))

/** Unless it is a PC's already, the data folder becomes that of one set up without the cloud, where nobody works yet. */
export const setUpPc = (userData: string): void => {
  if (!existsSync(deviceFile(userData))) deviceSecrets(userData)
}

/**
 * The data folders, each under its PC's id, become those of one pharmacy's PCs, as if the cloud with these keys had
 * registered them. Ama Mensah is its Owner.
 */
export const registerPcs = async (
  folders: Readonly<Record<string, string>>,
  pin: string,
  timeKeys: TimeKey[] = [],
): Promise<void> => {
  const databaseKey = randomBytes(32).toString('hex')
  const owner = { staffMemberId: 'ama', name: 'Ama Mensah', pinHash: await scryptPinHasher.hash(pin) }
  const setup = {
    owner: { ...owner, pharmacistRegistration: null },
    pharmacy: { name: 'Adom Pharmacy', town: 'Accra', phone: '+233241234567' },
    taxRegistration: null,
  }
  const pcs = Object.entries(folders).map(([id, userData], at) => {
    const signingKey = generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }).toString()
    const receiptPrefix = `A${String.fromCharCode(65 + at)}`
    const identity = { id, businessId: 'business', pharmacyId: 'pharmacy', receiptPrefix }
    const registered = { cloudUrl: 'http://127.0.0.1:9', setup: at === 0 ? setup : null }
    const key = {
      deviceId: id,
      pharmacyId: 'pharmacy',
      publicKey: publicKeyOf(signingKey),
      receiptPrefix,
      retiredAt: null,
    }
    return { userData, key, device: { identity, databaseKey, signingKey, registered } }
  })
  for (const { userData, device } of pcs) {
    const sealer = sealerOf(userData)
    writeSealedDevice(deviceFile(userData), sealer, { device })
    const keys = pcs.map(({ key }) => key)
    writeSealedFile(path.join(userData, 'lan-keys.sealed'), sealer, { version: 1, keys, timeKeys })
  }
}

/**
 * Opens the records in a data folder on which no program runs; a new PC's when there are none. With `demo`, by another
 * clock than the PC's.
 */
export const openRecords = (userData: string, demo: WriterDeps['demo'] = null): Promise<Writer> =>
  openWriter({
    file: path.join(userData, 'pharmacy.db'),
    secrets: deviceSecrets(userData),
    ownerVerified: false,
    onFirstSetupDone: () => {},
    chainMarkFile: `${userData}-chain/test.mark`,
    lanKeys: null,
    lanSync: false,
    demo,
  })
