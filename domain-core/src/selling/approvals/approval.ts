import { canonicalJson } from '../../log/canonical-json.ts'
import { openAllowances } from '../../people/allowances.ts'
import { fields, isText, isWhole, orNone } from '../../projections/payload-fields.ts'
import { refuse } from '../../vocabulary/refusal.ts'

/** Who asked for a protected action, who approved it with their PIN, and why: part of the entry that it allowed. */
export interface Approval {
  approvalId: string
  requestedBy: string
  approvedBy: string
  approvedAt: number
  reason: string
  note: string | null
}

export const isApproval = fields<Approval>({
  approvalId: isText,
  requestedBy: isText,
  approvedBy: isText,
  approvedAt: isWhole,
  reason: isText,
  note: orNone(isText),
})

/** An approval as lists show it, with the names of the person who asked and the one who approved, even if they have left. */
export interface ApprovalView extends Approval {
  requestedByName: string | null
  approvedByName: string | null
}

export const approvalView = (approval: Approval, staffNames: ReadonlyMap<string, string>): ApprovalView => ({
  ...approval,
  requestedByName: staffNames.get(approval.requestedBy) ?? null,
  approvedByName: staffNames.get(approval.approvedBy) ?? null,
})

/** The fields of an approval that an exception has. */
export const approvalFacts = ({ requestedBy, approvedBy, reason, note }: Approval) => ({
  staffMemberId: requestedBy,
  by: approvedBy,
  reason,
  note,
})

/** The fields of an approval that a line of the activity log has. */
export const approvalLine = ({
  requestedBy,
  approvedBy,
  reason,
  note,
}: Omit<Approval, 'approvalId' | 'approvedAt'>) => ({
  staffMemberId: requestedBy,
  approvedBy,
  reason,
  note,
})

export interface ReturnedQuantity {
  /** The number of the sale's line, from 0. */
  line: number
  quantity: number
  restock: boolean
}

export interface UnseenReturnLine {
  stockItemId: string
  packLevel: string
  quantity: number
  unitPrice: number
  restock: boolean
}

/** What an approval is for. The command that uses it must say exactly the same. */
export type ProtectedAction =
  | { kind: 'void'; saleId: string }
  | { kind: 'return'; saleId: string; lines: ReturnedQuantity[] }
  | { kind: 'unseenReturn'; receiptNumber: string; lines: UnseenReturnLine[] }
  | { kind: 'repaidCreditInCash'; saleId: string; lines: ReturnedQuantity[]; amount: number }
  | { kind: 'priceChange'; stockItemId: string; packLevel: string; unitPrice: number }
  | { kind: 'cashPayout'; amount: number }
  | { kind: 'overCreditLimit'; creditAccountId: string; amount: number }
  | { kind: 'creditAdjustment'; creditAccountId: string; amount: number }
  | { kind: 'supplierAdjustment'; supplierId: string; amount: number }
  | { kind: 'stockCount'; countId: string; override?: true }
  | { kind: 'stockAdjustment'; stockItemId: string; batchId: string; quantity: number }
  | { kind: 'batchCorrection'; batchId: string; batchNumber: string | null; expiry: string | null }

/** Answers the approval that is held for exactly this action. It then serves no other command. Refuses when there is none. */
export type TakeApproval = (approvalId: unknown, action: ProtectedAction) => Approval

/**
 * Keeps approvals until a command uses them. `spending` wraps the whole of that command, outside its transaction:
 *
 *   approvals.spending(takeApproval => writeAs('sell', async (trx, add) => { … takeApproval(approvalId, action) … }))
 */
export interface HeldApprovals {
  /** `session` is the number of the sign-in under which the approval was asked for. */
  hold(approval: Approval, session: number, action: ProtectedAction): void
  spending<R>(command: (takeApproval: TakeApproval) => Promise<R>): Promise<R>
}

export const openHeldApprovals = (sessionNumber: () => number): HeldApprovals => {
  const allowances = openAllowances<{ approval: Approval; action: string }>(sessionNumber)
  return {
    hold: (approval, session, action) =>
      allowances.hold(approval.approvalId, session, { approval, action: canonicalJson(action) }),
    spending: command =>
      allowances.spending(take =>
        command((approvalId, action) => {
          const wanted = canonicalJson(action)
          const taken = take(approvalId, held => held.action === wanted)
          return taken?.approval ?? refuse('invalidApproval', "This needs an approver's name, PIN and reason first.")
        }),
      ),
  }
}
