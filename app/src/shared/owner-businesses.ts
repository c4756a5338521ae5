import type { OwnerBusiness, OwnerPharmacy } from './device-setup.ts'

/** The businesses of an owner's pharmacies, in the order in which they come up. */
export const businessesOf = (pharmacies: readonly OwnerPharmacy[]): OwnerBusiness[] => {
  const businesses = new Map<string, OwnerBusiness>()
  for (const { businessId, businessName, name } of pharmacies) {
    if (!businesses.has(businessId)) businesses.set(businessId, { businessId, name: businessName, pharmacyName: name })
  }
  return [...businesses.values()]
}
