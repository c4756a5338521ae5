import { generateKeyPairSync, sign, verify } from 'node:crypto'
import { type CoreDeps, type DeviceRetirement, retirementText } from '@corvessa/domain-core'
import { type CloudHeld, type CloudTime, cloudHeldText, cloudTimeText, type TimeKey } from '@corvessa/sync'

/** One of the keys with which the cloud signs its statements. A PC believes only those whose keys it holds. */
export const openCloudKey = (kid = 'cloud-1') => {
  const { privateKey, publicKey } = generateKeyPairSync('ed25519')
  const signed = (text: string) => sign(null, Buffer.from(text), privateKey).toString('base64')
  return {
    kid,
    publicKey,
    /** As the cloud publishes it. */
    timeKey: { kid, publicKey: publicKey.export({ format: 'der', type: 'spki' }).toString('base64') } satisfies TimeKey,
    signed,
    time: (t: number): CloudTime => ({ t, kid, sig: signed(cloudTimeText({ t, kid })) }),
    held: (statement: Omit<CloudHeld, 'kid' | 'sig'>): CloudHeld => ({
      ...statement,
      kid,
      sig: signed(cloudHeldText({ ...statement, kid })),
    }),
    retirement: (statement: Omit<DeviceRetirement, 'kid' | 'sig'>): DeviceRetirement => ({
      ...statement,
      kid,
      sig: signed(retirementText({ ...statement, kid })),
    }),
  }
}

/** Believes every time proof without a check. */
export const SAID_TIMES = { provenTime: (proof: string) => Number(proof.split('.')[1]) }

export type CloudKey = ReturnType<typeof openCloudKey>

/** Checks statements with the keys held at the moment. The time of no entry is proven. */
export const checkedWith = (held: Iterable<CloudKey>): NonNullable<CoreDeps['timeProofs']> => ({
  provenTime: () => null,
  signedByCloud: (kid, text, signature) =>
    [...held].some(
      key => key.kid === kid && verify(null, Buffer.from(text), key.publicKey, Buffer.from(signature, 'base64')),
    ),
})
