/**
 * The business and the pharmacy whose records these are: people and roles belong to the business, most else to one pharmacy.
 */
export interface Scope {
  businessId: string
  pharmacyId: string
}
