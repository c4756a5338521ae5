import { createHash } from 'node:crypto'
import type { Entry } from '@corvessa/domain-core'
import { canonicalJson } from '@corvessa/domain-core/testing'

/** Throws at the first entry of one PC's chain that is missing, changed or out of its place. */
export const verifyChain = (chain: readonly Entry[]): void => {
  let previousHash: string | null = null
  for (const [at, { hash, signature, ...signed }] of chain.entries()) {
    const expected = createHash('sha256').update(canonicalJson(signed)).digest('hex')
    if (signed.sequence !== at + 1 || signed.previousHash !== previousHash || hash !== expected || !signature) {
      throw new Error(`The chain breaks at ${signed.id}.`)
    }
    previousHash = hash
  }
}
