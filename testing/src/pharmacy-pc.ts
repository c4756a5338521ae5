import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { ghanaCountryPack } from '@corvessa/country-pack-ghana'
import { type Core, type CoreDeps, type Db, openDomainCore } from '@corvessa/domain-core'
import { writeEntriesOf } from '@corvessa/domain-core/testing'
import { chanceOf } from './chance.ts'
import { openSqlite } from './sqlite.ts'

/** A PC of a made-up pharmacy, with a clock, ids and keys of its own. */
export interface PharmacyPc {
  core: Core
  db: Db
  /**
   * The PC's clock, which stands still until a test moves it. `proof` is the time proof of what the PC records, if there is
   * one.
   */
  clock: { now: number; proof: string | null }
  /** The key that it signs its entries with. */
  key: PcKey
  /** Records entries straight into the log, for what no command does yet. */
  write: ReturnType<typeof writeEntriesOf>
  close(): Promise<void>
}

export const PHARMACY = { pharmacyId: chanceOf(1).id(), businessId: chanceOf(2).id() }

/** A text in the form of a signature, for entries made up by hand: the log doesn't check what a signature signs. */
export const ANY_SIGNATURE = `${'A'.repeat(86)}==`

/** A Tuesday morning in Accra. */
export const OPENING_TIME = Date.UTC(2026, 8, 1, 8)

/** A PC's own key. The pharmacy's other PCs hold the public one. */
export interface PcKey {
  publicKey: string
  sign(text: string): string
}

export const makePcKey = (): PcKey => {
  const { privateKey, publicKey } = generateKeyPairSync('ed25519')
  return {
    publicKey: publicKey.export({ format: 'der', type: 'spki' }).toString('base64'),
    sign: text => sign(null, Buffer.from(text), privateKey).toString('base64'),
  }
}

export const sha256 = { hash: (text: string) => createHash('sha256').update(text).digest('hex') }

export const openPc = async (
  name = 'a',
  { db = openSqlite(), ...deps }: Partial<CoreDeps> = {},
): Promise<PharmacyPc> => {
  const clock: PharmacyPc['clock'] = { now: OPENING_TIME, proof: null }
  const chance = chanceOf([...name].reduce((seed, letter) => seed * 31 + letter.charCodeAt(0), 7))
  const key = makePcKey()
  const core = await openDomainCore({
    db,
    clock: { correctedNow: () => clock.now, rawNow: () => clock.now, timeProof: () => clock.proof },
    ids: { next: chance.id },
    hasher: sha256,
    signer: key,
    pins: quickPins,
    countryPack: ghanaCountryPack,
    device: { id: chance.id(), ...PHARMACY, receiptPrefix: name.slice(0, 2).toUpperCase().padEnd(2, 'X') },
    ...deps,
  })
  return { core, db, clock, key, write: writeEntriesOf(core), close: () => db.destroy() }
}

/** The real hasher takes its time on purpose; what tests ask of it is only that a PIN fits its own hash. */
export const quickPins: CoreDeps['pins'] = {
  hash: async pin => `quick$${createHash('sha256').update(pin).digest('base64')}`,
  verify: async (pin, hash) => (await quickPins.hash(pin)) === hash,
  needsRehash: () => false,
}

/** Brings a PC what another holds and it lacks, chain by chain, as sync does. */
export const bring = async (from: PharmacyPc, to: PharmacyPc, limit = 200): Promise<void> => {
  const held = new Map((await to.core.log.heads()).map(({ deviceId, sequence }) => [deviceId, sequence]))
  for (const { deviceId, sequence } of await from.core.log.heads()) {
    for (let after = held.get(deviceId) ?? 0; after < sequence; after += limit) {
      await to.core.log.receive(await from.core.log.read(deviceId, after, limit))
    }
  }
}

export const exchange = async (...pcs: PharmacyPc[]): Promise<void> => {
  for (const from of pcs) for (const to of pcs) if (from !== to) await bring(from, to)
}
