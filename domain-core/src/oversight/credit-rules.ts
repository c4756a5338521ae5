/**
 * Credit given on PCs apart from each other, which together took an account over its limit.
 *
 * 1. What an account owed at a credit sale, and the limit that held there, follow from the entries of all PCs. A sale that
 *    leaves it over the limit, though nobody approved that, is flagged.
 * 2. The first such sale blocks the account, until anything but a sale finds it within its limit again: a repayment, an
 *    adjustment, a void, a return or another limit.
 *
 * An account is worked out again from where something of it has changed: for a new sale that is the sale alone, however
 * much was bought before. For a received batch it is done once, at its end.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import { put } from '../database/standing.ts'
import { bigint, orNull, type Row, table, text } from '../database/table.ts'
import type { Transaction } from '../database/tables.ts'
import { byCodeUnits, deviceAt, END, entryIdAt } from '../log/position.ts'
import { flagDerived, unflagDerived } from './exceptions.ts'

/** For each position at which a limit was set, the limit that held from there on: the one set last up to there. */
export const creditLimits = table(
  'credit_limits',
  {
    credit_account_id: text,
    position: text,
    /** Null is no limit. */
    credit_limit: orNull(bigint),
  },
  ['credit_account_id', 'position'],
)

/** Every time that an account was blocked. */
export const creditBlocks = table(
  'credit_blocks',
  {
    credit_account_id: text,
    /** The position of the change that ended the block; `END` while the account is blocked. */
    until: text,
    /** The position of the sale that took it over its limit. */
    position: text,
  },
  ['credit_account_id', 'until'],
)

/** The accounts to be worked out again, each with the position to begin at. */
const due = new WeakMap<Transaction, Map<string, string>>()

/** To be called when what an account owes, or its limit, has changed from a position on. */
export const creditChanged = (trx: Transaction, creditAccountId: string, from: string): void => {
  const noted = due.get(trx) ?? new Map<string, string>()
  due.set(trx, noted)
  const earliest = noted.get(creditAccountId)
  if (earliest === undefined || from < earliest) noted.set(creditAccountId, from)
}

/** Writes the limit that held from a position on, over other limits up to `upTo`. */
export const keepLimit = async (
  trx: Transaction,
  account: string,
  { limit, from, upTo = from }: { limit: number | null; from: string; upTo?: string },
): Promise<void> => {
  await putLimit(trx, { credit_account_id: account, position: from, credit_limit: limit })
  await rewriteLimits(trx, { account, limit, from, upTo })
  creditChanged(trx, account, from)
}

export const judgeCredit = async (trx: Transaction): Promise<void> => {
  const changed = due.get(trx) ?? []
  due.delete(trx)
  for (const [account, from] of changed) await judgeFrom(trx, { account, from })
}

const putLimit = put(creditLimits)

const rewriteLimits = prepared((db, p: Since & { limit: number | null; upTo: string }) =>
  db
    .updateTable('credit_limits')
    .set({ credit_limit: p.limit })
    .where('credit_account_id', '=', p.account)
    .where('position', '>', p.from)
    .where('position', '<', p.upTo),
)

interface Since {
  account: string
  from: string
}

const judgeFrom = async (trx: Transaction, since: Since): Promise<void> => {
  const movements = await movementsFrom(trx, since)
  const limits = await limitsFrom(trx, since)
  const blocksBefore = await blocksLasting(trx, since)

  const owedNow = (await balanceOf.first(trx, since))?.balance ?? 0
  let balance = movements.reduce((owed, { amount }) => owed - amount, owedNow)
  let limit = (await limitBefore.first(trx, since))?.credit_limit ?? null
  let blockedAt = blocksBefore.find(({ position }) => position < since.from)?.position
  const blocks: Block[] = []
  for (const event of [...limits, ...movements].sort((a, b) => byCodeUnits(a.position, b.position))) {
    if ('amount' in event) balance += event.amount
    else limit = event.credit_limit
    const over = limit === null ? 0 : Math.max(0, balance - limit)
    if ('amount' in event && event.kind === 'sale') {
      if (event.approval !== null) continue
      await flagOvershoot(trx, event, over)
      if (over > 0) blockedAt ??= event.position
    } else if (over === 0 && blockedAt !== undefined) {
      blocks.push({ until: event.position, position: blockedAt })
      blockedAt = undefined
    }
  }
  if (blockedAt !== undefined) blocks.push({ until: END, position: blockedAt })
  if (JSON.stringify(blocks) === JSON.stringify(blocksBefore)) return
  await forgetBlocks(trx, since)
  for (const block of blocks) await addBlock(trx, { credit_account_id: since.account, ...block })
}

type Block = Omit<Row<typeof creditBlocks>, 'credit_account_id'>

interface Charge {
  id: string
  position: string
  at: number
  sale_id: string | null
}

const overshootId = (position: string): string => `overshoot:${entryIdAt(position)}`

/** To be called when the sale at the position is taken back. */
export const forgetOvershoot = (trx: Transaction, position: string): Promise<void> =>
  unflagDerived(trx, overshootId(position))

const flagOvershoot = async (trx: Transaction, { id, position, at, sale_id }: Charge, over: number): Promise<void> => {
  const flag = overshootId(position)
  await unflagDerived(trx, flag)
  if (over === 0) return
  await flagDerived(trx, flag, { correctedTime: at, deviceId: deviceAt(position) }, position, {
    kind: 'creditOvershoot',
    amount: over,
    subject: (await chargedTo.first(trx, { id }))?.buyer_name ?? null,
    saleId: sale_id,
  })
}

/** The account's name at the time of the sale. */
const chargedTo = prepared((db, p: { id: string }) =>
  db.selectFrom('sale_payments').select('buyer_name').where('id', '=', p.id),
)

const balanceOf = prepared((db, p: Since) =>
  db.selectFrom('credit_balances').select('balance').where('credit_account_id', '=', p.account),
)

const movementsFrom = prepared((db, p: Since) =>
  db
    .selectFrom('credit_movements')
    .select(['id', 'kind', 'amount', 'at', 'position', 'sale_id', 'approval'])
    .where('credit_account_id', '=', p.account)
    .where('position', '>=', p.from)
    .orderBy('position')
    .orderBy('id'),
)

const limitsFrom = prepared((db, p: Since) =>
  db
    .selectFrom('credit_limits')
    .select(['position', 'credit_limit'])
    .where('credit_account_id', '=', p.account)
    .where('position', '>=', p.from)
    .orderBy('position'),
)

const limitBefore = prepared((db, p: Since) =>
  db
    .selectFrom('credit_limits')
    .select('credit_limit')
    .where('credit_account_id', '=', p.account)
    .where('position', '<', p.from)
    .orderBy('position', 'desc')
    .limit(sql.lit(1)),
)

const blocksLasting = prepared((db, p: Since) =>
  db
    .selectFrom('credit_blocks')
    .select(['until', 'position'])
    .where('credit_account_id', '=', p.account)
    .where('until', '>=', p.from)
    .orderBy('until'),
)

const forgetBlocks = prepared((db, p: Since) =>
  db.deleteFrom('credit_blocks').where('credit_account_id', '=', p.account).where('until', '>=', p.from),
)

const addBlock = prepared((db, row: Row<typeof creditBlocks>) => db.insertInto('credit_blocks').values(row))
