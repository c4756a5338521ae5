/**
 * Cash taken out of a till for something other than change, with someone's approval.
 */
import { sql } from 'kysely'
import { textsOf } from '../../database/dialect.ts'
import { prepared } from '../../database/prepared.ts'
import { bigint, index, orNull, type Row, table, text } from '../../database/table.ts'
import type { Db } from '../../database/tables.ts'
import type { Entry } from '../../log/entry.ts'
import { END } from '../../log/position.ts'
import { readEntry } from '../../log/reads.ts'
import { formId, refuseOtherwise } from '../../log/sent-again.ts'
import type { WriteAs } from '../../people/actor.ts'
import { readStaffNames } from '../../people/staff-members.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, isText } from '../../projections/payload-fields.ts'
import { isSum } from '../../vocabulary/ceilings.ts'
import {
  type ListPage,
  optionalText,
  pageSize,
  readChoice,
  TILL_MONEY_SORTS,
  textWords,
  wordsToFind,
} from '../../vocabulary/lists.ts'
import {
  countRows,
  type Keyset,
  keysetPage,
  keysetSelect,
  numberKey,
  readKeyset,
  textKey,
} from '../../vocabulary/paging.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import {
  type Approval,
  type ApprovalView,
  approvalFacts,
  approvalLine,
  approvalView,
  type HeldApprovals,
  isApproval,
} from '../approvals/approval.ts'
import type { CheckAction } from '../approvals/protected-actions.ts'
import { PROTECTED_ACTIONS } from '../approvals/protected-actions-list.ts'
import { readOpenTillSession, tillSessionForSale } from './tills.ts'

export const cashPayouts = table(
  'cash_payouts',
  {
    id: text,
    pharmacy_id: text,
    device_id: text,
    till_session_id: text,
    amount: bigint,
    paid_at: bigint,
    approval: text,
    requested_by: text,
    approved_by: text,
    reason: text,
    note: orNull(text),
  },
  ['id'],
  { indexes: [index('cash_payouts_till_session', ['till_session_id'])] },
)

export interface CashPayout {
  payoutId: string
  tillSessionId: string
  amount: number
  approval: Approval
}

export interface PayoutsQuestion {
  sort?: (typeof TILL_MONEY_SORTS)[number] | null
  reason?: string | null
  text?: string
  limit?: number
  after?: string | null
}

export interface CashPayoutView {
  payoutId: string
  at: number
  amount: number
  approval: ApprovalView
}

export interface CashPayoutsDeps {
  db: Db
  scope: Scope
  device: { id: string }
  ids: { next(): string }
  writeAs: WriteAs
  approvals: HeldApprovals
}

export const openCashPayouts = ({ db, scope, device, ids, writeAs, approvals }: CashPayoutsDeps) => {
  const here = { pharmacyId: scope.pharmacyId, deviceId: device.id }

  return {
    checkPayout: (async (trx, { amount }, { requester }) => {
      const asked = payoutAmount(amount)
      await tillSessionForSale(trx, here, requester)
      return { kind: 'cashPayout', amount: asked }
    }) satisfies CheckAction<'cashPayout'>,

    commands: {
      recordCashPayout: async (payout: {
        /** Made by the form: sent again under the same id, it is paid out once. */
        payoutId?: string
        amount: number
        approvalId: string
      }) => {
        const amount = payoutAmount(payout.amount)
        const payoutId = formId(payout.payoutId, ids)
        await approvals.spending(takeApproval =>
          writeAs('sell', async (trx, add, actor) => {
            const paidOut = await payoutWithId.first(trx, { payoutId })
            if (paidOut) return paidOut.amount === amount ? undefined : refuseOtherwise()
            const { tillSessionId } = await tillSessionForSale(trx, here, actor)
            const approval = takeApproval(payout.approvalId, { kind: 'cashPayout', amount })
            await add('cashPayout', { payoutId, tillSessionId, amount, approval })
          }),
        )
        return { payoutId }
      },
    },

    queries: {
      /** The payouts from the till that is open on this PC. */
      cashPayouts: async (question: PayoutsQuestion): Promise<ListPage<CashPayoutView>> => {
        const sort = readChoice(TILL_MONEY_SORTS, question.sort, 'newest', 'order of payouts')
        const reason = readChoice(PROTECTED_ACTIONS.cashPayout.reasons, question.reason, null, 'reason for a payout')
        const words = wordsToFind(textWords(optionalText(question.text, 'Words to find')))
        const limit = pageSize(question.limit)
        const keyset = KEYSETS[sort]
        readKeyset(question.after, keyset)
        const till = await readOpenTillSession(db, device.id)
        if (!till) return { rows: [], next: null, total: 0 }

        const staffNames = await readStaffNames(db, scope.businessId)
        let matching = db.selectFrom('cash_payouts').where('till_session_id', '=', till.tillSessionId)
        if (reason !== null) matching = matching.where('reason', '=', reason)
        if (words.length > 0) {
          const all = await matching.select(['id', 'note', 'requested_by', 'approved_by']).execute()
          const found = all.filter(({ note, requested_by, approved_by }) => {
            const texts = [note, staffNames.get(requested_by), staffNames.get(approved_by)]
            return words.every(word => texts.some(text => text?.toLowerCase().includes(word)))
          })
          const ids = found.map(({ id }) => id)
          matching = matching.where(sql<boolean>`id in ${textsOf(db, ids)}`)
        }
        const columns = matching.select(['id', 'paid_at', 'amount', 'approval'])
        const rows = await keysetSelect(columns, keyset, question.after, limit).execute()
        return keysetPage(
          rows,
          limit,
          ({ id, paid_at, amount }) => [sort === 'amount' ? amount : paid_at, id],
          ({ id, paid_at, amount, approval }) => ({
            payoutId: id,
            at: paid_at,
            amount,
            approval: approvalView(JSON.parse(approval), staffNames),
          }),
          await countRows(matching),
        )
      },
    },
  }
}

