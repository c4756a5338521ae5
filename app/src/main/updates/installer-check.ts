/**
 * The test that an installer passes before it may run, once when it has been downloaded and again just before its start.
 * Meanwhile the file is held open, so that nobody can exchange it under the test.
 */
import { type FileHandle, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { UpdateRefusalReason } from '@corvessa/cloud'
import { freeBytes, holdFile } from '@corvessa/shell/system'
import { digestOf, newer, signedByCorvessa } from './release.ts'

/** An update that has been downloaded, as the feed described it. */
export interface ReadyUpdate {
  version: string
  file: string
  sha512: string
  signature: string
}

/** What an installer is tested against. */
export interface UpdateTrust {
  keys: readonly string[]
  channel: string
  running: string
}

interface HeldInstaller {
  sha512: string
  size: number
  release(): Promise<void>
}

interface HoldRetry {
  attempts: number
  everyMs: number
}

/** A virus scanner reads a new file too, and is done with it after a moment. */
const HOLD_RETRY: HoldRetry = { attempts: 4, everyMs: 700 }
const HELD_BY_ANOTHER = ['EBUSY', 'EACCES', 'EPERM']

const openExclusive = async (file: string, { attempts, everyMs }: HoldRetry): Promise<FileHandle | null> => {
  for (let attempt = 1; ; attempt++) {
    try {
      return await holdFile(file)
    } catch (error) {
      const code = error instanceof Error && 'code' in error ? String(error.code) : ''
      if (attempt >= attempts || !HELD_BY_ANOTHER.includes(code)) return null
      await wait(everyMs)
    }
  }
}

const holdInstaller = async (file: string, retry: HoldRetry): Promise<HeldInstaller | null> => {
  const handle = await openExclusive(file, retry)
  if (!handle) return null
  try {
    return { ...(await digestOf(handle)), release: () => handle.close() }
  } catch {
    await handle.close()
    return null
  }
}

/** The caller must release the installer that it gets. */
export const checkInstaller = async (
  { version, file, sha512, signature }: ReadyUpdate,
  { keys, channel, running }: UpdateTrust,
  retry = HOLD_RETRY,
): Promise<HeldInstaller | UpdateRefusalReason> => {
  const held = await holdInstaller(file, retry)
  if (!held) return 'held'
  const record = { version, channel, sha512: held.sha512, size: held.size }
  const refusal =
    (held.sha512 !== sha512 && 'sha512') ||
    (!newer(version, running) && 'notNewer') ||
    (!signedByCorvessa(record, signature, keys) && 'signature')
  if (!refusal) return held
  await held.release()
  return refusal
}

/** Deletes an installer that didn't pass. */
export const discard = (file: string): Promise<void> => rm(file, { force: true }).catch(() => {})

type Installed = 'started' | 'notStarted' | { refused: UpdateRefusalReason }

export const installChecked = async (
  update: ReadyUpdate,
  trust: UpdateTrust,
  install: (file: string) => Promise<boolean>,
): Promise<Installed> => {
  const held = await checkInstaller(update, trust)
  if (typeof held === 'string') {
    await discard(update.file)
    return { refused: held }
  }
  await held.release() // the installer opens its own file
  return (await install(update.file)) ? 'started' : 'notStarted'
}

/**
 * How many times the installer's size must be free. While it installs, the disk holds the old program, the new one and what is
 * unpacked.
 */
const ROOM_ON_INSTALL_DISK = 4
const ROOM_ON_TEMP_DISK = 1

export const hasRoom = async (
  installer: string,
  executable: string,
  free: (folder: string) => Promise<number | null> = freeBytes,
  temp = tmpdir(),
): Promise<boolean> => {
  const size = await stat(installer).then(
    found => found.size,
    () => 0, // the test of the installer tells why
  )
  const fits = async (folder: string, times: number) =>
    ((await free(folder)) ?? Number.POSITIVE_INFINITY) >= size * times
  return (await fits(path.dirname(executable), ROOM_ON_INSTALL_DISK)) && fits(temp, ROOM_ON_TEMP_DISK)
}
