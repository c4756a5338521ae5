import { cloudTimeChecker, ed25519Verifier, type HeldKeys, NO_KEYS, type TimeKey, withTimeKeys } from '@corvessa/sync'

/** The keys that the cloud signs with, as far as this PC knows them. */
export const openCloudKeys = (lanKeys: HeldKeys | null) => {
  let held = lanKeys ?? NO_KEYS
  const timeKeys = (): readonly TimeKey[] => held.timeKeys ?? []
  return {
    timeKeys,
    provenTime: cloudTimeChecker(timeKeys),
    signedByCloud: (kid: string, text: string, signature: string): boolean =>
      timeKeys().some(key => key.kid === kid && ed25519Verifier.verify(key.publicKey, text, signature)),

    /** Answers whether any key is new: then statements that could not be checked before can be. */
    learn: (keys: readonly TimeKey[]): boolean => {
      const before = held
      held = withTimeKeys(held, keys)
      return held !== before
    },
  }
}
