import type { ACTIVITY_TYPES } from '../vocabulary/lists.ts'

/** An entry's line in the activity log. A field that is left out is not known, or does not apply. */
export interface ActivityLine {
  activityType: (typeof ACTIVITY_TYPES)[number]
  /** The person who did it. Left out where the line belongs to a sale of the same PC: then it is the seller. */
  staffMemberId?: string | null
  approvedBy?: string | null
  /** The staff member whom it was done to. */
  about?: string | null
  /** What the line is about, in words. Left out, it is the name of the role or the product. */
  subject?: string | null
  receiptNumber?: string | null
  /** Minor units, signed. */
  amount?: number | null
  reason?: string | null
  note?: string | null
  saleId?: string | null
  /** A product, or a stock item. */
  goodsId?: string | null
  roleId?: string | null
  creditAccountId?: string | null
  batchNumber?: string | null
  /** When an owner marked an exception as seen outside the desktop program. */
  ownerAppMarkedAt?: number | null
}
