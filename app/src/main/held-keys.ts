/**
 * The public keys of the pharmacy's PCs, as the cloud last sent them. They are kept sealed on the disk, so that the PCs know
 * each other without the cloud too.
 */

import { isWhole, listOf } from '@corvessa/domain-core/signed'
import { type HeldKeys, isDeviceKey, mergeKeys, NO_KEYS, timeKeysIn, withTimeKeys } from '@corvessa/sync'
import { failureName } from '../shared/failure-name.ts'
import { readSealedFile, type TextSealer, writeSealedFile } from './sealed-file.ts'

export interface HeldKeysDeps {
  file: string
  sealer: TextSealer
  /** Called when the list has changed, or the cloud has confirmed it again. */
  changed(held: HeldKeys): void
}

export const openHeldKeys = ({ file, sealer, changed }: HeldKeysDeps) => {
  let held = heldKeysFrom(readSealedFile(file, sealer)) ?? NO_KEYS
  return {
    current: () => held,
    /** Keys of another pharmacy, which an earlier PC left, don't count. The cloud's own keys are the same everywhere. */
    of: (pharmacyId: string): HeldKeys => {
      if (held.keys.some(key => key.pharmacyId !== pharmacyId)) held = withTimeKeys(NO_KEYS, held.timeKeys ?? [])
      return held
    },
    /** Whether the pharmacy has other PCs in use. */
    others: (deviceId: string) => held.keys.some(key => key.deviceId !== deviceId && key.retiredAt === null),
    /** Takes a list from the cloud. A PC that it retires is shut out even when the disk is full. */
    take: ({ keys, version, timeKeys = [] }: HeldKeys): void => {
      const merged = withTimeKeys(mergeKeys(held, keys, version, new Date().toISOString()), timeKeys)
      if (merged === held) return
      held = merged
      try {
        writeSealedFile(file, sealer, held)
      } catch (error) {
        console.error("main: couldn't keep the pharmacy's keys", failureName(error))
      }
      changed(held)
    },
  }
}

const isKeyList = listOf(isDeviceKey)

/** An older version of the program wrote the keys alone. */
const heldKeysFrom = (value: unknown): HeldKeys | null => {
  if (isKeyList(value)) return { version: 0, keys: value }
  if (typeof value !== 'object' || value === null || !('version' in value && 'keys' in value)) return null
  const { version, keys } = value
  if (typeof version !== 'number' || !isKeyList(keys)) return null
  const timeKeys = 'timeKeys' in value ? timeKeysIn(value.timeKeys) : []
  // Earlier builds took any number from the cloud, and none of its lists would be newer.
  return { version: isWhole(version) ? version : 0, keys, ...(timeKeys.length > 0 && { timeKeys }) }
}
