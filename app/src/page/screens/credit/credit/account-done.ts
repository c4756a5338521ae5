import { writerClient } from '../../../kit/clients/writer-client.ts'
import type { TillDone } from '../../../kit/hardware/till-notice.tsx'
import type { CreditAccount } from './credit-account-fields.ts'

/** The notice of what was done, and the account as it is now; null when that couldn't be read. */
export interface AccountDone extends TillDone {
  account: CreditAccount | null
}

export const readAccount = (creditAccountId: string): Promise<CreditAccount | null> =>
  writerClient.query({ type: 'creditAccount', creditAccountId }).catch(() => null)

export const accountDone = async (
  creditAccountId: string,
  text: string,
  drawer: TillDone['drawer'] = null,
): Promise<AccountDone> => ({
  text,
  drawer,
  account: await readAccount(creditAccountId),
})
