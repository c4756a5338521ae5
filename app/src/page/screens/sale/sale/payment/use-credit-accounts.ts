import { useState } from 'react'
import { errorCodeOf, writerClient } from '../../../../kit/clients/writer-client.ts'
import { errorMessage } from '../../../../kit/formats/labels.ts'
import { useRead } from '../../../../kit/reads/use-read.ts'
import type { Sale } from '../sale-state.ts'
import type { CreditAccount } from './payment-decision.ts'
import type { PaymentDraft } from './payment-draft.ts'

const { query, execute } = writerClient

/** Each has a number key. */
const SHOWN = 9
const NONE = { rows: [] as readonly CreditAccount[], total: 0 }

/** The accounts that a sale can go on, while it is to be paid by credit. */
export const useCreditAccounts = (sale: Sale, { method, accountText, accountId }: PaymentDraft) => {
  const text = accountText.trim()
  const wanted = method === 'credit'
  const [added, setAdded] = useState(0)
  const [adding, setAdding] = useState(false)
  const read = useRead(
    async () => (wanted ? query({ type: 'creditAccounts', text, limit: SHOWN }) : NONE),
    // Read again after a refusal, too: another PC may have charged an account meanwhile.
    [wanted, sale.saleNumber, sale.recording, added, text].join(),
  )
  const { rows, total } = read.latest ?? NONE

  /** "3B Pharmacy" is a name too, and the 3 no account's number. */
  const beginsName = (digit: string): boolean => {
    const typed = `${text}${digit}`.toLowerCase()
    return rows.some(({ name }) => name.toLowerCase().startsWith(typed))
  }

  /** Adds an account by its name alone: the rest of its details can wait until the customer has gone. */
  const add = () => {
    if (text === '' || adding) return
    setAdding(true)
    void sale.keysWait(() =>
      execute({ type: 'addCreditAccount', name: text }).then(
        ({ creditAccountId }) =>
          () => {
            setAdding(false)
            setAdded(added + 1)
            sale.changePaying(({ draft }) => ({ draft: { ...draft, accountId: creditAccountId }, error: null }))
          },
        (error: unknown) => () => {
          setAdding(false)
          // Another PC may have added it: then it is to be picked.
          setAdded(added + 1)
          sale.changePaying(() => ({ error: errorMessage(errorCodeOf(error)) }))
        },
      ),
    )
  }

  const landed = read.state !== 'reading'
  const offersToAdd = wanted && landed && read.state !== 'failed' && text !== '' && rows.length === 0

  const isPicked = rows.some(account => account.creditAccountId === accountId)

  return {
    text,
    rows,
    /** Nobody has said whose account it is: the first one stands there for its place alone. */
    unnamed: text === '' && !isPicked,
    /** No account has such a name: Enter adds one. */
    offersToAdd,
    /** How many more there are than are shown. */
    more: total - rows.length,
    landed,
    /** For when it has failed. */
    read,
    picked: rows.find(account => account.creditAccountId === accountId) ?? rows[0] ?? null,
    beginsName,
    adding,
    add,
    permitted: sale.session.permissions.includes('sellOnCredit'),
  }
}

export type CreditAccounts = ReturnType<typeof useCreditAccounts>
