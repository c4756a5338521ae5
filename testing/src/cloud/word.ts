import type { CloudHeld, CloudTime, TimeKey } from '@corvessa/sync'
import { type CloudKey, openCloudKey } from '../cloud-key.ts'

/** What the cloud's statements rest on. A test that wants the cloud to lie, changes it. */
export interface CloudWord {
  now(): number
  /** Signs every statement. */
  key: CloudKey
  /** The keys that the cloud tells the PCs. A statement that is signed with another one proves nothing. */
  timeKeys: TimeKey[]
  /** Answers how many entries of each PC the cloud says it has, given how many it really has. */
  heldHeads(heads: CloudHeld['heads']): CloudHeld['heads']
}

export const openWord = (): CloudWord => {
  const key = openCloudKey()
  return { now: Date.now, key, timeKeys: [key.timeKey], heldHeads: heads => heads }
}

export const timeOf = ({ key, now }: CloudWord): CloudTime => key.time(now())
