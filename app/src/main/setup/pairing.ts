/** A PC joins by a code: it shows the code, the owner approves it elsewhere, and the PC picks up what sets it up. */
import {
  type CloudClient,
  PAIRING_CODE,
  PAIRING_CODE_TTL_MS,
  PAIRING_PHARMACY,
  proofFor,
  SetupError,
} from '@corvessa/cloud'
import { isText } from '@corvessa/domain-core/signed'
import { type CloudPurpose, publicKeyOf } from '@corvessa/sync'
import type { DeviceSecrets } from '../../shared/device-secrets.ts'
import type { ShownCode } from '../../shared/device-setup.ts'
import type { PendingPairing } from '../sealed-device.ts'
import { secretsFrom } from './registration.ts'

const proofOf = (cloud: CloudClient, pairing: PendingPairing, purpose: CloudPurpose) =>
  proofFor(cloud, { ...pairing, pharmacyId: PAIRING_PHARMACY }, purpose)

export const askPairingCode = async (cloud: CloudClient, pairing: PendingPairing): Promise<ShownCode> => {
  const proof = await proofOf(cloud, pairing, 'pairing')
  const askedAt = Date.now()
  const { code } = await cloud.askCode({ publicKey: publicKeyOf(pairing.signingKey), proof })
  if (!isText(code) || !PAIRING_CODE.test(code)) throw new SetupError({ code: 'internal' })
  // By this PC's clock, which the page counts down by.
  return { code, expiresAt: askedAt - (askedAt % 1000) + PAIRING_CODE_TTL_MS }
}

/** Whether the code is still good: "gone", or this PC's secrets once it was approved. */
export const checkPairing = async (
  cloud: CloudClient,
  pairing: PendingPairing,
): Promise<'waiting' | 'gone' | DeviceSecrets> => {
  try {
    const { state } = await cloud.pairingStatus(pairing.deviceId)
    if (state !== 'approved') return 'waiting'
    const bundle = await cloud.pickUp(await proofOf(cloud, pairing, 'pairingPickup'))
    const { pharmacyId } = bundle // the one into which the owner approved it
    if (!isText(pharmacyId) || pharmacyId === '') throw new SetupError({ code: 'internal' })
    return secretsFrom(bundle, { ...pairing, pharmacyId })
  } catch (error) {
    if (error instanceof SetupError && error.failure.code === 'codeGone') return 'gone'
    throw error
  }
}

export const cancelPairing = async (cloud: CloudClient, pairing: PendingPairing): Promise<void> => {
  try {
    await cloud.cancelCode(await proofOf(cloud, pairing, 'pairingCancel'))
  } catch (error) {
    if (!(error instanceof SetupError && ['codeGone', 'refused'].includes(error.failure.code))) throw error
  }
}
