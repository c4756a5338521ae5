import { isDatabaseFailure } from '../database/failure.ts'
import { underSavepoint } from '../database/savepoint.ts'
import type { Transaction } from '../database/tables.ts'
import type { Entry } from '../log/entry.ts'
import { flagDerived } from '../oversight/exceptions.ts'

/**
 * Runs a rule for an entry. If the rule fails, what it wrote is taken back, the entry is flagged, and the others go on. A
 * failure of the database is thrown on: passed over, it would leave PCs with different rows, and nobody would know.
 */
export const guardRule = async (
  trx: Transaction,
  entry: Entry,
  position: string,
  rule: 'merge' | 'returns',
  work: () => Promise<void>,
): Promise<void> => {
  try {
    await underSavepoint(trx, `rule_${rule}`, work)
  } catch (error) {
    if (isDatabaseFailure(error)) throw error
    await flagDerived(trx, `problem:${rule}:${entry.id}`, entry, position, {
      kind: 'mergeProblem',
      subject: rule,
      detail: entry.type,
    })
  }
}
