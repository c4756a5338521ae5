/** An account's details as they are typed, and what of them is sent. */
import type { AnswerOf } from '../../../kit/clients/writer-client.ts'
import { CURRENCY } from '../../../kit/formats/country.ts'
import { parseMoney } from '../../../kit/formats/money.ts'

export type CreditAccount = AnswerOf<'creditAccount'>

type Details = Pick<CreditAccount, 'name' | 'phone' | 'tin' | 'creditLimit'>

const NO_DETAILS = { name: null, phone: null, tin: null, creditLimit: null }

/** A limit of 300.50 is "300.5". */
export const creditAccountFormOf = (account: Details | null) => ({
  name: account?.name ?? '',
  phone: account?.phone ?? '',
  tin: account?.tin ?? '',
  limit: account?.creditLimit == null ? '' : String(account.creditLimit / CURRENCY.minorUnitsPerMajorUnit),
})

export type CreditAccountForm = ReturnType<typeof creditAccountFormOf>

type Checked =
  | { problem: 'nameNeeded' | 'limitUnreadable' }
  /** Only what the account does not say already. */
  | { problem: null; name: string; changed: Partial<Details> }

export const creditAccountFields = (form: CreditAccountForm, account: Details | null): Checked => {
  const name = form.name.trim()
  const limit = form.limit.trim()
  const creditLimit = limit === '' ? null : parseMoney(limit, CURRENCY)
  if (name === '') return { problem: 'nameNeeded' }
  if (limit !== '' && creditLimit === null) return { problem: 'limitUnreadable' }

  const typed: Details = {
    name,
    phone: form.phone.trim() || null,
    tin: form.tin.trim().toUpperCase() || null,
    creditLimit,
  }
  const before = account ?? NO_DETAILS
  const changed = {
    ...(typed.name !== before.name && { name }),
    ...(typed.phone !== before.phone && { phone: typed.phone }),
    ...(typed.tin !== before.tin && { tin: typed.tin }),
    ...(typed.creditLimit !== before.creditLimit && { creditLimit }),
  }
  return { problem: null, name, changed }
}
