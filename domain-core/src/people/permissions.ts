/** What a role can allow. An owner may do everything. */
export const PERMISSIONS = [
  'sell',
  'sellOnCredit',
  'voidReturnDiscountPayout',
  'receiveStock',
  'approveStockChanges',
  'editStockItems',
  'viewStockAnalytics',
  'viewCostsAndMargins',
  'exportData',
  'receiveAlerts',
  'manageStaff',
] as const

export type Permission = (typeof PERMISSIONS)[number]
