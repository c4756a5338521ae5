import type { Core } from '@corvessa/domain-core'
import { publicKeyOf } from '@corvessa/sync'
import type { DeviceSecrets } from '../../shared/device-secrets.ts'
import type { OwnChainView } from '../../shared/writer-requests.ts'
import { type OwnChain, openOwnChain } from './own-chain.ts'

/** How long the cloud is waited for at the start. The shop must open when the cloud is out of reach, too. */
const START_CHECK_MS = 10_000

export const watchOwnChain = (core: Core, secrets: DeviceSecrets, markFile: string): Promise<OwnChain> => {
  let told: OwnChainView['state'] = 'ok'
  return openOwnChain({
    deviceId: secrets.identity.id,
    pharmacyId: secrets.identity.pharmacyId,
    publicKey: publicKeyOf(secrets.signingKey),
    pharmacyKey: secrets.databaseKey,
    log: core.log,
    markFile,
    startCheckMs: START_CHECK_MS,
    onChange: state => {
      if (state !== told) console.log(`writer: this PC's own chain is ${state}`)
      told = state
    },
  })
}
