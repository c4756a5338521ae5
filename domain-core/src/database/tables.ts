import type { Kysely, Transaction as KyselyTransaction } from 'kysely'
import { factReturnLines, factSaleLines } from '../analytics/sale-facts.ts'
import { factStockItemDays, factStockMovements } from '../analytics/stock-facts.ts'
import { askedNotStocked } from '../catalogue/asked-not-stocked.ts'
import { contributionPages } from '../catalogue/contribution-pages.ts'
import { productGroupMembers } from '../catalogue/group-members.ts'
import {
  catalogueBarcodes,
  catalogueParts,
  catalogueProducts,
  catalogueStarterGroups,
  catalogueWords,
} from '../catalogue/master-catalogue/master-catalogue.ts'
import { productMergeDeclines, productMerges } from '../catalogue/merges/product-merges.ts'
import { packLevelDeclines } from '../catalogue/pack-levels/pack-level-changes.ts'
import { priceReviews } from '../catalogue/prices/price-reviews.ts'
import { packLevelOffers, packLevelPrices } from '../catalogue/prices/prices.ts'
import { productGroupOrders, productGroups } from '../catalogue/product-groups.ts'
import {
  addedPackLevels,
  linkedBarcodes,
  productSettings,
  products,
  productWords,
  suggestedClasses,
} from '../catalogue/products.ts'
import { stockItemLevels, stockItemPharmacies, stockItemPricedLevels, stockItems } from '../catalogue/stock-items.ts'
import { tilePlacements } from '../catalogue/tile-placements.ts'
import { tileDays, tileSaleDays, tileVoids } from '../catalogue/tile-sales.ts'
import { coreMeta } from '../log/core-meta.ts'
import { entries, entriesWaiting } from '../log/entries.ts'
import { signedReports } from '../log/signed-reports.ts'
import { syncEvidence } from '../log/sync-evidence.ts'
import { dispensings, medicineLines, prescribers } from '../medicines/dispensing.ts'
import { dutyPeriods } from '../medicines/duty.ts'
import { medicineFlags, unsupervisedStretches } from '../medicines/medicine-flags.ts'
import { patientSettings, patients } from '../medicines/patients.ts'
import { pharmacistRegistrations } from '../medicines/registrations.ts'
import { activity } from '../oversight/activity.ts'
import { clockSetbacks, deviceClocks } from '../oversight/clock-skew.ts'
import { creditBlocks, creditLimits } from '../oversight/credit-rules.ts'
import { exceptions, exceptionWords } from '../oversight/exceptions.ts'
import { pcNames } from '../oversight/pc-names.ts'
import { staffActions } from '../oversight/removal-rules.ts'
import { retiredDevices, retirementChecks } from '../oversight/retirements.ts'
import { exceptionsSeen } from '../oversight/seen-marks.ts'
import { settingChanges, settingFrontier } from '../oversight/settings-rules.ts'
import { pharmacySettings } from '../people/pharmacy-settings.ts'
import { staffRemovals } from '../people/removals.ts'
import { roleHistory, roles } from '../people/roles.ts'
import { signInAttempts } from '../people/sign-in.ts'
import { staffHistory, staffMembers, staffRoles } from '../people/staff-members.ts'
import { pinHistory } from '../people/standing-pin.ts'
import { subjectChanges } from '../projections/standing-changes.ts'
import { creditAccountSettings, creditAccounts } from '../selling/credit/credit-accounts.ts'
import { creditBalances, creditMovements } from '../selling/credit/credit-movements.ts'
import { momoClosePayments } from '../selling/payments/momo-close-payments.ts'
import { momoReferenceAdditions, momoReferences } from '../selling/payments/momo-references.ts'
import { salePayments } from '../selling/payments/payments.ts'
import { receiptPoints } from '../selling/returns/receipt-matching.ts'
import { saleReturnLines, saleReturns } from '../selling/returns/returns.ts'
import { returnItems } from '../selling/returns/unseen-returns.ts'
import { sales, saleWords } from '../selling/sales/sales.ts'
import { saleVoids } from '../selling/sales/voids.ts'
import { returnTaxes, returnTaxLevies, saleTaxes, saleTaxLevies } from '../selling/tax/tax-records.ts'
import { taxRegistrations } from '../selling/tax/tax-registrations.ts'
import { cashPayouts } from '../selling/tills/cash-payouts.ts'
import { tillCloses, tillSessions } from '../selling/tills/tills.ts'
import { batchChanges, batchSettings } from '../stock/batches/batch-settings.ts'
import { batches, batchOrigins } from '../stock/batches/batches.ts'
import {
  approvalItems,
  countLineHistory,
  stockCountApprovals,
  stockCountCompared,
  stockCountLines,
  stockCounts,
} from '../stock/counts/count-records.ts'
import { countedStockItems } from '../stock/counts/counted-stock-items.ts'
import { openingCounts, openingImportRows } from '../stock/counts/opening-counts.ts'
import { expiryChecks } from '../stock/expiry/expiry-checks.ts'
import { purchaseOrders } from '../stock/orders/purchase-orders.ts'
import { reorderLevels } from '../stock/orders/reorder-levels.ts'
import { batchReallocations } from '../stock/recompute/reallocations.ts'
import { batchQuantities, stockItemQuantities, stockMovements } from '../stock/stock-movements.ts'
import { supplierBalances, supplierMovements } from '../stock/suppliers/supplier-balances.ts'
import { supplierSettings, suppliers } from '../stock/suppliers/suppliers.ts'
import type { SchemaOf, Table } from './table.ts'

