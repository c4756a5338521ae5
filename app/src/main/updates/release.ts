/**
 * What makes a file an update: one of the release keys has signed its version, digest and size, and the version ranks
 * above the one that runs. The rest of the feed is only believed as far as this holds.
 */
import { createHash } from 'node:crypto'
import type { FileHandle } from 'node:fs/promises'
import { parseVersion, type Version } from '@corvessa/cloud'
import { ed25519Verifier } from '@corvessa/sync'

/** Begins the text that is signed. The release machine writes the same. */
const RELEASE_LABEL = 'corvessa-release-1'
export const UPDATE_CHANNEL = 'latest'

export interface ReleaseRecord {
  version: string
  channel: string
  /** The installer's digest, in base64. */
  sha512: string
  size: number
}

/** The text that is signed. */
export const releaseMessage = ({ version, channel, sha512, size }: ReleaseRecord): string =>
  JSON.stringify([RELEASE_LABEL, version, channel, sha512, size])

export const signedByCorvessa = (record: ReleaseRecord, signature: string, keys: readonly string[]): boolean => {
  const message = releaseMessage(record)
  return keys.some(key => ed25519Verifier.verify(key, message, signature))
}

export const newer = (offered: string, running: string): boolean => {
  const [a, b] = [parseVersion(offered), parseVersion(running)]
  return a !== null && b !== null && compareVersions(a, b) > 0
}

/** Compares versions as Semantic Versioning 2.0.0 does. */
const compareVersions = (a: Version, b: Version): number =>
  Math.sign(
    a.major - b.major || a.minor - b.minor || a.patch - b.patch || comparePrereleases(a.prerelease, b.prerelease),
  )

const comparePrereleases = (a: readonly string[], b: readonly string[]): number => {
  if (a.length === 0 || b.length === 0) return b.length - a.length // a release ranks above its prereleases
  const at = a.findIndex((part, index) => part !== b[index])
  const [own, other] = [a[at], b[at]]
  if (own === undefined || other === undefined) return a.length - b.length
  const [ownNumber, otherNumber] = [own, other].map(part => /^\d+$/.test(part))
  if (ownNumber !== otherNumber) return ownNumber ? -1 : 1
  if (ownNumber && own.length !== other.length) return own.length - other.length // they may have more digits than a number
  return own < other ? -1 : 1
}

/** Reads the installer through a handle that the caller keeps open, so that nobody can exchange the file meanwhile. */
export const digestOf = async (handle: FileHandle): Promise<{ sha512: string; size: number }> => {
  const hash = createHash('sha512')
  let size = 0
  for await (const chunk of handle.createReadStream({ start: 0, autoClose: false })) {
    hash.update(chunk)
    size += chunk.length
  }
  return { sha512: hash.digest('base64'), size }
}
