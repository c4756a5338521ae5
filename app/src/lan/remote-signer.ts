import type { ProofSigner } from '@corvessa/sync'
import type { LanToWriter } from '../shared/lan-port.ts'

const SIGN_WITHIN_MS = 2_000

/** The LAN process has no signing key: the writer signs its proofs, and nothing else. */
export const openRemoteSigner = (post: (message: LanToWriter) => void) => {
  const waiting = new Map<number, (signature: string | null) => void>()
  let lastId = 0
  return {
    sign: (text: string) =>
      new Promise<string>((resolve, reject) => {
        const id = ++lastId
        const settle = (signature: string | null, why: string) => {
          clearTimeout(timer)
          waiting.delete(id)
          if (signature === null) reject(new Error(why))
          else resolve(signature)
        }
        const timer = setTimeout(() => settle(null, 'unsigned'), SIGN_WITHIN_MS)
        waiting.set(id, signature => settle(signature, 'refused'))
        post({ t: 'sign', id, text })
      }),
    signed: (id: number, signature: string | null): void => waiting.get(id)?.(signature),
  } satisfies ProofSigner & { signed(id: number, signature: string | null): void }
}
