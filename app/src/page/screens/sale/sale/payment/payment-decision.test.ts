import { expect, test } from 'vitest'
import { type CreditAccount, decidePayment, type Given, previewPayment } from './payment-decision.ts'
import { isBegun, newPaymentDraft, type PaymentDraft } from './payment-draft.ts'

const account = { creditAccountId: 'abena', name: 'Abena', balance: 200, creditLimit: 5200, blocked: false }
const abena = account as CreditAccount
const cash = newPaymentDraft('cash')
const momo = newPaymentDraft('momo')
const credit = newPaymentDraft('credit')
const split = { split: true }
const thirty = { method: 'cash', amount: 3000 } as const
const ean = '4006381333931'

/** Of 50.00, what is confirmed by Enter. */
const confirmed = (draft: PaymentDraft, given: Partial<Given> = {}) => {
  const decision = decidePayment(draft, { total: 5000, account: null, ...given })
  if (decision.kind === 'problem') return decision.problem
  return decision.kind === 'part' ? decision.draft : [decision.kind, ...decision.payments]
}

test.each<[string, unknown, unknown]>([
  ['nothing typed is exactly the sum', confirmed(cash), ['complete', { method: 'cash', amount: 5000 }]],
  [
    'cash gives change',
    confirmed({ ...cash, cashText: '100' }),
    ['complete', { method: 'cash', amount: 5000, tendered: 10_000 }],
  ],
  [
    'a note that is tapped goes before what was typed',
    confirmed({ ...cash, cashText: '1' }, { amount: 5000 }),
    ['complete', { method: 'cash', amount: 5000, tendered: 5000 }],
  ],
  ['less than the sum is not enough', confirmed({ ...cash, cashText: '49.99' }), 'notEnough'],
  ['three decimals are no amount', confirmed({ ...cash, cashText: '50.005' }), 'unreadable'],
  ['a barcode is no amount', confirmed({ ...cash, cashText: ean }), 'scanned'],
  [
    'less than the sum is a part of a split payment',
    confirmed({ ...cash, ...split, cashText: '30' }),
    { ...momo, ...split, parts: [thirty] },
  ],
  ['of which nothing is no part', confirmed({ ...cash, ...split, cashText: '0' }), 'notEnough'],
  [
    'MoMo pays the rest, with its reference',
    confirmed({ ...momo, ...split, parts: [thirty], referenceText: ' 734 ' }),
    ['complete', thirty, { method: 'momo', amount: 2000, reference: '734' }],
  ],
  [
    'or a part, without',
    confirmed({ ...momo, ...split, momoAmountText: '20' }),
    { ...cash, ...split, parts: [{ method: 'momo', amount: 2000, reference: null }] },
  ],
  [
    'what was typed for another method is not taken, and that is said first',
    confirmed({ ...credit, ...split, cashText: '20' }, { account: abena }),
    'notTaken',
  ],
  [
    'whoever was told goes on without it',
    confirmed({ ...credit, ...split, cashText: '20', leftOut: 'GHS 20.00 in cash (F1)' }, { account: abena }),
    ['complete', { method: 'credit', amount: 5000, creditAccountId: 'abena' }],
  ],
  [
    'while a part is taken, the other method’s amount may be what is left',
    confirmed({ ...momo, ...split, momoAmountText: '30', cashText: '20' }),
    { ...cash, ...split, parts: [{ method: 'momo', amount: 3000, reference: null }] },
  ],
  ['an amount of MoMo is none in cash', isBegun({ ...cash, ...split, momoAmountText: '20' }), false],
  ['MoMo gives no change', confirmed({ ...momo, ...split, momoAmountText: '50.01' }), 'momoTooMuch'],
  ['MoMo of nothing is no amount', confirmed({ ...momo, ...split, momoAmountText: '0' }), 'unreadable'],
  ['a reference has its length', confirmed({ ...momo, referenceText: 'x'.repeat(65) }), 'referenceTooLong'],
  ['a name is most likely no reference', confirmed({ ...momo, referenceText: 'Kojo Antwi' }), 'notReference'],
  [
    'whoever was asked about it may keep it',
    confirmed({ ...momo, referenceText: 'Kojo Antwi ', doubted: 'Kojo Antwi' }),
    ['complete', { method: 'momo', amount: 5000, reference: 'Kojo Antwi' }],
  ],
  ['credit needs an account', confirmed(credit), 'noAccount'],
  [
    'an account may come to exactly its limit',
    confirmed(credit, { account: abena }),
    ['complete', { method: 'credit', amount: 5000, creditAccountId: 'abena' }],
  ],
  [
    'one pesewa more is for a manager',
    confirmed({ ...credit, parts: [thirty] }, { total: 8001, account: abena }),
    ['approveCredit', thirty, { method: 'credit', amount: 5001, creditAccountId: 'abena' }],
  ],
  ['a stopped account takes nothing', confirmed(credit, { account: { ...abena, blocked: true } }), 'creditStopped'],
  [
    'a basket that costs nothing is sold, whatever was typed',
    confirmed({ ...cash, cashText: '50' }, { total: 0 }),
    ['complete', { method: 'cash', tendered: 0 }],
  ],
  [
    'lines that went after a part was taken are no loss to the customer',
    confirmed({ ...cash, ...split, parts: [thirty] }, { total: 2000 }),
    'partsTooMuch',
  ],
])('%s', (_, got, wanted) => {
  expect(got).toEqual(wanted)
})

test('what is still missing shows before it is confirmed', () => {
  const preview = (draft: PaymentDraft) => previewPayment(draft, { total: 5000, account: abena })
  expect(preview({ ...cash, cashText: '20' })).toMatchObject({ kind: 'short', short: 3000 })
  expect(preview({ ...credit, parts: [thirty] })).toMatchObject({ due: 2000, owesAfter: 2200, overBy: 0 })
})
