import type { Core } from '@corvessa/domain-core'
import { publicKeyOf } from '@corvessa/sync'
import type { DeviceSecrets } from '../../shared/device-secrets.ts'
import type { OwnChainView } from '../../shared/writer-requests.ts'
import { type OwnChain, openOwnChain } from './own-chain.ts'

/** Until this PC has a link to the cloud there is nobody whose word its start could wait for. */
const START_CHECK_MS = 0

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
