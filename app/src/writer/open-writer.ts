/** The pharmacy's records on this PC, opened with their key, and around them what the writer does for the page. */
import { createHash, createPrivateKey, randomUUID, sign } from 'node:crypto'
import path from 'node:path'
import { ghanaCountryPack } from '@corvessa/country-pack-ghana'
import { type CoreDeps, openDomainCore, reusingStatements, sqliteDialect } from '@corvessa/domain-core'
import { Kysely } from 'kysely'
import type { DeviceSecrets } from '../shared/device-secrets.ts'
import { openDrafts } from './drafts.ts'
import { openEncryptedDatabase } from './encrypted-database.ts'
import { openPageRequests } from './page-requests.ts'
import { scryptPinHasher } from './pin-hashing.ts'

export interface WriterDeps {
  /** The database. What else the writer keeps stands beside it. */
  file: string
  secrets: DeviceSecrets
}

export type Writer = Awaited<ReturnType<typeof openWriter>>

export const openWriter = async ({ file, secrets }: WriterDeps) => {
  const clock = { correctedNow: Date.now, rawNow: Date.now }
  const database = openEncryptedDatabase(file, secrets.databaseKey)
  const db: CoreDeps['db'] = new Kysely({ dialect: sqliteDialect(reusingStatements(database)) })
  const signingKey = createPrivateKey(secrets.signingKey)
  const core = await openDomainCore({
    db,
    clock,
    ids: { next: randomUUID },
    signer: { sign: text => sign(null, Buffer.from(text), signingKey).toString('base64') },
    hasher: { hash: text => createHash('sha256').update(text).digest('hex') },
    pins: scryptPinHasher,
    countryPack: ghanaCountryPack,
    device: secrets.identity,
  })
  const drafts = openDrafts(path.join(path.dirname(file), 'drafts.json'), () => core.query({ type: 'session' }))
  return {
    answer: openPageRequests({ core, drafts, registered: secrets.registered !== undefined, now: clock.correctedNow }),
    close: () => db.destroy(),
  }
}
