/**
 * A PC's signed report of how many entries it has recorded, and up to what time. Peers pass it on; only that PC can make
 * one.
 */
import { canonicalJson, type Report } from '@corvessa/domain-core/signed'
import type { VerifyContext } from './verify-entries.ts'

export const reportText = (pharmacyId: string, { deviceId, sequence, at }: Omit<Report, 'signature'>): string =>
  canonicalJson(['deviceReport', pharmacyId, deviceId, sequence, at])

/** What is wrong with the report; null when it is genuine. */
export const verifyReport = async (
  report: Report,
  { pharmacyId, hasher, verifier, keys }: Omit<VerifyContext, 'store'>,
): Promise<'unknownDevice' | 'badSignature' | null> => {
  const key = keys.keyOf(report.deviceId)
  if (key?.pharmacyId !== pharmacyId) return 'unknownDevice'
  const hash = hasher.hash(reportText(pharmacyId, report))
  return (await verifier.verify(key.publicKey, hash, report.signature)) ? null : 'badSignature'
}
