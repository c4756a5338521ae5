/** For whom a prescription medicine is, as far as it is entered, and whether the sale may go on to its payment. */
import {
  dispensingNeeds,
  PATIENT_NAME_MAX,
  PATIENT_PHONE_MAX,
  PRESCRIBER_MAX,
  PRESCRIPTION_REFERENCE_MAX,
  type RecordSale,
} from '@corvessa/domain-core/rules'
import { MEDICINE_RULES } from '../../../../kit/formats/country.ts'
import type { Basket } from '../basket/basket.ts'

type DispensingRequest = NonNullable<RecordSale['dispensing']>

export type DraftPatient =
  | { kind: 'existing'; patientId: string; name: string; phone: string | null }
  | { kind: 'new'; name: string; phone: string | null }

export interface PrescriptionDraft {
  /** The box that takes typing. */
  box: 'patient' | 'prescriber' | 'reference' | 'pin'
  patientText: string
  patient: DraftPatient | null
  prescriberText: string
  referenceText: string
  /** The marked one among what is offered under the box. */
  highlight: number
  pharmacistId: string | null
  pin: string
  authorisation: { authorisationId: string; pharmacistId: string } | null
  /** How the step was finished. */
  done: 'prescription' | 'noPrescription' | null
}

export const RX_DRAFT_EMPTY: PrescriptionDraft = {
  box: 'patient',
  patientText: '',
  patient: null,
  prescriberText: '',
  referenceText: '',
  highlight: 0,
  pharmacistId: null,
  pin: '',
  authorisation: null,
  done: null,
}

export type DispensingNeeds = ReturnType<typeof dispensingNeeds>

export const basketDispensingNeeds = (basket: Basket, requirePharmacistForClassA: boolean): DispensingNeeds =>
  dispensingNeeds(
    basket.map(({ medicine }) => medicine),
    MEDICINE_RULES,
    requirePharmacistForClassA,
  )

export const rxReady = (draft: PrescriptionDraft | null, needs: DispensingNeeds): boolean => {
  if (!needs.dispensing) return true
  if (!needs.pharmacist) return draft !== null && draft.done !== null
  return draft?.done === 'prescription' && draft.authorisation !== null
}

const BOXES = ['patient', 'prescriber', 'reference', 'pin'] as const

/** Null before the first one. */
export const previousRxBox = (box: PrescriptionDraft['box']): PrescriptionDraft['box'] | null =>
  BOXES[BOXES.indexOf(box) - 1] ?? null

export type RxProblem =
  'patientNeeded' | 'prescriberNeeded' | 'pinNeeded' | 'noPrescriptionRefused' | 'notAllowedToAdd' | 'othersAdd'

/** Whether somebody can have written a prescription under this name: a number alone is the patient's phone. */
export const isPrescriber = (text: string): boolean => !/^[\d +]*$/.test(text)

/** The draft with how it was finished, or what is still missing. */
export const finishRx = (
  draft: PrescriptionDraft,
  needs: DispensingNeeds,
  done: 'prescription' | 'noPrescription',
): PrescriptionDraft | RxProblem => {
  if (done === 'noPrescription') return needs.pharmacist ? 'noPrescriptionRefused' : { ...draft, done }
  if (!draft.patient) return 'patientNeeded'
  if (!isPrescriber(draft.prescriberText)) return 'prescriberNeeded'
  return needs.pharmacist && !draft.authorisation ? 'pinNeeded' : { ...draft, done }
}

const PHONE_AFTER_NAME = /[\s,]+(\+?\d[\d ]{5,}\d)$/

/** A new patient as people type one: the name, then the phone if they have one. Null for what is no name. */
export const patientFromText = (text: string): { name: string; phone: string | null } | null => {
  const typed = text.trim().replace(/\s+/g, ' ')
  const phone = PHONE_AFTER_NAME.exec(typed)
  const name = (phone ? typed.slice(0, phone.index) : typed).trim()
  if (/^[\d +]*$/.test(name)) return null
  return { name: name.slice(0, PATIENT_NAME_MAX), phone: phone?.[1]?.slice(0, PATIENT_PHONE_MAX) ?? null }
}

/** A new patient's phone, typed a box too late: after their name and Enter. Null for anything else. */
export const withLatePhone = ({ patient, prescriberText }: PrescriptionDraft): Partial<PrescriptionDraft> | null => {
  const phone = prescriberText.trim().slice(0, PATIENT_PHONE_MAX)
  if (patient?.kind !== 'new' || patient.phone || !/^\+?\d[\d ]{5,}\d$/.test(phone)) return null
  return { patient: { ...patient, phone }, prescriberText: '' }
}

/** What the sale's record says of it. */
export const buildDispensing = (draft: PrescriptionDraft): DispensingRequest => {
  const { patient, authorisation, done, prescriberText, referenceText } = draft
  const reference = referenceText.trim().slice(0, PRESCRIPTION_REFERENCE_MAX)
  const named = patient ? undefined : patientFromText(draft.patientText)?.name
  return {
    ...(patient?.kind === 'existing' && { patientId: patient.patientId }),
    ...(patient?.kind === 'new' && {
      newPatient: { name: patient.name, ...(patient.phone && { phone: patient.phone }) },
    }),
    ...(authorisation && { authorisationId: authorisation.authorisationId }),
    ...(done === 'noPrescription' && { noPrescription: true, ...(named && { patientName: named }) }),
    ...(done === 'prescription' && {
      prescriber: prescriberText.trim().slice(0, PRESCRIBER_MAX),
      ...(reference && { prescriptionReference: reference }),
    }),
  }
}
