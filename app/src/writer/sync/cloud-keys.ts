import { cloudTimeChecker, ed25519Verifier, type HeldKeys, NO_KEYS, type TimeKey, withTimeKeys } from '@corvessa/sync'

/** The keys with which the cloud signs its statements, as far as this PC knows them. */
export const openCloudKeys = (lanKeys: HeldKeys | null) => {
  let held = lanKeys ?? NO_KEYS
  const timeKeys = (): readonly TimeKey[] => held.timeKeys ?? []
  return {
    timeKeys,
    provenTime: cloudTimeChecker(timeKeys),
    signedByCloud: (kid: string, text: string, signature: string): boolean =>
      timeKeys().some(key => key.kid === kid && ed25519Verifier.verify(key.publicKey, text, signature)),

    /** Answers whether any is new: what named an unknown key may be proven now. */
    learn: (keys: readonly TimeKey[]): boolean => {
      const before = held
      held = withTimeKeys(held, keys)
      return held !== before
    },
  }
}
