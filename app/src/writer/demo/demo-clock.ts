/**
 * The clock of a made-up pharmacy. To give it a past, its records are told another time, with a proof of it as the cloud would
 * give.
 */
import { generateKeyPairSync, sign } from 'node:crypto'
import { cloudTimeText, encodeTimeProof, type TimeKey } from '@corvessa/sync'

const MINUTE_MS = 60_000

/** A key that stands in for the cloud's, in this run alone. */
export const openDemoTimeKey = () => {
  const { privateKey, publicKey } = generateKeyPairSync('ed25519')
  const kid = 'demo'
  return {
    timeKey: { kid, publicKey: publicKey.export({ format: 'der', type: 'spki' }).toString('base64') } satisfies TimeKey,
    /** A proof of the minute in which `now` lies. */
    proofOf: (now: number): string => {
      const t = Math.floor(now / MINUTE_MS) * MINUTE_MS
      const sig = sign(null, Buffer.from(cloudTimeText({ kid, t })), privateKey).toString('base64')
      return encodeTimeProof({ kid, t, sig })
    },
  }
}

export type DemoTimeKey = ReturnType<typeof openDemoTimeKey>

export const openDemoClock = ({ proofOf }: DemoTimeKey) => {
  let at: number | null = null
  const now = () => at ?? Date.now()
  return {
    /** Stops the clock at a time; with null, it follows the PC's clock again. */
    set: (time: number | null): void => {
      at = time
    },
    rawNow: now,
    correctedNow: now,
    timeProof: (): string => proofOf(now()),
  }
}

export type DemoClock = ReturnType<typeof openDemoClock>
