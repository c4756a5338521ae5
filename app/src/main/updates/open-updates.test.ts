import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { openReleaseFeed } from '../../../test/release-feed.ts'
import { feedAt } from './feed.ts'
import { openUpdates } from './open-updates.ts'

test('a later run knows which version this one tried', async () => {
  const userData = await mkdtemp(path.join(tmpdir(), 'tried-'))
  const feed = await openReleaseFeed()
  const paths = { userData, resources: userData, documents: userData, temp: userData, executable: process.execPath }
  const run = async () => {
    const updates = openUpdates({
      desktop: { name: 'Corvessa', version: '1.0.0', paths },
      feed: feedAt(feed.url, true, [feed.key.publicKey]),
      headers: async () => ({}),
      changed: () => {},
    })!
    await expect.poll(() => updates.ready()).toBe(true)
    return updates
  }
  try {
    feed.offer('1.5.0', Buffer.from('the new program'))
    const first = await run()
    expect(first.triedBefore()).toBe(false)
    first.noteTry()
    expect((await run()).triedBefore()).toBe(true)
    feed.offer('1.6.0', Buffer.from('a newer program'))
    expect((await run()).triedBefore()).toBe(false)
  } finally {
    await feed.close()
    await rm(userData, { recursive: true })
  }
})
