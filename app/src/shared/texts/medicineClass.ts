import type { Family } from './family.ts'

export const medicineClass = {
  'medicineClass.A': 'Class A (prescription-only)',
  'medicineClass.B': 'Class B (pharmacy-only)',
  'medicineClass.C': 'Class C (over the counter)',
} as const satisfies Family<'medicineClass'>
