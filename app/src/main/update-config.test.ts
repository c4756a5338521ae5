/*
 * Feeds whole config texts to the parser, with Windows line ends and blank lines in a list among
 * them.
 */
import { expect, test } from 'vitest'
import { installedUpdateConfigFrom } from './update-config.ts'

test.each([
  ['provider: generic\n', null],
  ['updaterCacheDirName: two words\n', null],
  ['updaterCacheDirName: corvessa-updater\n', []],
  ['publisherName: "Corvessa Ltd"\nupdaterCacheDirName: corvessa-updater\n', ['Corvessa Ltd']],
  [
    "publisherName:\r\n  - 'Corvessa Ltd'\r\n\r\n  - Other: Ltd\r\nupdaterCacheDirName: corvessa-updater \r\n",
    ['Corvessa Ltd', 'Other: Ltd'],
  ],
])('%j names the publishers %j', (text, publisherNames) => {
  // Null stands for no config at all, as without a one-word folder name; an empty list still
  // expects one.
  const config = publisherNames && { updaterCacheDirName: 'corvessa-updater', publisherNames }
  expect(installedUpdateConfigFrom(text)).toEqual(config)
})
