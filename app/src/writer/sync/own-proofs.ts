import { deviceProofText, ReconnectLimit, type Signer } from '@corvessa/sync'
import { steadyNow } from '../clock/steady-clock.ts'

const PROOFS_PER_MINUTE = 60
const AUDIENCE = /^(hub|pc):[A-Za-z0-9_-]{1,64}$/
const CHALLENGE = /^[A-Za-z0-9_-]{43}$/

export interface OwnProofsOptions {
  deviceId: string
  pharmacyId: string
  signer: Signer
  now?: () => number
}

/**
 * Signs for the LAN process, which has to prove to other PCs that this is the PC it says. It signs nothing but such proofs,
 * and answers null for any other text: the same key signs the pharmacy's records, and the LAN process speaks with strangers.
 */
export const openOwnProofs = ({ deviceId, pharmacyId, signer, now = steadyNow }: OwnProofsOptions) => {
  const pace = new ReconnectLimit(now, { limit: PROOFS_PER_MINUTE })
  return (text: string): string | null => {
    const { audience, challenge } = claimIn(text)
    if (typeof audience !== 'string' || !AUDIENCE.test(audience)) return null
    if (typeof challenge !== 'string' || !CHALLENGE.test(challenge)) return null
    if (text !== deviceProofText({ audience, pharmacyId, deviceId, challenge })) return null
    return pace.allow('proof') ? signer.sign(text) : null
  }
}

const claimIn = (text: string): { audience?: unknown; challenge?: unknown } => {
  try {
    return JSON.parse(text) ?? {}
  } catch {
    return {}
  }
}
