import type { Family } from './family.ts'

export const permission = {
  'permission.sell': 'Sell (cash / MoMo); open and close their own Till Session',
  'permission.sellOnCredit': 'Sell on credit, take a Repayment; add a Patient or Credit Account',
  'permission.voidReturnDiscountPayout':
    'Void, Return, discount or price change at sale, cash payout, go over a credit limit',
  'permission.receiveStock': 'Receive a Delivery; take a Stock Count or Expiry Check',
  'permission.approveStockChanges': 'Approve a Stock Count or Stock Adjustment; correct a Batch number or expiry',
  'permission.editStockItems':
    'Edit Stock Item prices and settings, and Local Products; Purchase Orders; Supplier Payments',
  'permission.viewStockAnalytics': 'View stock analytics (quantities only)',
  'permission.viewCostsAndMargins': 'View costs and margins',
  'permission.exportData': 'Reports, the Exceptions and the Activity log; export data',
  'permission.receiveAlerts':
    'Receive alerts, such as a clock turned back or a PC not seen for 3 days; make backups; count a retired PC’s till',
  'permission.manageStaff': 'Manage staff at this pharmacy: add, remove, reset a PIN, give Roles',
} as const satisfies Family<'permission'>
