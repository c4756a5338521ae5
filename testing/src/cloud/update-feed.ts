import { createHash } from 'node:crypto'
import { UPDATE_AUTH_SCHEME, UPDATE_REFUSAL_HEADER, UPDATE_VERSION_HEADER } from '@corvessa/cloud'
import type { Call } from './http.ts'
import { refuse } from './refusal.ts'
import type { RegisteredPcs } from './registered-pcs.ts'

/** Tells registered PCs of the newest release. Its installer is nobody's secret. */
export const openUpdateFeed = (pcs: RegisteredPcs) => {
  const feed = {
    /** The feed's document. At first it offers nothing that is newer than any program. */
    offer: { version: '0.0.0', files: [] as object[] },
    /** The installers, by file name. */
    installers: new Map<string, Buffer>(),
    /** What PCs said when they asked: the version that they run, and the update that they refused. */
    heard: [] as { deviceId: string; version: unknown; refused: unknown }[],
  }

  return Object.assign(feed, {
    /** Offers a release with one installer. `more` is what else the feed says of the file, above all its signature. */
    publish: (version: string, installer: Buffer, more: object = {}): void => {
      const name = `Corvessa Setup ${version}.exe`
      feed.installers.set(name, installer)
      const sha512 = createHash('sha512').update(installer).digest('base64')
      feed.offer = { version, files: [{ url: encodeURIComponent(name), sha512, ...more }] }
    },

    read: ({ headers }: Call): object => {
      const [scheme, ...proof] = headers.authorization?.split(' ') ?? []
      if (scheme !== UPDATE_AUTH_SCHEME) refuse(401, 'noProof')
      const { deviceId } = pcs.proven(JSON.parse(proof.join(' ')), 'update').pc
      const [version, refused = null] = [headers[UPDATE_VERSION_HEADER], headers[UPDATE_REFUSAL_HEADER]]
      feed.heard.push({ deviceId, version, refused })
      return feed.offer
    },

    download: (name: string): Buffer => feed.installers.get(name) ?? refuse(404, 'notFound'),
  })
}
