/** For whom a prescription medicine is, as it is entered, and what each button and key does to it. */
import { useState } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { errorCodeOf, type RowOf, writerClient } from '../../../../kit/clients/writer-client.ts'
import { errorMessage } from '../../../../kit/formats/labels.ts'
import { PIN_MIN_DIGITS } from '../../../../kit/inputs/pin.ts'
import { useRead } from '../../../../kit/reads/use-read.ts'
import { approvalPinProblemText } from '../../../../words/approvals.ts'
import type { PaymentDraft } from '../payment/payment-draft.ts'
import type { Sale } from '../sale-state.ts'
import {
  type DraftPatient,
  finishRx,
  isPrescriber,
  type PrescriptionDraft,
  patientFromText,
  previousRxBox,
  RX_DRAFT_EMPTY,
  type RxProblem,
  withLatePhone,
} from './prescription-draft.ts'

const { query, execute } = writerClient

const PATIENTS_SHOWN = 5
const NO_PATIENTS = { rows: [] as readonly RowOf<'patients'>[], total: 0 }
const NO_NAMES: readonly string[] = []
const NOBODY: readonly Pharmacist[] = []

export type Pharmacist = RowOf<'pharmacists'>

export const pickedFields = ({ patientId, name, phone }: RowOf<'patients'>) => ({ patientId, name, phone })

const PROBLEMS = {
  patientNeeded: 'rx.problem.patient',
  prescriberNeeded: 'rx.problem.prescriber',
  pinNeeded: 'rx.problem.pin',
  noPrescriptionRefused: 'rx.problem.noPrescription',
  notAllowedToAdd: 'rx.problem.notAllowedToAdd',
  othersAdd: 'rx.problem.othersAdd',
} as const satisfies Record<RxProblem, string>

/** Whoever is on duty is most likely standing here. */
const defaultPharmacist = (pharmacists: readonly Pharmacist[]): Pharmacist | null => {
  const free = pharmacists.filter(({ lockedUntil }) => lockedUntil === null)
  return free.find(({ onDuty }) => onDuty) ?? free[0] ?? null
}

