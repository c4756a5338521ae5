import { isDatabaseFailure } from '../database/failure.ts'
import { underSavepoint } from '../database/savepoint.ts'
import type { Transaction } from '../database/tables.ts'
import type { Entry } from '../log/entry.ts'
import { flagDerived } from '../oversight/exceptions.ts'

/**
 * Runs a rule over merged entries so that one it cannot work out is flagged, and the rest goes on. What the rule wrote
 * for that entry is taken back. A failure of the database is raised on: passed over, it would leave PCs with different
 * tables and nobody the wiser.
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
