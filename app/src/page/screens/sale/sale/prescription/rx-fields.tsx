import { type ReactNode, useId } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { TIME_ZONE } from '../../../../kit/formats/country.ts'
import { formatCount, formatDayAt } from '../../../../kit/formats/days.ts'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { intoSight } from '../../../../kit/inputs/into-sight.ts'
import { ReadFailed } from '../../../../kit/reads/read-place.tsx'
import type { StepProps } from '../step-props.ts'
import type { PrescriptionDraft } from './prescription-draft.ts'
import { type Prescription, pickedFields } from './use-prescription.ts'

interface RxFieldProps {
  prescription: Prescription
  box: StepProps['box']
}

export const RxFields = (props: RxFieldProps) => {
  const { rx, patientHint } = props.prescription
  return (
    <>
      {rx.patient ? <PickedPatient {...props} patient={rx.patient} /> : <PatientBox {...props} />}
      {!rx.patient && <p className="help rx-hint">{patientHint}</p>}
      <PrescriberBox {...props} />
      <RxBox
        {...props}
        name="reference"
        text="referenceText"
        label={t('rx.reference')}
        optional
        placeholder={t('rx.referencePlaceholder')}
      />
    </>
  )
}

interface RxBoxProps extends RxFieldProps {
  name: Exclude<PrescriptionDraft['box'], 'pin'>
  text: 'patientText' | 'prescriberText' | 'referenceText'
  label: string
  optional?: boolean
  placeholder: string
  /** What can be picked for it, over what stands below: nothing moves when it comes. */
  children?: ReactNode
}

const RxBox = ({ prescription, box, name, text, label, optional, placeholder, children }: RxBoxProps) => {
  const id = useId()
  const { rx, busy, edit } = prescription
  const current = rx.box === name
  return (
    <div className="labelled rx-box">
      <label htmlFor={id}>
        {label} {optional && <span className="help">{t('rx.optional')}</span>}
      </label>
      <input
        ref={current ? box : undefined}
        id={id}
        className="field"
        autoComplete="off"
        spellCheck={false}
        placeholder={placeholder}
        value={rx[text]}
        readOnly={busy}
        onFocus={() => {
          if (!current) edit({ box: name, highlight: 0 })
        }}
        onChange={event => edit({ [text]: event.target.value, highlight: 0 })}
      />
      {current && children}
    </div>
  )
}

const PatientBox = (props: RxFieldProps) => {
  const { rx, patients, pickPatient } = props.prescription
  const { rows, more, toAdd, read } = patients
  return (
    <RxBox
      {...props}
      name="patient"
      text="patientText"
      label={t('rx.patient')}
      placeholder={t('rx.patientPlaceholder')}
    >
      {read.state === 'failed' && (
        <div className="list rx-offers">
          <div className="list-foot">
            <ReadFailed read={read} />
          </div>
        </div>
      )}
      {(rows.length > 0 || toAdd) && (
        <div className="list rx-offers">
          {rows.map((patient, place) => (
            <button
              key={patient.patientId}
              ref={place === rx.highlight ? intoSight : undefined}
              type="button"
              className="row row-tall"
              aria-pressed={place === rx.highlight}
              onClick={() => pickPatient({ kind: 'existing', ...pickedFields(patient) })}
            >
              <b>{patient.name}</b>
              <span className="help">{patientFacts(patient)}</span>
            </button>
          ))}
          {toAdd && (
            <button
              ref={rx.highlight === rows.length ? intoSight : undefined}
              type="button"
              className="row row-tall"
              aria-pressed={rx.highlight === rows.length}
              onClick={() => pickPatient({ kind: 'new', ...toAdd })}
            >
              <span className="rx-add">
                <Icon name="userPlus" />
                {t('rx.addPatient', { name: toAdd.name })}
              </span>
              <span className="help">{toAdd.phone}</span>
            </button>
          )}
          {more > 0 && <p className="list-foot">{t('rx.morePatients', { count: formatCount(more) })}</p>}
        </div>
      )}
    </RxBox>
  )
}

type FoundPatient = Prescription['patients']['rows'][number]

const patientFacts = ({ phone, lastDispensedAt }: FoundPatient): string =>
  [phone, lastDispensedAt !== null && t('rx.lastDispensed', { date: formatDayAt(lastDispensedAt, TIME_ZONE) })]
    .filter(Boolean)
    .join(t('list.separator'))

interface PickedPatientProps extends RxFieldProps {
  patient: NonNullable<PrescriptionDraft['patient']>
}

const PickedPatient = ({ prescription, patient: { kind, name, phone } }: PickedPatientProps) => {
  const { busy, edit } = prescription
  const facts = [phone || t('rx.noPhone'), ...(kind === 'new' ? [t('rx.newPatientTag')] : [])]
  return (
    <div className="labelled">
      <b>{t('rx.patient')}</b>
      <div className="rx-patient">
        <p className="two-lines">
          <b>{name}</b>
          <span className="help">{facts.join(t('list.separator'))}</span>
        </p>
        <button
          type="button"
          className="button"
          disabled={busy}
          onClick={() => edit({ patient: null, patientText: '', box: 'patient', highlight: 0 })}
        >
          {t('rx.change')}
        </button>
      </div>
    </div>
  )
}

const PrescriberBox = (props: RxFieldProps) => {
  const { rx, names, pickPrescriber } = props.prescription
  return (
    <RxBox
      {...props}
      name="prescriber"
      text="prescriberText"
      label={t('rx.prescriber')}
      placeholder={t('rx.prescriberPlaceholder')}
    >
      {names.length > 0 && (
        <div className="list rx-offers">
          {names.map((name, place) => (
            <button
              key={name}
              ref={place + 1 === rx.highlight ? intoSight : undefined}
              type="button"
              className="row"
              aria-pressed={place + 1 === rx.highlight}
              onClick={() => pickPrescriber(name)}
            >
              {name}
            </button>
          ))}
        </div>
      )}
    </RxBox>
  )
}
