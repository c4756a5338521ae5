import type { Family } from './family.ts'

export const productKind = {
  'productKind.medicine': 'Medicine',
  'productKind.herbalMedicine': 'Herbal medicine',
  'productKind.foodSupplement': 'Food supplement',
  'productKind.medicalDevice': 'Medical device',
  'productKind.cosmetic': 'Cosmetic',
  'productKind.householdChemical': 'Household chemical',
  'productKind.other': 'Other',
} as const satisfies Family<'productKind'>
