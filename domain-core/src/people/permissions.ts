import { isOneOf } from '../vocabulary/lists.ts'

/** What a role can allow, in the order in which every list of them stands. An owner may do everything. */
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

/** The permission to set a customer's credit limit. */
export const CREDIT_LIMIT_PERMISSION: Permission = 'voidReturnDiscountPayout'

export const isPermission = (value: unknown): value is Permission => isOneOf(PERMISSIONS, value)

/** The permissions among the names, in the order of `PERMISSIONS`. Names that only a newer program knows are left out. */
export const inTableOrder = (names: readonly string[]): Permission[] =>
  PERMISSIONS.filter(permission => names.includes(permission))
