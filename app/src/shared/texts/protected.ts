import type { ProtectedActionKind } from '@corvessa/domain-core/rules'
import type { Family } from './family.ts'

/** The name of each protected action, as in "Approved a Void". */
export const protectedActions = {
  'protected.void': 'Void',
  'protected.return': 'Return',
  'protected.unseenReturn': 'Return of a Sale not on this PC',
  'protected.repaidCreditInCash': 'cash refund of repaid credit',
  'protected.priceChange': 'price change',
  'protected.cashPayout': 'cash payout',
  'protected.overCreditLimit': 'Sale over a credit limit',
  'protected.creditAdjustment': 'credit balance adjustment',
  'protected.supplierAdjustment': 'supplier balance adjustment',
  'protected.stockCount': 'Stock Count',
  'protected.stockAdjustment': 'Stock Adjustment',
  'protected.batchCorrection': 'Batch correction',
} as const satisfies Family<'protected'> & Record<`protected.${ProtectedActionKind}`, string>
