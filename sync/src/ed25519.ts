import { createPrivateKey, createPublicKey, type KeyObject, sign, verify } from 'node:crypto'
import { isSignature } from '@corvessa/domain-core/signed'

/** Answers false, and never throws, for a key or a signature without the right form. */
export interface Verifier {
  verify(publicKey: string, text: string, signature: string): boolean
}

/** Checks the signatures of a frame side by side, while the process goes on with other work. */
export interface FrameVerifier {
  verify(publicKey: string, text: string, signature: string): Promise<boolean>
}

/** There are few keys, and reading one takes as long as checking a signature. */
const KEYS_KEPT = 1000
const readKeys = new Map<string, KeyObject | null>()

const keyFrom = (publicKey: string): KeyObject | null => {
  try {
    const key = createPublicKey({ key: Buffer.from(publicKey, 'base64'), format: 'der', type: 'spki' })
    return key.asymmetricKeyType === 'ed25519' ? key : null
  } catch {
    return null
  }
}

const readKey = (publicKey: string): KeyObject | null => {
  const read = readKeys.get(publicKey)
  if (read !== undefined) return read
  if (readKeys.size >= KEYS_KEPT) readKeys.clear()
  const key = keyFrom(publicKey)
  readKeys.set(publicKey, key)
  return key
}

export const ed25519Verifier: Verifier = {
  verify: (publicKey, text, signature) => {
    const key = readKey(publicKey)
    return (
      key !== null && isSignature(signature) && verify(null, Buffer.from(text), key, Buffer.from(signature, 'base64'))
    )
  },
}

export const ed25519FrameVerifier: FrameVerifier = {
  verify: (publicKey, text, signature) =>
    new Promise(resolve => {
      const key = readKey(publicKey)
      if (!key || !isSignature(signature)) return resolve(false)
      verify(null, Buffer.from(text), key, Buffer.from(signature, 'base64'), (error, signed) =>
        resolve(!error && signed),
      )
    }),
}

export interface Signer {
  sign(text: string): string
}

/** Signs with a private key in PKCS#8 PEM. */
export const signerOf = (signingKey: string): Signer => {
  const key = createPrivateKey(signingKey)
  return { sign: text => sign(null, Buffer.from(text), key).toString('base64') }
}

/** The public key that belongs to a signing key, as the pharmacy's key list gives it. */
export const publicKeyOf = (signingKey: string): string =>
  createPublicKey(signingKey).export({ format: 'der', type: 'spki' }).toString('base64')
