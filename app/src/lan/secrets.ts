/**
 * Secrets that follow from the Pharmacy Key, so that every PC of the pharmacy has them, and nobody else. The LAN process
 * gets these, and never the key itself.
 */
import { createHmac } from 'node:crypto'
import type { LanSecrets } from '../shared/lan-messages.ts'

/** The LAN protocol and its version. It is never sent: PCs that speak another can't read each other. */
export const PROTOCOL = 'corvessa-lan/1'
export const ANNOUNCE_LABEL = `${PROTOCOL} announce`

/** Takes the 32 bytes of the Pharmacy Key, in hex. */
export const lanSecretsOf = (pharmacyKey: string): LanSecrets => {
  const key = Buffer.from(pharmacyKey, 'hex')
  const under = (label: string) => createHmac('sha256', key).update(label).digest('hex')
  return {
    psk: under(`${PROTOCOL} psk`),
    tag: under(`${PROTOCOL} tag`).slice(0, 16),
    announceKey: under(ANNOUNCE_LABEL),
  }
}
