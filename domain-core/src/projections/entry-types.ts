import { askedNotStockedEntries } from '../catalogue/asked-not-stocked.ts'
import { contributionEntries } from '../catalogue/contributions.ts'
import { groupMemberEntries } from '../catalogue/group-members.ts'
import { catalogueCopyEntries } from '../catalogue/master-catalogue/catalogue-copies.ts'
import { productMergeEntries } from '../catalogue/merges/product-merges.ts'
import { packLevelChangeEntries } from '../catalogue/pack-levels/pack-level-changes.ts'
import { priceReviewEntries } from '../catalogue/prices/price-reviews.ts'
import { priceEntries } from '../catalogue/prices/prices.ts'
import { productGroupEntries } from '../catalogue/product-groups.ts'
import { stockItemEntries } from '../catalogue/stock-items.ts'
import { tilePlacementEntries } from '../catalogue/tile-placements.ts'
import { authorisationEntries } from '../medicines/authorisations.ts'
import { dispensingEntries } from '../medicines/dispensing.ts'
import { dutyEntries } from '../medicines/duty.ts'
import { medicineFlagEntries } from '../medicines/medicine-flags.ts'
import { patientEntries } from '../medicines/patients.ts'
import { registrationEntries } from '../medicines/registrations.ts'
import { chainSplitEntries } from '../oversight/chain-splits.ts'
import { clockChangeEntries } from '../oversight/clock-changes.ts'
import { pcNameEntries } from '../oversight/pc-names.ts'
import { recoveryEntries } from '../oversight/recoveries.ts'
import { retirementEntries } from '../oversight/retirements.ts'
import { seenMarkEntries } from '../oversight/seen-marks.ts'
import { unsentEntries } from '../oversight/unsent.ts'
import { pharmacySettingsEntries } from '../people/pharmacy-settings.ts'
import { roleEntries } from '../people/roles.ts'
import { signInEntries } from '../people/sign-in.ts'
import { staffMemberEntries } from '../people/staff-members.ts'
import { standingPinEntries } from '../people/standing-pin.ts'
import { protectedActionEntries } from '../selling/approvals/protected-actions.ts'
import { creditAccountEntries } from '../selling/credit/credit-accounts.ts'
import { creditPaymentEntries } from '../selling/credit/credit-payments.ts'
import { momoCloseEntries } from '../selling/payments/momo-close-payments.ts'
import { momoReferenceEntries } from '../selling/payments/momo-references.ts'
import { paymentEntries } from '../selling/payments/payments.ts'
import { returnEntries } from '../selling/returns/return-entries.ts'
import { unseenReturnEntries } from '../selling/returns/unseen-returns.ts'
import { saleEntries } from '../selling/sales/sale-entries.ts'
import { voidEntries } from '../selling/sales/voids.ts'
import { taxRegistrationEntries } from '../selling/tax/tax-registrations.ts'
import { cashPayoutEntries } from '../selling/tills/cash-payouts.ts'
import { tillSessionEntries } from '../selling/tills/till-sessions.ts'
import { batchDetailEntries } from '../stock/batches/batch-settings.ts'
import { countApprovalEntries } from '../stock/counts/count-approval-entries.ts'
import { openingCountEntries } from '../stock/counts/opening-counts.ts'
import { stockCountEntries } from '../stock/counts/stock-counts.ts'
import { deliveryEntries } from '../stock/deliveries.ts'
import { expiryCheckEntries } from '../stock/expiry/expiry-checks.ts'
import { purchaseOrderEntries } from '../stock/orders/purchase-orders.ts'
import { reorderLevelEntries } from '../stock/orders/reorder-levels.ts'
import { stockAdjustmentEntries } from '../stock/stock-adjustments.ts'
import { supplierPaymentEntries } from '../stock/suppliers/supplier-payments.ts'
import { supplierEntries } from '../stock/suppliers/suppliers.ts'
import type { EntryType } from './entry-type.ts'

/**
 * Every entry type, from the files of the capabilities. An entry of a type that isn't here is kept and flagged, until a
 * newer version of the program knows it.
 */
const entryTypes = {
  ...roleEntries,
  ...staffMemberEntries,
  ...standingPinEntries,
  ...signInEntries,
  ...pharmacySettingsEntries,
  ...registrationEntries,
  ...patientEntries,
  ...dutyEntries,
  ...authorisationEntries,
  ...dispensingEntries,
  ...medicineFlagEntries,
  ...contributionEntries,
  ...catalogueCopyEntries,
  ...stockItemEntries,
  ...priceEntries,
  ...priceReviewEntries,
  ...packLevelChangeEntries,
  ...productMergeEntries,
  ...deliveryEntries,
  ...batchDetailEntries,
  ...stockCountEntries,
  ...countApprovalEntries,
  ...openingCountEntries,
  ...stockAdjustmentEntries,
  ...expiryCheckEntries,
  ...reorderLevelEntries,
  ...tillSessionEntries,
  ...saleEntries,
  ...paymentEntries,
  ...returnEntries,
  ...unseenReturnEntries,
  ...askedNotStockedEntries,
  ...tilePlacementEntries,
  ...productGroupEntries,
  ...groupMemberEntries,
  ...supplierEntries,
  ...supplierPaymentEntries,
  ...protectedActionEntries,
  ...momoReferenceEntries,
  ...momoCloseEntries,
  ...purchaseOrderEntries,
  ...taxRegistrationEntries,
  ...cashPayoutEntries,
  ...voidEntries,
  ...creditAccountEntries,
  ...creditPaymentEntries,
  ...seenMarkEntries,
  ...clockChangeEntries,
  ...unsentEntries,
  ...retirementEntries,
  ...recoveryEntries,
  ...chainSplitEntries,
  ...pcNameEntries,
}

export type EntryTypes = typeof entryTypes
export type EntryTypeName = keyof EntryTypes
export type PayloadOf<T extends EntryTypeName> = EntryTypes[T] extends EntryType<infer P> ? P : never

export const entryTypesByName: ReadonlyMap<string, EntryType<never>> = new Map(Object.entries(entryTypes))
