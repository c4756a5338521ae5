import { PATIENT_NAME_MAX, PATIENT_PHONE_MAX } from '@corvessa/domain-core/rules'
import { useId, useRef, useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { FormDrawer } from '../../../kit/inputs/dialogs.tsx'
import { Field } from '../../../kit/inputs/field.tsx'
import { refuseForm, useSending } from '../../../kit/inputs/sending.ts'
import { useRefusedScan } from '../../../kit/keys/use-refused-scan.ts'
import type { Patient } from './patient-words.ts'

const { execute, query } = writerClient

export interface PatientSaved {
  patientId: string
  /** As they stand now; null when that could not be read. */
  patient: Patient | null
  /** What was done. */
  text: string
}

const patientSaved = async (patientId: string, text: string): Promise<PatientSaved> => ({
  patientId,
  patient: await query({ type: 'patient', patientId }).catch(() => null),
  text,
})

interface PatientFormDialogProps {
  /** Null adds one. */
  patient: Patient | null
  onSaved: (saved: PatientSaved) => void
  onCancel: () => void
}

export const PatientFormDialog = ({ patient, onSaved, onCancel }: PatientFormDialogProps) => {
  const id = useId()
  const nameBox = useRef<HTMLInputElement>(null)
  const [form, setForm] = useState({ name: patient?.name ?? '', phone: patient?.phone ?? '' })
  const { busy, problem, wrongBox, formRef, say, send } = useSending({ otherProblem: 'error.other' })
  useRefusedScan(() => say(t('rx.scanned')))

  const save = async (): Promise<PatientSaved> => {
    const name = form.name.trim()
    const phone = form.phone.trim()
    if (name === '') return refuseForm(t('patients.nameNeeded'), 'name')
    if (!patient) {
      const { patientId } = await execute({ type: 'addPatient', name, ...(phone && { phone }) })
      return patientSaved(patientId, t('patients.added', { name }))
    }
    const { patientId } = patient
    // Only what was typed anew: the rest may have been changed on another PC since the list was read.
    await execute({
      type: 'changePatient',
      patientId,
      ...(name !== patient.name && { name }),
      ...(phone !== (patient.phone ?? '') && { phone: phone || null }),
    })
    return patientSaved(patientId, t('patients.changed', { name }))
  }

  const box = (name: keyof typeof form) => ({
    value: form[name],
    readOnly: busy,
    invalid: wrongBox === name,
    onChange: (text: string) => {
      setForm({ ...form, [name]: text })
      say(null)
    },
  })

  const saveLabel = t(patient ? 'patients.save' : 'patients.addConfirm')
  return (
    <FormDrawer
      id={id}
      title={patient ? t('patients.changeTitle', { name: patient.name }) : t('patients.addTitle')}
      intro={t('patients.formIntro')}
      error={problem}
      busy={busy}
      confirmLabel={busy ? t('patients.saving') : saveLabel}
      cancelLabel={t('patients.cancel')}
      initialFocus={nameBox}
      onConfirm={() => send(save, onSaved)}
      onCancel={onCancel}
    >
      <div className="dialog-fields" ref={formRef}>
        <Field ref={nameBox} label={t('patients.name')} maxLength={PATIENT_NAME_MAX} {...box('name')} />
        <Field
          type="tel"
          label={
            <>
              {t('patients.phone')} <span className="help">{t('rx.optional')}</span>
            </>
          }
          maxLength={PATIENT_PHONE_MAX}
          {...box('phone')}
        />
      </div>
    </FormDrawer>
  )
}
