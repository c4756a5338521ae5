import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import {
  type DispensingRecord,
  dispensingWhenText,
  medicinesText,
  pharmacistText,
  prescriberText,
} from '../../../words/dispensing.ts'

const PATIENT_RECORDS_PAGE = 10

/** What was dispensed to a patient, the latest first. */
export const PatientDispensingRecords = ({ patientId }: { patientId: string }) => {
  const list = useGrowingList(
    { patientId },
    question => writerClient.query({ type: 'dispensingRecords', ...question }),
    record => record.dispensingId,
    PATIENT_RECORDS_PAGE,
  )
  return (
    <section className="side-body patient-records">
      <h2>{t('patients.records')}</h2>
      <List
        label={t('patients.records')}
        className="records-of-patient"
        list={list}
        empty={{ icon: 'prescription', text: t('dispensing.noneForPatient') }}
      >
        {record => (
          <>
            <b>{medicinesText(record)}</b>
            {record.controlled && <span className="tag tag-warn">{t('tag.controlled')}</span>}
            <span className="help">{recordFacts(record)}</span>
          </>
        )}
      </List>
    </section>
  )
}

const recordFacts = (record: DispensingRecord): string =>
  [record.receiptNumber, dispensingWhenText(record.at), prescriberText(record), pharmacistText(record)]
    .filter(Boolean)
    .join(t('list.separator'))
