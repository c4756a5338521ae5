import { expect, test } from 'vitest'
import { pcLookup } from '../../../words/pcs.ts'
import { type Exception, exceptionApprovalLine, exceptionText } from './exception-words.ts'

const pcOf = pcLookup(null, [{ deviceId: 'kb', prefix: 'KB', name: 'Front' }])

const nothing: Exception = {
  entryId: '1',
  raisedBy: null,
  kind: '',
  category: 'money',
  at: 0,
  deviceId: 'kb',
  staffMemberId: null,
  staffName: null,
  by: null,
  byName: null,
  amount: null,
  percent: null,
  count: null,
  receiptNumber: null,
  subject: null,
  batchNumber: null,
  reason: null,
  note: null,
  detail: null,
  seen: null,
  momoPayments: null,
  span: null,
  retirement: null,
}

const retirement = {
  deviceId: 'kb',
  reason: 'lost',
  replacedBy: null,
  heldSequence: 1,
  from: Date.UTC(2026, 8, 1, 8),
  recovered: 0,
  wholeBefore: false,
  filled: false,
  to: Date.UTC(2026, 8, 2, 8),
} as const
const span = { from: Date.UTC(2026, 8, 1, 9, 5), to: Date.UTC(2026, 8, 1, 17, 40), lines: 1, sales: 1 }

test.each<[Partial<Exception>, string]>([
  [
    { kind: 'priceChange', receiptNumber: 'KA-1', amount: -500, percent: -12.5 },
    'Price change on KA-1, GHS 5.00 up (12.5%)',
  ],
  [{ kind: 'supplierBalanceCorrection', subject: 'Osu', amount: -100 }, 'Osu’s balance corrected down by GHS 1.00'],
  [
    { kind: 'tillClosedTwice', amount: 200, detail: '100' },
    'Till counted twice: GHS 1.00 first, then GHS 2.00 on another PC. The first count stands.',
  ],
  [
    { kind: 'stockAdjustment', raisedBy: 'stockCountApproved', reason: 'other', count: 12 },
    'Stock Count adjusted 12 Stock Items',
  ],
  [
    { kind: 'stockAdjustment', raisedBy: 'stockAdjusted', reason: 'other', count: 12, subject: 'Soap' },
    'Soap, 12 written off',
  ],
  [
    { kind: 'catalogueChange', count: 1, subject: 'Soap' },
    'A catalogue update changed the name or strength of 1 stocked Product: Soap',
  ],
  [{ kind: 'noPharmacistOnDuty', span }, 'No pharmacist on duty 1 Sept 2026 09:05–17:40: 1 Class A/B line'],
  [
    { kind: 'noPharmacistOnDuty', span: { ...span, to: Date.UTC(2026, 8, 2, 0, 10), lines: 3 } },
    'No pharmacist on duty 1 Sept 2026 09:05 – 2 Sept 2026 00:10: 3 Class A/B lines',
  ],
  [{ kind: 'actionAfterRemoval', detail: 'owner' }, 'someone did what only an Owner may do'],
  [{ kind: 'actionAfterRemoval', detail: 'removed', staffName: 'Esi' }, 'Esi acted after being removed'],
  [
    { kind: 'clockDrift', detail: 'hub', count: -12 },
    "Front's clock was 12 minutes ahead of the other PCs: it keeps their time now",
  ],
  [
    { kind: 'clockDrift', detail: 'cloud', count: 12 },
    "The PCs' clock was 12 minutes behind, found when Front reached Corvessa online again: it is right now",
  ],
  [{ kind: 'dataLoss', retirement }, 'Front was retired; what it recorded after 1 Sept 2026, 08:00 may never arrive'],
  [
    { kind: 'dataLoss', retirement: { ...retirement, from: 9e15 } },
    'Front was retired; what it recorded after Unknown time may never arrive',
  ],
  [{ kind: 'dataLoss' }, 'Front was retired before any of its sales reached the cloud'],
  [
    { kind: 'dataLoss', retirement: { ...retirement, wholeBefore: true } },
    'Front was used after it was retired; what it recorded since may be only on its drive',
  ],
  [{ kind: 'afterRetirement', count: 1, retirement }, 'Front recorded 1 thing after it was retired'],
  [
    { kind: 'unprojectable', detail: 'sale@9' },
    "An Entry from Front (sale, version 9) couldn't be shown on this PC: it is kept and passed on. Check that PC's Corvessa",
  ],
  [{ kind: 'constructor' }, 'Unknown entry (constructor)'],
])('%o reads as a sentence', (facts, sentence) => {
  expect(exceptionText({ ...nothing, ...facts }, pcOf)).toBe(sentence)
})

test('who asked and who approved is told, or that there were several', () => {
  const asked = { staffName: 'Esi', by: '1', byName: 'Ama', reason: 'wrongItem', note: 'A pen' }
  expect(exceptionApprovalLine({ ...nothing, ...asked, kind: 'void' })).toBe(
    'Asked by Esi, Approved by Ama, Wrong Product: A pen',
  )
  expect(exceptionApprovalLine({ ...nothing, ...asked, kind: 'priceChange', by: null })).toContain(
    'see the Activity log',
  )
  expect(exceptionApprovalLine({ ...nothing, ...asked, kind: 'pinReset' })).toBe('By Ama')
})
