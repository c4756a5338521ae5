/*
 * Opens the updates three times over one user data folder, as three runs of the program would,
 * with a release feed on this machine. What the first run notes reaches the second through a file
 * in that folder. The states told by all three are gathered in one list, whose order is checked at
 * the end.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { openReleaseFeed } from '../../../test/release-feed.ts'
import type { UpdateState } from '../../shared/updates.ts'
import { feedAt } from './feed.ts'
import { openUpdates } from './open-updates.ts'

test('a later run knows which version this one tried', async () => {
  const userData = await mkdtemp(path.join(tmpdir(), 'tried-'))
  const feed = await openReleaseFeed()
  const paths = { userData, resources: userData, documents: userData, temp: userData, executable: process.execPath }
  const said: UpdateState[] = []
  const run = async () => {
    const updates = openUpdates({
      desktop: { name: 'Corvessa', version: '1.0.0', paths },
      feed: feedAt(feed.url, true, [feed.key.publicKey]),
      headers: async () => ({}),
      changed: state => void said.push(state),
    })!
    // The look for an update goes on in the background after openUpdates has returned.
    await expect.poll(() => updates.ready()).toBe(true)
    return updates
  }
  try {
    feed.offer('1.5.0', Buffer.from('the new program'))
    const first = await run()
    expect(first.triedBefore()).toBe(false)
    first.noteTry()
    // The note is read once, while the updates are opened, so it takes a new run to see it.
    expect((await run()).triedBefore()).toBe(true)
    feed.offer('1.6.0', Buffer.from('a newer program'))
    expect((await run()).triedBefore()).toBe(false)
    expect(said).toEqual([
      { state: 'ready', version: '1.5.0' },
      { state: 'ready', version: '1.5.0', failedBefore: true },
      { state: 'ready', version: '1.6.0' },
    ])
  } finally {
    await feed.close()
    await rm(userData, { recursive: true })
  }
})
