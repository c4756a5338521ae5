/** One look for an update: it ends with none, with an installer that passed its test, or with why the offered one is refused. */
import path from 'node:path'
import type { UpdateRefusalReason } from '@corvessa/cloud'
import { checkInstaller, discard, type ReadyUpdate, type UpdateTrust } from './installer-check.ts'
import { nameIn, type UpdateFile, type Updater } from './updater.ts'

/**
 * A refusal is an outcome and no error: failures such as a broken connection reject instead.
 */
export type CheckOutcome =
  | { outcome: 'none' }
  | { outcome: 'refused'; version: string; reason: UpdateRefusalReason }
  | { outcome: 'ready'; update: ReadyUpdate }

export type Headers = Record<string, string>

export const checkAndDownload = async (
  updater: Updater,
  headers: () => Promise<Headers>,
  trust: UpdateTrust,
): Promise<CheckOutcome> => {
  const offer = await updater.check(await headers())
  if (!offer) return { outcome: 'none' }
  const { version, files } = offer
  const refused = (reason: UpdateRefusalReason) => ({ outcome: 'refused', version, reason }) as const
  // Asked before the download, so that nothing is fetched for an update that is refused anyway.
  if (files.some(file => file.isAdminRightsRequired)) return refused('adminRights')
  const file = await updater.download(offer)
  // The name of the file picks the entry, and the file is then held to the digest and signature of
  // that entry.
  const described = file === null ? null : fileFor(file, files)
  if (file === null || !described) return refused('noInstaller')
  const update = { version, file, sha512: described.sha512, signature: described.signature ?? '' }
  const held = await checkInstaller(update, trust)
  if (typeof held === 'string') {
    // The file goes before the refusal is returned, so that a later look doesn't find it there.
    await discard(file)
    return refused(held)
  }
  // A passed check leaves the installer held. Once released it may still change, so passing here
  // doesn't replace the check right before the start.
  await held.release()
  return { outcome: 'ready', update }
}

/** The entry of the feed for a downloaded file. */
export const fileFor = (downloaded: string, files: readonly UpdateFile[]): UpdateFile | null => {
  const name = path.basename(downloaded).toLowerCase()
  // Case doesn't matter: Corvessa%20Setup.exe fits /cache/corvessa setup.exe. Without a match a
  // lone entry is taken, but among several it would be a guess, so the answer is null.
  const named = files.find(({ url }) => nameIn(url)?.toLowerCase() === name)
  return named ?? (files.length === 1 ? files[0]! : null)
}