/**
 * Every table, in the order in which they are made. Each is described in the file of its capability. Those files may import
 * only types from here, since this one imports them.
 */

/** The entry log. */
export const logTables = [entries, entriesWaiting, retirementChecks] as const

/** What came from other PCs and from the cloud besides entries, and what the core remembers about itself. */
export const keptTables = [coreMeta, signedReports, syncEvidence, catalogueParts, contributionPages] as const

/** The copy of the Master Catalogue, which a host may provide instead. */
export const catalogueRelations = [
  catalogueProducts,
  catalogueBarcodes,
  catalogueWords,
  catalogueStarterGroups,
] as const

/**
 * What is worked out from the log, and the word indexes for searching it. All of it is dropped and filled anew when a table
 * or a rule changes.
 */
export const projectionTables = [
  roles,
  staffMembers,
  staffRoles,
  staffRemovals,
  signInAttempts,
  products,
  productWords,
  productSettings,
  linkedBarcodes,
  addedPackLevels,
  suggestedClasses,
  stockItems,
  stockItemPharmacies,
  stockItemQuantities,
  batches,
  batchQuantities,
  sales,
  salePayments,
  momoReferences,
  momoReferenceAdditions,
  momoClosePayments,
  tillSessions,
  pharmacySettings,
  saleVoids,
  saleReturns,
  saleReturnLines,
  cashPayouts,
  creditAccounts,
  creditAccountSettings,
  creditMovements,
  creditBalances,
  suppliers,
  supplierSettings,
  supplierMovements,
  supplierBalances,
  purchaseOrders,
  exceptions,
  exceptionWords,
  exceptionsSeen,
  retiredDevices,
  pcNames,
  askedNotStocked,
  taxRegistrations,
  saleTaxes,
  saleTaxLevies,
  returnTaxes,
  returnTaxLevies,
  tillCloses,
  activity,
  saleWords,
  tileSaleDays,
  tileDays,
  tileVoids,
  tilePlacements,
  reorderLevels,
  productGroups,
  productGroupOrders,
  productGroupMembers,
  stockMovements,
  stockCounts,
  stockCountLines,
  stockCountCompared,
  stockCountApprovals,
  openingCounts,
  openingImportRows,
  countedStockItems,
  packLevelOffers,
  packLevelPrices,
  priceReviews,
  stockItemLevels,
  stockItemPricedLevels,
  packLevelDeclines,
  productMerges,
  productMergeDeclines,
  expiryChecks,
  batchSettings,
  batchChanges,
  pharmacistRegistrations,
  dutyPeriods,
  patients,
  patientSettings,
  dispensings,
  prescribers,
  medicineLines,
  medicineFlags,
  unsupervisedStretches,
  batchReallocations,
  batchOrigins,
  approvalItems,
  returnItems,
  deviceClocks,
  clockSetbacks,
  countLineHistory,
  creditBlocks,
  staffHistory,
  pinHistory,
  roleHistory,
  staffActions,
  receiptPoints,
  creditLimits,
  settingChanges,
  settingFrontier,
  subjectChanges,
  factSaleLines,
  factReturnLines,
  factStockMovements,
  factStockItemDays,
] as const

type Listed =
  | (typeof logTables)[number]
  | (typeof keptTables)[number]
  | (typeof catalogueRelations)[number]
  | (typeof projectionTables)[number]

export type Schema = SchemaOf<Extract<Listed, Table>>

export type Db = Kysely<Schema>
export type Transaction = KyselyTransaction<Schema>
