import { fields, isText, isWhole, orNone } from '../projections/payload-fields.ts'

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

/** What an exception takes from it. */
export const approvalFacts = ({ requestedBy, approvedBy, reason, note }: Approval) => ({
  staffMemberId: requestedBy,
  by: approvedBy,
  reason,
  note,
})
