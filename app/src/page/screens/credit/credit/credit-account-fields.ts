/** The fields of an account's form, and the changes that it sends. */
import type { AnswerOf } from '../../../kit/clients/writer-client.ts'
import { CURRENCY } from '../../../kit/formats/country.ts'
import { parseMoney } from '../../../kit/formats/money.ts'

export type CreditAccount = AnswerOf<'creditAccount'>

type Details = Pick<CreditAccount, 'name' | 'phone' | 'tin' | 'creditLimit'>

/** The texts of the form's boxes. A limit of 300.50 is "300.5". */
export const creditAccountFormOf = (account: Details | null) => ({
  name: account?.name ?? '',
  phone: account?.phone ?? '',
  tin: account?.tin ?? '',
  limit: account?.creditLimit == null ? '' : String(account.creditLimit / CURRENCY.minorUnitsPerMajorUnit),
})

/**
 * The changed fields, with the limit as an amount. An empty box is null, for no limit. A limit that is only written in another
 * way is left out. Answers null when the limit can't be read.
 */
export const withCreditLimit = (
  { limit, ...changed }: Partial<ReturnType<typeof creditAccountFormOf>>,
  account: Pick<Details, 'creditLimit'> | null,
) => {
  if (limit === undefined) return changed
  const creditLimit = parseMoney(limit, CURRENCY)
  if (limit !== '' && creditLimit === null) return null
  return creditLimit === account?.creditLimit ? changed : { ...changed, creditLimit }
}
