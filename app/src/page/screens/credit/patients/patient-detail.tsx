import { t } from '../../../../shared/texts/index.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { PatientDispensingRecords } from './patient-dispensing-records.tsx'
import { type Patient, phoneText } from './patient-words.ts'

interface PatientDetailProps {
  patient: Patient
  readsDispensing: boolean
  /** Null for people who may not change patients. */
  onChange: (() => void) | null
}

export const PatientDetail = ({ patient, readsDispensing, onChange }: PatientDetailProps) => {
  const { name, dispensings } = patient
  return (
    <>
      <header className="side-head patient-head">
        <h1 className="whole-line">{name}</h1>
        <p className="help">
          {phoneText(patient)}
          {dispensings !== null && (
            <>
              {t('list.separator')}
              <span className="dispensings">{t('patients.dispensings', { count: formatCount(dispensings) })}</span>
            </>
          )}
        </p>
        {onChange && (
          <button type="button" className="button" onClick={onChange}>
            {t('patients.change')}
          </button>
        )}
      </header>
      {readsDispensing && <PatientDispensingRecords patientId={patient.patientId} />}
    </>
  )
}
