/** Fetches the keys of the pharmacy's PCs from the cloud, and what else is in the same answer. */
import { type CloudClient, MAX_DEVICES_PER_PHARMACY, proofFor, SetupError } from '@corvessa/cloud'
import { isRecord, isWhole, listOf } from '@corvessa/domain-core/signed'
import { type DeviceKey, type HeldKeys, isDeviceKey, timeKeysIn } from '@corvessa/sync'
import type { DeviceSecrets } from '../shared/device-secrets.ts'
import type { SplitReport } from '../shared/writer-messages.ts'

export interface FetchedKeys {
  list: HeldKeys
  /** The signed statements that listed PCs are retired, not checked yet. */
  retirements: unknown[]
  /** The cloud's signed word of what it holds of the pharmacy, as it came; null when it gave none. */
  held: unknown
  splits: SplitReport[]
}

/** A key may have more members here, `retirement` and `split`, which aren't kept with it. */
const isKeyList = listOf(isDeviceKey)

export const fetchPharmacyKeys = async (
  cloud: CloudClient,
  { identity, signingKey }: DeviceSecrets,
): Promise<FetchedKeys> => {
  const { id: deviceId, pharmacyId } = identity
  const answer = await cloud.keys(await proofFor(cloud, { deviceId, pharmacyId, signingKey }, 'keys'))
  const { keys, version, timeKeys, held = null } = answer
  // A PC that the list lacks counts as retired for good, and a wrong list could never be mended, since no later one has a
  // lower version.
  const isSound =
    isKeyList(keys) &&
    isWhole(version) &&
    keys.every(key => key.pharmacyId === pharmacyId) &&
    keys.some(key => key.deviceId === deviceId)
  if (!isSound) throw new SetupError({ code: 'internal' })
  const told: readonly (DeviceKey & { retirement?: unknown; split?: unknown })[] = keys
  return {
    list: {
      version,
      keys: keys.map(({ deviceId, pharmacyId, publicKey, receiptPrefix, retiredAt }) => ({
        deviceId,
        pharmacyId,
        publicKey,
        retiredAt,
        ...(receiptPrefix !== undefined && { receiptPrefix }),
      })),
      timeKeys: timeKeysIn(timeKeys),
    },
    retirements: told.flatMap(({ retirement }) => retirement ?? []).slice(0, MAX_DEVICES_PER_PHARMACY),
    held,
    splits: told
      .flatMap(({ deviceId, split }) => {
        if (!isRecord(split)) return []
        const { sequence, how, at } = split
        return [{ deviceId, sequence, how, at }]
      })
      .slice(0, MAX_DEVICES_PER_PHARMACY),
  }
}
