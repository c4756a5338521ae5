import { expect, test } from 'vitest'
import { batchCorrectionAction, batchCorrectionForm } from './batch-correction.ts'

const dated = { batchId: 'b', batchNumber: 'PX1', expiry: '2027-03-15' }
const bare = { batchId: 'b', batchNumber: null, expiry: null }

test.each([
  ['nothing', dated, {}, 'unchanged'],
  ['the same month in other words', dated, { expiry: '3-27' }, 'unchanged'],
  ['the number alone, which leaves the day', dated, { batchNumber: 'px1' }, ['px1', '2027-03-15']],
  ['another month', dated, { expiry: '04/2027' }, ['PX1', '2027-04']],
  ['no number any more', dated, { batchNumber: ' ' }, 'noNumber'],
  ['no expiry any more', dated, { expiry: '' }, 'noExpiry'],
  ['what is no month', dated, { expiry: '13/2027' }, 'badExpiry'],
  ['an expiry where there is no number', bare, { expiry: '032027' }, [null, '2027-03']],
])('typed is %s', (_, batch, typed, expected) => {
  const corrected = batchCorrectionAction(batch, { ...batchCorrectionForm(batch), ...typed })
  expect(corrected.ok ? [corrected.action.batchNumber, corrected.action.expiry] : corrected.problem).toEqual(expected)
})
