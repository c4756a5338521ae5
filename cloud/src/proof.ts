/** Proves to the cloud that this is the PC it says, with a challenge that is fetched for each proof. */
import { type CloudPurpose, cloudAudience, type DeviceProof, signDeviceProof, signerOf } from '@corvessa/sync'
import type { CloudClient } from './cloud-client.ts'

/** The PC that proves itself; `signingKey` is PKCS#8 PEM. */
export interface Prover {
  deviceId: string
  pharmacyId: string
  signingKey: string
}

export const proofFor = async (
  cloud: Pick<CloudClient, 'challenge'>,
  { deviceId, pharmacyId, signingKey }: Prover,
  purpose: CloudPurpose,
): Promise<DeviceProof> => {
  const challenge = await cloud.challenge()
  return signDeviceProof(signerOf(signingKey), { audience: cloudAudience(purpose), pharmacyId, deviceId, challenge })
}
