/**
 * What PCs and the cloud sign and send to each other, for the packages that carry and check it. Nothing here opens a
 * database.
 */
export { canonicalJson, utf8Length } from './log/canonical-json.ts'
export { type Entry, entryIdOf } from './log/entry.ts'
export type { EntryLog, PartedLog } from './log/entry-log.ts'
export { isEnvelope, isSignature, isTimeProof } from './log/envelope.ts'
export { byCodeUnits } from './log/position.ts'
export type { Head } from './log/reads.ts'
export type { Report } from './log/signed-reports.ts'
export type { Evidence } from './log/sync-evidence.ts'
export {
  type DeviceRetirement,
  isRetirementStatement,
  retirementText,
} from './oversight/retirement-statement.ts'
export {
  type Fields,
  fields,
  type Is,
  isFlag,
  isOne,
  isText,
  isWhole,
  listOf,
  maybe,
  orNone,
} from './projections/payload-fields.ts'
export { holdsInfinite, isPlainId, isRecord, isWholeNumber, NO_TIME_PROOF, unsafeText } from './vocabulary/checks.ts'
