/*
 * Checks which cloud a run asks for updates: an installed program keeps to its registered one, and
 * a run from the sources takes only a plain http address on this machine.
 */
import { expect, test } from 'vitest'
import { updateFeedFrom } from './feed.ts'

/**
 * Has a path so that the rows show it dropped: only the origin goes into the feed's address.
 */
const registeredCloud = 'https://cloud.example/path'

test.each([
  [
    ['--update-cloud=http://localhost:1/x?y', '--update-key=a', '--update-key=b'],
    false,
    'http://localhost:1',
    ['a', 'b'],
  ],
  [['--update-cloud=http://[::1]:81'], false, 'http://[::1]:81', []],
  [['--update-cloud=https://localhost'], false, null, []],
  [['--update-cloud=http://cloud.example'], false, null, []],
  [['--update-cloud=nowhere'], false, null, []],
  [[], false, null, []],
  [['--update-cloud=http://localhost:1'], true, 'https://cloud.example', []],
])('%j, installed %j: asks %s', (argv, packaged, cloudUrl, keys) => {
  const feed = cloudUrl && { cloudUrl, feedUrl: `${cloudUrl}/api/devices/update/`, fake: !packaged, keys }
  expect(updateFeedFrom(argv, { packaged, registeredCloud })).toEqual(feed)
})

test('an installed PC of no cloud asks for no updates', () => {
  expect(updateFeedFrom([], { packaged: true, registeredCloud: undefined })).toBeNull()
})
