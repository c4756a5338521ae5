import { expect, test } from 'vitest'
import { adjustmentAmount, repaymentAmount } from '../../../dialogs/balance/owed-amounts.ts'
import { changesOf } from '../../../kit/inputs/use-form.ts'
import { creditAccountFormOf, withCreditLimit } from './credit-account-fields.ts'

const BARCODE = '4006381333931'

test.each([
  ['nothing typed is all that is owed', repaymentAmount(' ', 5000), 5000],
  ['nothing typed where nothing is owed', repaymentAmount('', 0), 'unreadable'],
  ['nothing typed where the pharmacy owes', repaymentAmount('', -500), 'unreadable'],
  ['no amount', repaymentAmount('0', 5000), 'unreadable'],
  ['a barcode', repaymentAmount(BARCODE, Number.MAX_SAFE_INTEGER), 'unreadable'],
  ['all but a pesewa more', repaymentAmount('50.01', 5000), 'tooMuch'],
  ['off more than is owed', adjustmentAmount('150', 'down', 12_000), 'tooMuch'],
  ['off some of it', adjustmentAmount('20.5', 'down', 12_000), -2050],
  ['onto it, however much', adjustmentAmount('150', 'up', 12_000), 15_000],
])('an amount against a balance: %s', (_, typed, expected) => {
  expect(typed.ok ? typed.amount : typed.problem).toBe(expected)
})

const asante = { name: 'Asante family', phone: '024 555 0100', tin: null, creditLimit: 30_050 }
const form = creditAccountFormOf(asante)

test.each([
  ['nothing', {}, {}],
  ['the phone, and not the limit that stands beside it', { phone: ' ' }, { phone: '' }],
  ['a name, without the blanks around it', { name: ' Asante ' }, { name: 'Asante' }],
  ['the same limit, written otherwise', { limit: '300.50' }, {}],
  ['a higher limit', { limit: '300.51' }, { creditLimit: 30_051 }],
  ['no limit any more', { limit: '' }, { creditLimit: null }],
  ['a limit that is no money', { limit: '300.505' }, null],
])('of an account only what was changed is sent: %s', (_, typed, sent) => {
  expect(withCreditLimit(changesOf(form, { ...form, ...typed }), asante)).toEqual(sent)
})

test('a limit is shown as it would be typed', () => {
  expect(
    [30_000, 30_050, 12_345, 0, null].map(creditLimit => creditAccountFormOf({ ...asante, creditLimit }).limit),
  ).toEqual(['300', '300.5', '123.45', '0', ''])
})
