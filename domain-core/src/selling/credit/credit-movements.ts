/**
 * What a customer who buys on credit owes: the sum of the account's movements, as sales, repayments and returns. Each new
 * movement is added to the balance.
 */
import { sql } from 'kysely'
import { greatest } from '../../database/dialect.ts'
import { prepared } from '../../database/prepared.ts'
import { bigint, index, orNull, type Row, table, text } from '../../database/table.ts'
import type { Transaction } from '../../database/tables.ts'
import type { Entry } from '../../log/entry.ts'
import { entryIdAt } from '../../log/position.ts'
import { readSentBefore } from '../../log/sent-again.ts'
import { creditChanged, forgetOvershoot } from '../../oversight/credit-rules.ts'
import type { CopiesOf } from '../../projections/entry-type.ts'
import type { CREDIT_MOVEMENT_KINDS } from '../../vocabulary/lists.ts'
import type { Approval } from '../approvals/approval.ts'

export const creditMovements = table(
  'credit_movements',
  {
    /** The id of the payment, return, repayment or adjustment. For a void: the void's id, ":" and the payment's. */
    id: text,
    credit_account_id: text,
    /** One of `CREDIT_MOVEMENT_KINDS`. */
    kind: text,
    /** How much it adds to what is owed. */
    amount: bigint,
    at: bigint,
    position: text,
    sale_id: orNull(text),
    /** For a void the sale's, for a return the return's own. A sale's stands in `sales`. */
    receipt_number: orNull(text),
    method: orNull(text),
    reference: orNull(text),
    till_session_id: orNull(text),
    /** The person who took the repayment, or asked for the return, void or adjustment. A sale's seller stands in `sales`. */
    staff_member_id: orNull(text),
    approval: orNull(text),
  },
  ['id'],
  {
    indexes: [
      index('credit_movements_account', ['credit_account_id', 'position', 'id']),
      index('credit_movements_till_session', ['till_session_id']),
      // Only a few of an account's movements are repayments or adjustments.
      index('credit_movements_repaid', ['credit_account_id'], "kind in ('repayment', 'adjustment')"),
    ],
  },
)

export const creditBalances = table(
  'credit_balances',
  { credit_account_id: text, balance: bigint, last_used_at: bigint },
  ['credit_account_id'],
)

export interface CreditMovement {
  id: string
  creditAccountId: string
  kind: (typeof CREDIT_MOVEMENT_KINDS)[number]
  /** Above zero it adds to what is owed. */
  amount: number
  saleId?: string
  receiptNumber?: string
  method?: string
  reference?: string | null
  tillSessionId?: string
  staffMemberId?: string
  approval?: Approval | null
}

/** Writes a movement and adds it to the balance, for the projection of an entry that changes what an account owes. */
export const addMovement = async (
  trx: Transaction,
  { correctedTime: at }: Entry,
  position: string,
  movement: CreditMovement,
): Promise<void> => {
  const { creditAccountId: credit_account_id, amount, approval } = movement
  await insertMovement(trx, {
    id: movement.id,
    credit_account_id,
    kind: movement.kind,
    amount,
    at,
    position,
    sale_id: movement.saleId ?? null,
    receipt_number: movement.receiptNumber ?? null,
    method: movement.method ?? null,
    reference: movement.reference ?? null,
    till_session_id: movement.tillSessionId ?? null,
    staff_member_id: movement.staffMemberId ?? null,
    approval: approval ? JSON.stringify(approval) : null,
  })
  await addToBalance(trx, { credit_account_id, balance: amount, last_used_at: at })
  creditChanged(trx, credit_account_id, position)
}

/**
 * Deletes the movements of a void, because an earlier void of the same sale takes its place. `position` is the earlier one's.
 */
export const takeBackVoid = async (
  trx: Transaction,
  standing: { saleId: string; voidId: string },
  position: string,
): Promise<void> => {
  const taken = await movementsOfVoid(trx, standing)
  await deleteMovementsOfVoid(trx, standing)
  for (const account of new Set(taken.map(movement => movement.credit_account_id))) await sumUp(trx, account, position)
}

