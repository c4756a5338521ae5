import { PATIENT_NAME_MAX, PATIENT_PHONE_MAX } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { Field } from '../../../kit/inputs/field.tsx'
import { FormDrawer } from '../../../kit/inputs/form-drawer.tsx'
import { refuseForm } from '../../../kit/inputs/sending.ts'
import { useForm } from '../../../kit/inputs/use-form.ts'
import type { Patient } from './patient-words.ts'

const { execute, query } = writerClient

export interface PatientSaved {
  patientId: string
  /** The patient after saving; null when that couldn't be read. */
  patient: Patient | null
  /** The notice of what was done. */
  text: string
}

const patientSaved = async (patientId: string, text: string): Promise<PatientSaved> => ({
  patientId,
  patient: await query({ type: 'patient', patientId }).catch(() => null),
  text,
})

interface PatientFormDialogProps {
  /** The patient to change; null adds a new one. */
  patient: Patient | null
  onSaved: (saved: PatientSaved) => void
  onCancel: () => void
}

export const PatientFormDialog = ({ patient, onSaved, onCancel }: PatientFormDialogProps) => {
  const [newId] = useState(() => crypto.randomUUID())
  const form = useForm({ name: patient?.name ?? '', phone: patient?.phone ?? '' }, { otherProblem: 'error.other' })

  const save = async (): Promise<PatientSaved> => {
    const name = form.typed.name.trim()
    if (name === '') return refuseForm(t('patients.nameNeeded'), 'name')
    if (!patient) {
      const { patientId } = await execute({ type: 'addPatient', patientId: newId, ...form.changed, name })
      return patientSaved(patientId, t('patients.added', { name }))
    }
    const { patientId } = patient
    await execute({ type: 'changePatient', patientId, ...form.changed })
    return patientSaved(patientId, t('patients.changed', { name }))
  }

  return (
    <FormDrawer
      form={form}
      title={patient ? t('patients.changeTitle', { name: patient.name }) : t('patients.addTitle')}
      intro={t('patients.formIntro')}
      confirmLabel={t(patient ? 'patients.save' : 'patients.addConfirm')}
      busyLabel={t('patients.saving')}
      cancelLabel={t('patients.cancel')}
      onConfirm={() => form.send(save, onSaved)}
      onCancel={onCancel}
    >
      <Field label={t('patients.name')} maxLength={PATIENT_NAME_MAX} {...form.box('name')} />
      <Field
        type="tel"
        label={t('patients.phone')}
        note={t('rx.optional')}
        maxLength={PATIENT_PHONE_MAX}
        {...form.box('phone')}
      />
    </FormDrawer>
  )
}
