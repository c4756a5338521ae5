/** Messages that only other programs exchange with the cloud. This program neither sends nor reads them. */
import { PROTECTED_ACTIONS } from '@corvessa/domain-core/rules'
import type { FormProblems } from './signup-form.ts'

export interface PharmacyName {
  pharmacyId: string
  name: string
  town: string
}

export interface PharmacyPlace {
  pharmacyId: string
  region: string
  area: string | null
  /** The day from which the region counts in figures across pharmacies; null when it didn't change. */
  regionFrom: string | null
}

export interface ChangePharmacyPlace {
  region: string
  area: string | null
}

export type PharmacyPlaceProblems = Pick<FormProblems, 'region' | 'area'>

export type PharmacyPath = Pick<PharmacyName, 'pharmacyId'>

export interface BusinessPath {
  businessId: string
}

/** The reasons for all protected actions, each once. */
export const PROTECTED_ACTION_REASONS: readonly string[] = [
  ...new Set(Object.values(PROTECTED_ACTIONS).flatMap(({ reasons }) => reasons)),
]