/** Deletes any other movement, because an earlier entry under the same id takes its place. */
export const takeBackMovement = async (
  trx: Transaction,
  { id, creditAccountId }: Pick<CreditMovement, 'id' | 'creditAccountId'>,
  position: string,
): Promise<void> => {
  await deleteMovement(trx, { id })
  await forgetOvershoot(trx, position)
  await sumUp(trx, creditAccountId, position)
}

/** The position of the entry that made the movement with this id; null when there is none. */
export const movedAt = async (trx: Transaction, id: string): Promise<string | null> =>
  (await movementWithId.first(trx, { id }))?.position ?? null

/** The `copies` of an entry type that writes one movement and nothing else. */
export const copiesOfMovement = <P extends { creditAccountId: string }>(idOf: (payload: P) => string): CopiesOf<P> => ({
  takenAt: (trx, { payload }) => movedAt(trx, idOf(payload)),
  takeBack: (trx, { payload }, position) =>
    takeBackMovement(trx, { id: idOf(payload), creditAccountId: payload.creditAccountId }, position),
})

/** Works the balance out anew from the movements that are left, since only they tell when the account was last used. */
const sumUp = async (trx: Transaction, account: string, position: string): Promise<void> => {
  await forgetBalance(trx, { account })
  await sumUpAgain(trx, { account })
  creditChanged(trx, account, position)
}

/** The ids of a void's movements begin with the void's own id and ":". */
const idsOfVoid = (id: string) => sql<boolean>`id > ${id} || ':' and id < ${id} || ';'`

const movementsOfVoid = prepared((db, p: { saleId: string; voidId: string }) =>
  db
    .selectFrom('credit_movements')
    .select('credit_account_id')
    .where(idsOfVoid(p.voidId))
    .where('sale_id', '=', p.saleId),
)

const deleteMovementsOfVoid = prepared((db, p: { saleId: string; voidId: string }) =>
  db.deleteFrom('credit_movements').where(idsOfVoid(p.voidId)).where('sale_id', '=', p.saleId),
)

const deleteMovement = prepared((db, p: { id: string }) => db.deleteFrom('credit_movements').where('id', '=', p.id))

const forgetBalance = prepared((db, p: { account: string }) =>
  db.deleteFrom('credit_balances').where('credit_account_id', '=', p.account),
)

const sumUpAgain = prepared((db, p: { account: string }) =>
  db
    .insertInto('credit_balances')
    .columns(['credit_account_id', 'balance', 'last_used_at'])
    .expression(({ selectFrom }) =>
      selectFrom('credit_movements')
        .select('credit_account_id')
        .select(({ fn }) => [fn.sum<number>('amount').as('balance'), fn.max('at').as('last_used_at')])
        .where('credit_account_id', '=', p.account)
        .groupBy('credit_account_id'),
    ),
)

const movementWithId = prepared((db, p: { id: string }) =>
  db.selectFrom('credit_movements').select('position').where('id', '=', p.id),
)

/** Answers whether the form's movement is on record already. Refuses if the form says something else now. */
export const hasMoved = async (trx: Transaction, id: string, says: object): Promise<boolean> => {
  const movement = await movementWithId.first(trx, { id })
  if (movement) await readSentBefore(trx, entryIdAt(movement.position), says)
  return movement !== undefined
}

const insertMovement = prepared((db, row: Row<typeof creditMovements>) => db.insertInto('credit_movements').values(row))

const addToBalance = prepared((db, row: Row<typeof creditBalances>) =>
  db
    .insertInto('credit_balances')
    .values(row)
    .onConflict(conflict =>
      conflict.column('credit_account_id').doUpdateSet({
        balance: sql`credit_balances.balance + excluded.balance`,
        last_used_at: greatest(db, sql`credit_balances.last_used_at`, sql`excluded.last_used_at`),
      }),
    ),
)