const byTime = [numberKey(sql.ref('paid_at')), textKey(sql.ref('id'))]

const KEYSETS: Record<(typeof TILL_MONEY_SORTS)[number], Keyset> = {
  newest: { direction: 'desc', keys: byTime },
  oldest: { direction: 'asc', keys: byTime },
  amount: { direction: 'desc', keys: [numberKey(sql.ref('amount')), textKey(sql.ref('id'))] },
}

const payoutAmount = (amount: unknown): number =>
  isSum(amount) && amount > 0
    ? amount
    : refuse('invalidAmount', 'A payout is a whole number of minor units above zero.')

const payoutWithId = prepared((db, p: { payoutId: string }) =>
  db.selectFrom('cash_payouts').select('amount').where('id', '=', p.payoutId),
)

const insertPayout = prepared((db, row: Row<typeof cashPayouts>) => db.insertInto('cash_payouts').values(row))

const deletePayout = prepared((db, p: { payoutId: string }) =>
  db.deleteFrom('cash_payouts').where('id', '=', p.payoutId),
)

/**
 * The exceptions of all payouts that the same PC made at the same time as this one: one, unless the PC is broken. They have
 * the payout's position, which its row lacks.
 */
const toldThen = prepared((db, p: { payoutId: string }) =>
  db
    .selectFrom('cash_payouts as payout')
    .innerJoin('exceptions as told', join =>
      join.onRef('told.at', '=', 'payout.paid_at').onRef('told.device_id', '=', 'payout.device_id'),
    )
    .select(['told.entry_id', 'told.position'])
    .where('payout.id', '=', p.payoutId)
    .where('told.kind', '=', sql.lit('cashPayout' as const)),
)

export const cashPayoutEntries = {
  cashPayout: entryType<CashPayout>({
    version: 1,
    carries: fields<CashPayout>({ payoutId: isText, tillSessionId: isText, amount: isSum, approval: isApproval }),
    needs: 'sell',
    exception: ({ payload: { approval, amount } }) => ({ kind: 'cashPayout', ...approvalFacts(approval), amount }),
    activity: ({ approval, amount }) => ({ activityType: 'cashPayout', ...approvalLine(approval), amount }),
    apply: async (
      trx,
      { pharmacyId, deviceId, correctedTime, payload: { payoutId, tillSessionId, amount, approval } },
    ) => {
      await insertPayout(trx, {
        id: payoutId,
        pharmacy_id: pharmacyId,
        device_id: deviceId,
        till_session_id: tillSessionId,
        amount,
        paid_at: correctedTime,
        approval: JSON.stringify(approval),
        requested_by: approval.requestedBy,
        approved_by: approval.approvedBy,
        reason: approval.reason,
        note: approval.note,
      })
    },
    copies: {
      takenAt: async (trx, { payload: { payoutId } }) => {
        for (const { entry_id, position } of await toldThen(trx, { payoutId })) {
          const entry = (await readEntry(trx, entry_id)) as Entry<CashPayout> | null
          if (entry?.payload.payoutId === payoutId) return position
        }
        return END
      },
      takeBack: async (trx, { payload: { payoutId } }) => {
        await deletePayout(trx, { payoutId })
      },
    },
  }),
}
