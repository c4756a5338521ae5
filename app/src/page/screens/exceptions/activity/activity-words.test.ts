import { expect, test } from 'vitest'
import { type ActivityLine, activityEntryText } from './activity-words.ts'

const nothing: ActivityLine = {
  entryId: '1',
  entryType: '',
  activityType: 'sale',
  at: 0,
  deviceId: 'ka',
  staffMemberId: null,
  staffName: null,
  approvedBy: null,
  approvedByName: null,
  about: null,
  aboutName: null,
  subject: null,
  receiptNumber: null,
  batchNumber: null,
  reason: null,
  note: null,
  amount: null,
  creditAccountName: null,
  exceptionEntryId: null,
  fromOwnerApp: null,
}
const paid = { entryType: 'salePayment', amount: 500, receiptNumber: 'KA-1', creditAccountName: 'Clinic' }
const delivery = { entryType: 'delivery', subject: 'INV 1' }

test.each<[Partial<ActivityLine>, string]>([
  [{ ...paid, subject: 'cash' }, 'Cash payment GHS 5.00 for KA-1'],
  [{ ...paid, subject: 'momo' }, 'MoMo payment GHS 5.00 for KA-1'],
  [{ ...paid, subject: 'credit' }, 'On credit GHS 5.00 for KA-1, Clinic'],
  [delivery, 'Recorded Delivery INV 1'],
  [{ ...delivery, note: 'Osu' }, 'Recorded Delivery INV 1 from Osu'],
  [{ ...delivery, note: 'Osu', amount: 500 }, 'Recorded Delivery INV 1 from Osu on credit, GHS 5.00'],
  [
    { entryType: 'saleVoided', receiptNumber: 'KA-1', amount: 500, reason: 'wrongItem', note: 'A pen' },
    'Voided Sale KA-1, GHS 5.00, Wrong Product: A pen',
  ],
  [{ entryType: 'protectedActionApproved', subject: 'void', reason: 'wrongItem' }, 'Approved a Void, Wrong Product'],
  [
    { entryType: 'protectedActionApproved', subject: 'refill', reason: 'early', note: 'On leave' },
    'Approved a refill, Unknown reason (early): On leave',
  ],
  [{ entryType: 'cashPayout', amount: 500 }, 'Cash payout GHS 5.00'],
  [{ entryType: 'tilePlacementSet', subject: 'Soap', note: 'auto' }, 'Set the tile of Soap back to automatic'],
  [{ entryType: 'tilePlacementSet', subject: 'Soap', note: 'aside' }, 'An Entry this version doesn’t describe'],
  [{ entryType: 'dutyEnded', aboutName: 'Esi', note: 'handover' }, 'Esi handed over the duty'],
  [{ entryType: 'dutyEnded', aboutName: 'Esi', note: 'other' }, 'Esi went off duty'],
  [{ entryType: 'pharmacistRegistrationSet', aboutName: 'Esi' }, 'Removed the Pharmacist Registration of Esi'],
  [{ entryType: 'toString' }, 'Unknown entry (toString)'],
])('%o reads as a sentence', (facts, sentence) => {
  expect(activityEntryText({ ...nothing, ...facts })).toBe(sentence)
})
