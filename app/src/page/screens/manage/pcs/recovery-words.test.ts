/*
 * Checks the sentences that recoveryNotices makes of finished and refused recoveries, with the
 * real wording instead of message keys. A table pairs each status with the texts expected, in
 * their order. A tick in front of a text stands for the done flag, so one string checks both.
 */
import { expect, test } from 'vitest'
import type { RecoveryStatus } from '../../../../shared/backups.ts'
import { recoveryNotices } from './recovery-words.ts'

/**
 * Starts from a finished backup with every count at zero, so that a case names just the fields it
 * is about. The spread comes last, or the zeros would overwrite them.
 */
const done = (status: Partial<Extract<RecoveryStatus, { state: 'done' }>>): RecoveryStatus => ({
  state: 'done',
  source: 'backup',
  pc: null,
  partly: false,
  read: 0,
  added: 0,
  held: 0,
  unknown: 0,
  refused: 0,
  ...status,
})

test.each<[string, RecoveryStatus, string[]]>([
  ['all of it known', done({ held: 1200 }), ['✓ Nothing new in the backup: this PC already had all 1,200 changes.']],
  ['nothing but what was left out', done({ refused: 2 }), ['2 changes didn’t check out']],
  ['known, but not all readable', done({ held: 5, partly: true }), ['Part of the backup couldn’t be read.']],
  [
    'a drive that broke off',
    done({ source: 'disk', pc: 'AB', partly: true, added: 3, held: 2, unknown: 1, refused: 1 }),
    [
      'Part of PC AB’s drive couldn’t be read.',
      '✓ 3 changes brought back from PC AB’s drive. 2 were already here.',
      '1 change is from a PC this PC doesn’t know yet.',
      '1 change didn’t check out',
    ],
  ],
  [
    'a drive of nobody knows whom',
    done({ source: 'disk', added: 1 }),
    ['✓ 1 change brought back from the old PC’s drive.'],
  ],
  [
    'a broken drive',
    { state: 'refused', source: 'disk', reason: 'unreadable' },
    ['That drive’s data couldn’t be read'],
  ],
  ['a broken backup', { state: 'refused', source: 'backup', reason: 'unreadable' }, ['That backup has changed']],
  ['a full disk', { state: 'refused', source: 'backup', reason: 'diskFull' }, ['This PC’s disk is full.']],
])('what is said of %s', (_, status, said) => {
  const notices = recoveryNotices(status).map(({ text, done }) => (done ? `✓ ${text}` : text))
  // An extra, missing or misplaced notice fails, but each text has to match just a part of its
  // sentence.
  expect(notices).toEqual(said.map(text => expect.stringContaining(text)))
})
