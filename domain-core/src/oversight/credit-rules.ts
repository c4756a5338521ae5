/**
 * Credit given on PCs apart from each other, which together took an account over its limit.
 */
import { bigint, orNull, table, text } from '../database/table.ts'

/** Every entry that bears on whether an account is blocked. */
export const creditPoints = table(
  'credit_points',
  {
    credit_account_id: text,
    position: text,
    entry_id: text,
    /** "payment", "overLimit" for one approved over the limit, "eases", or "limit" for the account's opening. */
    kind: text,
    at: bigint,
  },
  ['credit_account_id', 'position', 'entry_id'],
)

/** Every limit that an account ever had; null is no limit. */
export const creditLimits = table(
  'credit_limits',
  { credit_account_id: text, position: text, credit_limit: orNull(bigint) },
  ['credit_account_id', 'position'],
)

/** The credit payment that first took the account over its limit, for as long as nothing has eased it since. */
export const creditBlocks = table(
  'credit_blocks',
  { credit_account_id: text, entry_id: text, position: text, at: bigint },
  ['credit_account_id'],
)
