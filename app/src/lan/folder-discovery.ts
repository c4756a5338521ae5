/** For development: PCs on one machine find each other by files in a folder that they share. */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { DEVICE_ID } from './announcement.ts'
import { type Discovery, type DiscoveryEvents, Peers } from './peers.ts'

const FOLDER_EVERY_MS = 500
const FORGET_AFTER_MS = 2_000

export interface FolderOptions {
  folder: string
  deviceId: string
  port: number
  tag: string
  /** In milliseconds; it never goes back. */
  now(): number
}

export const startFolderDiscovery = (options: FolderOptions, events: DiscoveryEvents): Discovery => {
  const { folder, deviceId, port, tag, now } = options
  const peers = new Peers(events)
  const ownFile = path.join(folder, `${deviceId}.json`)
  const read = (): void => {
    for (const file of filesIn(folder)) {
      const node = path.basename(file, '.json')
      if (node === deviceId || !DEVICE_ID.test(node)) continue
      const address = addressIn(path.join(folder, file), tag)
      if (address !== null) peers.heard({ node, address }, now())
    }
    peers.forgetBefore(now() - FORGET_AFTER_MS)
  }
  mkdirSync(folder, { recursive: true })
  writeFileSync(ownFile, JSON.stringify({ tag, address: `ws://127.0.0.1:${port}` }))
  read()
  const timer = setInterval(read, FOLDER_EVERY_MS)
  return {
    reached: () => {},
    dialFailed: () => {},
    stop: () => {
      clearInterval(timer)
      rmSync(ownFile, { force: true })
    },
  }
}

/** None once somebody has removed the folder. */
const filesIn = (folder: string): string[] => {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/** None in a file that is another pharmacy's, half written or gone. */
const addressIn = (file: string, tag: string): string | null => {
  try {
    const said = JSON.parse(readFileSync(file, 'utf8'))
    return said.tag === tag && typeof said.address === 'string' ? said.address : null
  } catch {
    return null
  }
}
