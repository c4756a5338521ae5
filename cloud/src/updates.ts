/** The words of the cloud's update feed, and the versions that releases may carry. */
import type { DeviceProof } from '@corvessa/sync'

/** On the origin that the PC registered with. */
export const UPDATE_FEED_PATH = '/api/devices/update/'
export const UPDATE_AUTH_SCHEME = 'Corvessa-Device'
/** The version that runs. */
export const UPDATE_VERSION_HEADER = 'x-corvessa-version'
/** An update that this PC refused: its version, a blank, and the reason. */
export const UPDATE_REFUSAL_HEADER = 'x-corvessa-update-refused'

export const UPDATE_REFUSAL_REASONS = [
  /** A file of the release needs an administrator to install it. */
  'adminRights',
  /** The download gave no installer, or none that the feed describes. */
  'noInstaller',
  /** The installer could not be opened in a way that keeps others from changing it. */
  'held',
  /** Its digest isn't the feed's. */
  'sha512',
  /** No release key signed it. */
  'signature',
  'notNewer',
] as const
export type UpdateRefusalReason = (typeof UPDATE_REFUSAL_REASONS)[number]

/** The proof is for "update", and over a fresh challenge at every check. */
export const updateAuthorization = (proof: DeviceProof): string => `${UPDATE_AUTH_SCHEME} ${JSON.stringify(proof)}`

export interface Version {
  major: number
  minor: number
  patch: number
  /** Empty for a release. */
  prerelease: string[]
}

export const MAX_VERSION_LENGTH = 64

const NUMBER = '(0|[1-9][0-9]{0,5})'
const PART = '(?:0|[1-9][0-9]{0,19}|(?=[0-9]*[A-Za-z-])[0-9A-Za-z-]{1,20})'
export const VERSION_PATTERN = new RegExp(`^${NUMBER}\\.${NUMBER}\\.${NUMBER}(?:-(${PART}(?:\\.${PART}){0,4}))?$`)

/** Null for what is no version. */
export const parseVersion = (text: string): Version | null => {
  if (text.length > MAX_VERSION_LENGTH) return null
  const [version, major, minor, patch, prerelease] = VERSION_PATTERN.exec(text) ?? []
  if (version === undefined) return null
  return {
    major: Number(major),
    minor: Number(minor),
    patch: Number(patch),
    prerelease: prerelease?.split('.') ?? [],
  }
}
