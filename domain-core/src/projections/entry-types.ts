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
import { cashPayoutEntries } from '../selling/cash-payouts.ts'
import { creditAccountEntries } from '../selling/credit-accounts.ts'
import { creditPaymentEntries } from '../selling/credit-payments.ts'
import { momoReferenceEntries } from '../selling/momo-references.ts'
import { paymentEntries } from '../selling/payments.ts'
import { protectedActionEntries } from '../selling/protected-actions.ts'
import { returnEntries } from '../selling/return-entries.ts'
import { saleEntries } from '../selling/sale-entries.ts'
import { taxRegistrationEntries } from '../selling/tax-registrations.ts'
import { tillSessionEntries } from '../selling/till-sessions.ts'
import { unseenReturnEntries } from '../selling/unseen-returns.ts'
import { voidEntries } from '../selling/voids.ts'
import { batchDetailEntries } from '../stock/batch-settings.ts'
import { countApprovalEntries } from '../stock/count-approvals.ts'
import { deliveryEntries } from '../stock/deliveries.ts'
import { expiryCheckEntries } from '../stock/expiry-checks.ts'
import { openingCountEntries } from '../stock/opening-counts.ts'
import { purchaseOrderEntries } from '../stock/purchase-orders.ts'
import { reorderLevelEntries } from '../stock/reorder-levels.ts'
import { stockAdjustmentEntries } from '../stock/stock-adjustments.ts'
import { stockCountEntries } from '../stock/stock-counts.ts'
import { supplierPaymentEntries } from '../stock/supplier-payments.ts'
import { supplierEntries } from '../stock/suppliers.ts'
import type { EntryType } from './entry-type.ts'

/**
 * Every entry type, merged from the files of the capabilities that write them. A type joins with its projection.
 * An entry of a type that is not here is held, flagged, and shown once the program knows it.
 */
export const entryTypes = {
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
