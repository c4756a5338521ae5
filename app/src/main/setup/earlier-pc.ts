/**
 * Sets a retired PC up afresh: the computer becomes a new PC, in its pharmacy or in another, and all of the old one stays on
 * the disk.
 *
 * 1. Nothing is deleted. The earlier PC's secrets hold the key of its records, and its records may hold entries that nobody
 *    else has.
 * 2. In the same pharmacy the new PC goes on with the records that are here, and passes on what they hold. Another pharmacy's
 *    key doesn't open them: there they are put away first. So is an older copy that was put back.
 * 3. If the program ends between two steps, the next start finds either the retired PC, or no PC and the note of whose the
 *    records are.
 */
import { existsSync, renameSync, rmSync } from 'node:fs'
import path from 'node:path'
import { fields, isText, orNone } from '@corvessa/domain-core/signed'
import { BESIDE_DATABASE } from '../../shared/database-files.ts'
import type { DeviceSecrets } from '../../shared/device-secrets.ts'
import { FOUND_RECORDS } from '../../shared/found-records.ts'
import type { MayLeave } from '../../shared/retirements.ts'
import { bytesOf, writeWhole } from '../sealed-file.ts'

/** The note beside the records that a retired PC has left: whose they are. */
interface LeftRecords {
  /** The pharmacy whose new PC goes on with the records; null when none does. */
  pharmacyId: string | null
  /** The name under which the earlier PC's files were put aside. */
  name: string
}

const isLeftRecords = fields<LeftRecords>({
  pharmacyId: orNone(isText),
  name: (value): value is string => isText(value) && /^[A-Za-z0-9-]*$/.test(value),
})

const RECORDS = 'pharmacy.db'
/** Files that belong to one pharmacy, the records first. */
const OF_ONE_PHARMACY = [
  ...['', ...BESIDE_DATABASE].map(end => RECORDS + end),
  ...['drafts.json', 'backup-checked.json', 'lan-proven.sealed'],
]

const besides = (deviceFile: string) => (name: string) => path.join(path.dirname(deviceFile), name)
const leftFile = 'records-left.json'
const called = (file: string, name: string): string => file.replace('.', `-${name}.`)

/** Finds a name that isn't taken: PCs of two pharmacies may have the same letters. */
const freeName = (deviceFile: string, receiptPrefix: string): string => {
  const beside = besides(deviceFile)
  const letters = receiptPrefix.replace(/[^A-Za-z0-9]/g, '')
  const isTaken = (name: string) =>
    [path.basename(deviceFile), RECORDS].some(file => existsSync(beside(called(file, name))))
  let name = letters
  for (let number = 2; isTaken(name); number++) name = `${letters}-${number}`
  return name
}

/** Puts the retired PC's secrets aside. After this the computer belongs to no pharmacy. */
export const leaveEarlierPc = (
  deviceFile: string,
  { pharmacyId, receiptPrefix }: DeviceSecrets['identity'],
  may: Exclude<MayLeave, 'no'>,
): void => {
  const beside = besides(deviceFile)
  const goesOn = may === 'withRecords'
  const left: LeftRecords = { pharmacyId: goesOn ? pharmacyId : null, name: freeName(deviceFile, receiptPrefix) }
  writeWhole(beside(leftFile), JSON.stringify(left))
  renameSync(deviceFile, beside(called(path.basename(deviceFile), left.name)))
}

/** Whether this computer was a PC, and has not become the next one yet. */
export const hasLeftPc = (deviceFile: string): boolean => existsSync(besides(deviceFile)(leftFile))

/**
 * Reads the note. Fails when it doesn't say whose the records are: with another pharmacy's key this computer would never open
 * them.
 */
const leftRecords = (file: string): LeftRecords | null => {
  const bytes = bytesOf(file)
  if (!bytes) return null
  const left: unknown = JSON.parse(String(bytes))
  if (isLeftRecords(left)) return left
  throw new Error(`${file} doesn't say whose the records are.`)
}

/** To be called before this computer becomes a PC of the pharmacy: puts records away that the new PC can't go on with. */
export const makeRoomFor = (pharmacyId: string, deviceFile: string): void => {
  const beside = besides(deviceFile)
  const left = leftRecords(beside(leftFile))
  if (!left) {
    // The records are of a PC whose own file was lost. Whose they are shows when the writer tries to open them.
    if (existsSync(beside(RECORDS))) writeWhole(beside(FOUND_RECORDS), '')
    return
  }
  // If the records have been moved already, the files beside them follow, so that they don't end up beside new records.
  if (left.pharmacyId === pharmacyId && existsSync(beside(RECORDS))) return
  for (const file of OF_ONE_PHARMACY) {
    if (existsSync(beside(file))) renameSync(beside(file), beside(called(file, left.name)))
  }
  rmSync(beside(leftFile))
}
