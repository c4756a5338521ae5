import { generateKeyPairSync, sign, verify } from 'node:crypto'
import { type CoreDeps, type DeviceRetirement, retirementText } from '@corvessa/domain-core'

/** One of the keys with which the cloud signs its statements. A PC believes only those whose keys it holds. */
export const openCloudKey = (kid = 'cloud-1') => {
  const { privateKey, publicKey } = generateKeyPairSync('ed25519')
  const signed = (text: string) => sign(null, Buffer.from(text), privateKey).toString('base64')
  return {
    kid,
    publicKey,
    signed,
    retirement: (statement: Omit<DeviceRetirement, 'kid' | 'sig'>): DeviceRetirement => ({
      ...statement,
      kid,
      sig: signed(retirementText({ ...statement, kid })),
    }),
  }
}

export type CloudKey = ReturnType<typeof openCloudKey>

/** Checks statements with the keys held at the moment. The time of no entry is proven. */
export const checkedWith = (held: Iterable<CloudKey>): NonNullable<CoreDeps['timeProofs']> => ({
  provenTime: () => null,
  signedByCloud: (kid, text, signature) =>
    [...held].some(
      key => key.kid === kid && verify(null, Buffer.from(text), key.publicKey, Buffer.from(signature, 'base64')),
    ),
})
