/** A second PC of the made-up pharmacy, in memory, and how what it records reaches the first. */
import { createHash, generateKeyPairSync, randomUUID, sign } from 'node:crypto'
import { ghanaCatalogueFixture, ghanaCountryPack } from '@corvessa/country-pack-ghana'
import { type Core, type Db, openDomainCore, reusingStatements, sqliteDialect } from '@corvessa/domain-core'
import { cloudTimeChecker } from '@corvessa/sync'
import Database from 'better-sqlite3-multiple-ciphers'
import { Kysely } from 'kysely'
import { scryptPinHasher } from '../pin-hashing.ts'
import { type DemoTimeKey, openDemoClock } from './demo-clock.ts'

export const sha256 = (text: string): string => createHash('sha256').update(text).digest('hex')

/** Signs with a new key pair, which is kept nowhere else. */
export const newSigner = () => {
  const { privateKey } = generateKeyPairSync('ed25519')
  return { sign: (text: string): string => sign(null, Buffer.from(text), privateKey).toString('base64') }
}

export const openDemoPeer = async (first: Core['device'], timeKey: DemoTimeKey) => {
  const db: Db = new Kysely({ dialect: sqliteDialect(reusingStatements(new Database(':memory:'))) })
  const deviceId = randomUUID()
  const core = await openDomainCore({
    db,
    clock: openDemoClock(timeKey),
    ids: { next: randomUUID },
    signer: newSigner(),
    hasher: { hash: sha256 },
    pins: scryptPinHasher,
    countryPack: ghanaCountryPack,
    device: { ...first, id: deviceId, receiptPrefix: first.receiptPrefix === 'KB' ? 'KC' : 'KB' },
    timeProofs: { provenTime: cloudTimeChecker(() => [timeKey.timeKey]) },
  })
  await core.loadMasterCatalogue(ghanaCatalogueFixture)
  return { core, deviceId, close: () => db.destroy() }
}

export type DemoPeer = Awaited<ReturnType<typeof openDemoPeer>>

/** Sends all entries that `from` has and `to` lacks. With a limit, one PC's are sent only up to a sequence. */
export const deliver = async (from: Core, to: Core, limit?: { deviceId: string; upTo: number }): Promise<void> => {
  const held = new Map((await to.log.heads()).map(({ deviceId, sequence }) => [deviceId, sequence]))
  for (const { deviceId, sequence } of await from.log.heads()) {
    const after = held.get(deviceId) ?? 0
    const upTo = limit?.deviceId === deviceId ? limit.upTo : sequence
    if (upTo > after) await to.log.receive(await from.log.read(deviceId, after, upTo - after))
  }
}
