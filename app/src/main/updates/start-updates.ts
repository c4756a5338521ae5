/** Begins to look for updates, on a PC that has a cloud to ask. */
import { CloudClient, proofFor, UPDATE_VERSION_HEADER, updateAuthorization } from '@corvessa/cloud'
import type { Desktop } from '@corvessa/shell'
import type { DeviceSecrets } from '../../shared/device-secrets.ts'
import type { UpdateState } from '../../shared/updates.ts'
import { updateFeedFrom } from './feed.ts'
import { openUpdates, type Updates } from './open-updates.ts'
import type { Headers } from './update-check.ts'

export interface StartUpdates {
  desktop: Desktop
  argv: readonly string[]
  secrets: DeviceSecrets
  changed(state: UpdateState): void
}

/** Null in a run without updates. */
export const startUpdates = ({ desktop, argv, secrets, changed }: StartUpdates): Updates | null => {
  const { packaged, version } = desktop
  // A device that isn't registered has no cloud address to hand over, so registeredCloud is
  // undefined then.
  const feed = updateFeedFrom(argv, { packaged, registeredCloud: secrets.registered?.cloudUrl })
  // The headers go along as a function, so that the proof is made anew for each look and not once
  // at the start.
  return (
    feed && openUpdates({ desktop, feed, headers: () => updateFeedHeaders(feed.cloudUrl, secrets, version), changed })
  )
}

/**
 * A failure to get the proof rejects here, and with it the look that asked, before the feed is
 * reached.
 */
const updateFeedHeaders = async (
  cloudUrl: string,
  { identity, signingKey }: DeviceSecrets,
  version: string,
): Promise<Headers> => {
  const { id: deviceId, pharmacyId } = identity
  const proof = await proofFor(new CloudClient({ baseUrl: cloudUrl }), { deviceId, pharmacyId, signingKey }, 'update')
  // The version sent is that of the running program, not of an update.
  return { authorization: updateAuthorization(proof), [UPDATE_VERSION_HEADER]: version }
}