export const usePrescription = (sale: Sale) => {
  const { session, needs, changePaying } = sale
  const rx = sale.rx ?? RX_DRAFT_EMPTY
  const { box, patient, patientText, prescriberText, highlight } = rx
  const [checking, setChecking] = useState(false)
  const busy = checking || sale.recording
  const mayAdd = session.permissions.includes('sellOnCredit')

  /** What those are told who add no patients: with a pharmacist's PIN there is no sale without a prescription. */
  const withoutAdding = needs.pharmacist
    ? ({ hint: 'rx.patientHintOthersAdd', problem: 'othersAdd' } as const)
    : ({ hint: 'rx.patientHintNoAdd', problem: 'notAllowedToAdd' } as const)

  const text = patientText.trim()
  const searching = box === 'patient' && !patient && text !== ''
  const patients = useRead(
    async () => (searching ? query({ type: 'patients', text, limit: PATIENTS_SHOWN }) : NO_PATIENTS),
    searching ? text : '',
  )
  const found = (searching && patients.latest) || NO_PATIENTS

  const prescribing = box === 'prescriber'
  const wanted = prescribing ? prescriberText.trim() : ''
  const prescribers = useRead(
    async () => (prescribing ? query({ type: 'prescribers', text: wanted }) : NO_NAMES),
    [prescribing, wanted].join(),
  )
  const known = (prescribing && prescribers.latest) || NO_NAMES
  const names = known.filter(name => name.toLowerCase() !== wanted.toLowerCase())

  const authorising = box === 'pin'
  const registered = useRead(async () => (authorising ? query({ type: 'pharmacists' }) : NOBODY), String(authorising))
  const pharmacists = (registered.value ?? NOBODY).filter(
    ({ registration, mustChangePin }) => registration.state !== 'expired' && !mustChangePin,
  )
  const pharmacist =
    pharmacists.find(({ staffMemberId }) => staffMemberId === rx.pharmacistId) ?? defaultPharmacist(pharmacists)

  /** Whom the text itself names, where such a one can be added. */
  const typed = searching && patients.state !== 'failed' ? patientFromText(text) : null
  const toAdd = mayAdd ? typed : null

  const edit = (changes: Partial<PrescriptionDraft>) => {
    // A pharmacist's PIN is for this patient, and for what this prescriber wrote.
    const forOther = 'patient' in changes || 'prescriberText' in changes
    sale.change(now => ({
      rx: { ...(now.rx ?? RX_DRAFT_EMPTY), ...(forOther && { authorisation: null }), ...changes },
    }))
    changePaying(() => ({ error: null }))
  }
  const refuse = (problem: RxProblem, changes: Partial<PrescriptionDraft> = {}) => {
    edit(changes)
    changePaying(() => ({ error: t(PROBLEMS[problem]) }))
  }

  const pickPatient = (picked: DraftPatient) =>
    edit({ patient: picked, patientText: '', highlight: 0, box: 'prescriber' })

  const pickPrescriber = (name: string) => edit({ prescriberText: name, highlight: 0, box: 'reference' })

  const finish = (as: 'prescription' | 'noPrescription', changes: Partial<PrescriptionDraft> = {}) => {
    const finished = finishRx({ ...rx, ...changes }, needs, as)
    if (typeof finished === 'string') return refuse(finished, changes)
    edit(finished)
    changePaying(() => ({ phase: 'pay' }))
  }

  const nextOfPatient = () => {
    // Whoever can't be found now may be there all the same.
    if (searching && patients.state === 'failed') return void patients.refresh()
    if (patient) return edit({ box: 'prescriber', highlight: 0 })
    const picked = found.rows[highlight]
    if (picked) return pickPatient({ kind: 'existing', ...pickedFields(picked) })
    if (!typed) return refuse('patientNeeded')
    if (toAdd) pickPatient({ kind: 'new', ...toAdd })
    else refuse(withoutAdding.problem)
  }

  const nextOfPrescriber = () => {
    const picked = names[highlight - 1]
    const latePhone = withLatePhone(rx)
    if (picked !== undefined) pickPrescriber(picked)
    else if (latePhone) edit(latePhone)
    else if (!isPrescriber(wanted)) refuse('prescriberNeeded')
    else edit({ box: 'reference' })
  }

  /** What the current box offers has been read for the text in it. */
  const landed =
    box === 'patient' ? !searching || patients.state !== 'reading' : !prescribing || prescribers.state !== 'reading'

  const next = () => {
    if (busy || !landed) return
    if (box === 'patient') nextOfPatient()
    else if (box === 'prescriber') nextOfPrescriber()
    else if (!patient) refuse('patientNeeded', { box: 'patient', highlight: 0 })
    else if (!isPrescriber(prescriberText)) refuse('prescriberNeeded', { box: 'prescriber', highlight: 0 })
    else if (needs.pharmacist && !rx.authorisation) edit({ box: 'pin', pin: '' })
    else finish('prescription')
  }

  const check = async ({ staffMemberId: pharmacistId, name }: Pharmacist): Promise<() => void> => {
    const failed = (problem: string) => () => {
      edit({ pin: '' })
      changePaying(() => ({ error: problem }))
    }
    try {
      const answer = await execute({ type: 'authoriseDispensing', pharmacistId, pin: rx.pin })
      if (answer.outcome !== 'authorised') return failed(approvalPinProblemText(answer, name))
      const authorisation = { authorisationId: answer.authorisationId, pharmacistId }
      // A PIN that was typed a box too soon is no prescription's number: the register shows that for good.
      const referenceText = rx.referenceText.trim() === rx.pin ? '' : rx.referenceText
      return () => {
        finish('prescription', { pin: '', authorisation, referenceText })
        // What came into the basket while it was checked, no pharmacist has seen.
        sale.change(now => (now.rx && now.basket !== sale.basket ? { rx: { ...now.rx, authorisation: null } } : {}))
      }
    } catch (error) {
      return failed(errorMessage(errorCodeOf(error)))
    }
  }

  /** A pharmacist says with their PIN that this may be handed over. */
  const authorise = () => {
    if (registered.state === 'failed') void registered.refresh()
    if (busy || !pharmacist || rx.pin.length < PIN_MIN_DIGITS) return
    setChecking(true)
    void sale.keysWait(async () => {
      const shown = await check(pharmacist)
      return () => {
        setChecking(false)
        shown()
      }
    })
  }

  const back = () => {
    if (busy) return
    const before = previousRxBox(box)
    if (before) edit({ box: before, highlight: 0, pin: '' })
    else sale.backToSelling()
  }

  return {
    rx,
    busy,
    checking,
    patientHint: t(mayAdd ? 'rx.patientHint' : withoutAdding.hint),
    patients: { rows: found.rows, more: found.total - found.rows.length, toAdd, read: patients },
    names,
    landed,
    pharmacists,
    registered,
    pharmacist,
    /** How many places the highlight has; before the earlier prescribers there is one more, for what was typed. */
    places: box === 'patient' ? found.rows.length + (toAdd ? 1 : 0) : names.length && names.length + 1,
    edit,
    pickPatient,
    pickPrescriber,
    next,
    payBy: (way: Partial<PaymentDraft>) => changePaying(({ draft }) => ({ draft: { ...draft, ...way } })),
    authorise,
    back,
    withoutPrescription: () => {
      if (!busy) finish('noPrescription')
    },
  }
}

export type Prescription = ReturnType<typeof usePrescription>
