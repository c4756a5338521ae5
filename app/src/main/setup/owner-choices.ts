/** The businesses and pharmacies that an owner can choose from while they set a PC up. */
import {
  type Answer,
  type CloudClient,
  MAX_DEVICES_PER_PHARMACY,
  type OwnerPharmacyDetail,
  SetupError,
} from '@corvessa/cloud'
import { isRecord, isText } from '@corvessa/domain-core/signed'
import type { ListedPc } from '../../shared/device-setup.ts'

/**
 * The PCs in the cloud's answer. An answer without a list fails: taken for a pharmacy without PCs, this one would join it
 * without asking.
 */
export const listedPcs = ({ pcs }: Answer<OwnerPharmacyDetail>): ListedPc[] => {
  if (!Array.isArray(pcs)) throw new SetupError({ code: 'internal' })
  return pcs.flatMap(listedPc).slice(0, MAX_DEVICES_PER_PHARMACY)
}

const listedPc = (pc: unknown): ListedPc[] => {
  const { deviceId, receiptPrefix, name, lastSeenAt } = isRecord(pc) ? pc : {}
  if (!isText(deviceId) || !isText(receiptPrefix)) return []
  const seen = Number.isSafeInteger(lastSeenAt) ? Number(lastSeenAt) : null
  return [{ deviceId, receiptPrefix, name: isText(name) ? name : null, lastSeenAt: seen }]
}

const OUT_OF_USE_MS = 3 * 24 * 3_600_000

/** Of the PCs that were not seen for days, the one that was seen longest ago. */
export const suggestedReplacement = (pcs: readonly ListedPc[], now: number): string | null => {
  const seenAt = ({ lastSeenAt }: ListedPc) => lastSeenAt ?? 0
  const [longest] = pcs
    .filter(pc => pc.lastSeenAt === null || now - pc.lastSeenAt >= OUT_OF_USE_MS)
    .sort((a, b) => seenAt(a) - seenAt(b) || (a.receiptPrefix < b.receiptPrefix ? -1 : 1))
  return longest?.deviceId ?? null
}

/** Whether this is an owner of the pharmacy. Fails when the password is wrong. */
export const isOwnerOf = async (
  cloud: CloudClient,
  { email, password, pharmacyId }: { email: string; password: string; pharmacyId: string },
): Promise<boolean> => {
  const token = await cloud.signIn(email, password)
  try {
    return (await cloud.pharmacies(token)).some(pharmacy => pharmacy.pharmacyId === pharmacyId)
  } finally {
    void cloud.signOut(token).catch(() => {}) // nobody needs to wait for it
  }
}
