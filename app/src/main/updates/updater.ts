/**
 * Reads the update feed and downloads what it offers into a folder of its own. Nothing that comes from there is believed
 * yet: it is only stored, under a plain name. What stands there already is not downloaded again.
 *
 * The feed is the document `latest.json` below its address: the release's `version` and its `files`.
 */
import { renameSync } from 'node:fs'
import { mkdir, open, readdir, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { answerText } from '@corvessa/cloud'
import { fields, isFlag, isText, listOf, maybe } from '@corvessa/domain-core/signed'
import { freeBytes } from '@corvessa/shell/system'
import { LEFT_FOR_SELLING } from '../../shared/room-for-selling.ts'
import { digestOf, newer } from './release.ts'

export interface UpdateFile {
  /** Absolute, or relative to the feed. */
  url: string
  sha512: string
  signature?: string
  isAdminRightsRequired?: boolean
}

export interface Offer {
  version: string
  files: UpdateFile[]
}

export interface Updater {
  /** Null when the feed offers nothing newer. */
  check(headers: Record<string, string>): Promise<Offer | null>
  /** The installer's path, or null when the offer has none. */
  download(offer: Offer): Promise<string | null>
}

export interface UpdaterOptions {
  feedUrl: string
  folder: string
  running: string
  free?: typeof freeBytes
  /** Whether an installer in the folder is being tested and started: until then nothing may take its place. */
  installing?(): boolean
}

const FEED_WITHIN_MS = 30_000
const FEED_MOST_BYTES = 1_000_000
/** Without a byte for so long, a download is given up. */
const STANDS_STILL_MS = 60_000
/** How much is written before the disk is looked at again. */
const LOOK_EVERY_BYTES = 16_000_000
const isFile = fields<UpdateFile>({
  url: isText,
  sha512: isText,
  signature: maybe(isText),
  isAdminRightsRequired: maybe(isFlag),
})
const isOffer = fields<Offer>({ version: isText, files: listOf(isFile) })

export const openUpdater = (options: UpdaterOptions): Updater => {
  const { feedUrl, folder, running, free = freeBytes, installing = () => false } = options
  let tidied = false
  /** Removes old downloads. Once in a run, before an update could be installed from the folder. */
  const tidy = async (offer: Offer | null): Promise<void> => {
    if (tidied) return
    tidied = true
    const kept = offer && installerOf(offer)?.name
    const left = await readdir(folder).catch(() => [])
    const old = left.filter(name => name !== kept && /\.exe(\.partial)?$/i.test(name))
    await Promise.allSettled(old.map(name => rm(path.join(folder, name))))
  }

  return {
    check: async headers => {
      const response = await ask(new URL('latest.json', feedUrl), {
        headers,
        signal: AbortSignal.timeout(FEED_WITHIN_MS),
      })
      const offer = jsonIn(await answerText(response, FEED_MOST_BYTES))
      if (!isOffer(offer)) throw failure('BAD_FEED', 'The update feed describes no release')
      const offered = newer(offer.version, running) ? offer : null
      await tidy(offered)
      return offered
    },
    download: async offer => {
      const installer = installerOf(offer)
      if (!installer) return null
      const file = path.join(folder, installer.name)
      if ((await sha512Of(file)) === installer.sha512) return file
      await mkdir(folder, { recursive: true })
      /** Fails when the download would leave the counter too little room to go on selling. */
      const keepRoom = async (needed: number) => {
        const left = (await free(folder)) ?? Number.POSITIVE_INFINITY
        if (left < needed + LEFT_FOR_SELLING) throw failure('ENOSPC', 'The disk has no room for the update')
      }
      const stalled = new AbortController()
      const stall = setTimeout(() => stalled.abort(failure('ETIMEDOUT', 'The download stands still')), STANDS_STILL_MS)
      try {
        const response = await ask(new URL(installer.url, feedUrl), { signal: stalled.signal })
        await save(
          watched(response, keepRoom, () => stall.refresh()),
          file,
          installing,
        )
      } finally {
        clearTimeout(stall)
        stalled.abort() // otherwise a download that was given up would go on
      }
      return file
    },
  }
}

/**
 * Passes the download on, and fails when the disk runs out of room. The feed may give a wrong size or none, so the disk is
 * looked at again on the way.
 */
const watched = async function* (
  { headers, body }: Response,
  keepRoom: (needed: number) => Promise<void>,
  moves: () => void,
): AsyncGenerator<Uint8Array> {
  await keepRoom(Number(headers.get('content-length')))
  let unseen = 0
  for await (const chunk of body ?? []) {
    moves()
    unseen += chunk.length
    if (unseen >= LOOK_EVERY_BYTES) {
      await keepRoom(0)
      unseen = 0
    }
    yield chunk
  }
}

/** The file gets its name only when all of it is there. */
const save = async (bytes: AsyncIterable<Uint8Array>, file: string, installing: () => boolean): Promise<void> => {
  const partial = `${file}.partial`
  try {
    await writeFile(partial, bytes)
    if (installing()) throw failure('INSTALLING', 'Another update is being installed')
    renameSync(partial, file) // in the same turn as `installing()`, so that its answer still holds
  } catch (error) {
    await rm(partial, { force: true })
    throw error
  }
}

const ask = async (url: URL, options?: RequestInit): Promise<Response> => {
  const response = await fetch(url, options)
  if (response.ok) return response
  await response.body?.cancel()
  throw failure(`HTTP_${response.status}`, `${url.origin} answered ${response.status}`)
}

const jsonIn = (text: string | null): unknown => {
  try {
    return JSON.parse(text ?? '')
  } catch {
    return null
  }
}

const failure = (code: string, message: string) => Object.assign(new Error(message), { code })

const sha512Of = async (file: string): Promise<string | null> => {
  const handle = await open(file).catch(() => null)
  if (!handle) return null
  try {
    return (await digestOf(handle)).sha512
  } finally {
    await handle.close()
  }
}

/** A file name without a folder, a drive or a stream of another file. */
const PLAIN_NAME = /^[A-Za-z0-9][\w .()-]{0,99}\.exe$/i

const installerOf = ({ files }: Offer): (UpdateFile & { name: string }) | null => {
  for (const file of files) {
    const name = nameIn(file.url)
    if (name !== null && PLAIN_NAME.test(name)) return { ...file, name }
  }
  return null
}

/** The file name at the end of an address, decoded; null when the address can't be read. */
export const nameIn = (url: string): string | null => {
  try {
    return path.posix.basename(decodeURIComponent(new URL(url, 'file:///').pathname))
  } catch {
    return null
  }
}
