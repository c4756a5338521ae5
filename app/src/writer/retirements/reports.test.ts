/*
 * Checks that a retirement which the cloud has granted but the disk can't take is reported as
 * `notRecorded`, not as a refusal, with a fake cloud made of three stubs.
 */
import { expect, test } from 'vitest'
import { openReports } from './reports.ts'

test('a PC that the cloud has retired, and this one can’t record, isn’t said to be refused', async () => {
  const signedOut: string[] = []
  const retirement = { deviceId: 'lost-pc' }
  const report = openReports({
    cloud: {
      ownerSignIn: async () => 'token',
      retirePc: async () => ({ state: 'retired', retirement }) as never,
      ownerSignOut: async token => void signedOut.push(token),
    },
    thisPc: 'this-pc',
    pharmacyId: 'p',
    isGenuine: (statement): statement is never => statement === retirement,
    heard: async () => {
      throw new Error('The disk is full.')
    },
  })
  const asked = { deviceId: 'lost-pc', reason: 'lost', email: 'ama@example.com', password: 'secret' }
  await expect(report(asked)).rejects.toMatchObject({ code: 'notRecorded' })
  // `ownerSignOut` runs in a `finally`, before the recording starts, so its failure can't leave
  // the token in use.
  expect(signedOut).toEqual(['token'])
})
