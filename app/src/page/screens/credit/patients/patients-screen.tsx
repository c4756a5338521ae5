import { PATIENT_FILTERS, PATIENT_SORTS } from '@corvessa/domain-core/rules'
import { useRef, useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { focusSearch } from '../../../kit/inputs/focus.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { DoneNotice } from '../../../kit/inputs/notice.tsx'
import { ChipGroup, SortChip } from '../../../kit/lists/chips.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { useNotice } from '../../../kit/reads/notices.ts'
import type { ScreenProps } from '../../screen-props.ts'
import { PatientDetail } from './patient-detail.tsx'
import { PatientFormDialog, type PatientSaved } from './patient-form-dialog.tsx'
import { type Patient, patientFacts } from './patient-words.ts'
import './patients.css'

/** What was dispensed orders and narrows the list only for those who may read it. */
const CHOICES = { filter: PATIENT_FILTERS, sort: PATIENT_SORTS }
const PATIENT_LIST_SORTS = PATIENT_SORTS.filter(sort => sort !== 'recent')
const CHOICES_WITHOUT_RECORDS = { filter: ['all'], sort: PATIENT_LIST_SORTS } as const

/** The people whom the pharmacy dispenses to. */
export const PatientsScreen = ({ session: { permissions, readsDispensing } }: ScreenProps) => {
  const place = useRef<HTMLDivElement>(null)
  const choices = readsDispensing ? CHOICES : CHOICES_WITHOUT_RECORDS
  const filter = useListFilter('patients.list', choices)
  const list = useGrowingList(
    filter.asked,
    question => writerClient.query({ type: 'patients', ...question }),
    patient => patient.patientId,
  )
  const [pickedId, pick] = useState<string | null>(null)
  /** Who was saved is shown also when the list does not reach them, until it is narrowed or ordered otherwise. */
  const [saved, keep] = useState<{ patient: Patient | null; among: string } | null>(null)
  const among = JSON.stringify(filter.asked)
  const savedNow = saved?.among === among && saved.patient?.patientId === pickedId ? saved.patient : null
  const picked = list.rows.find(patient => patient.patientId === pickedId) ?? savedNow ?? list.rows[0]
  const { notice, say } = useNotice<string>(list.settled)
  /** Whose details are being typed. */
  const [typing, type] = useState<Patient | 'new' | null>(null)
  const maySave = permissions.includes('sellOnCredit')

  const open = (whose: Patient | 'new') => {
    say(null)
    type(whose)
  }

  const finish = ({ patientId, patient, text }: PatientSaved) => {
    type(null)
    pick(patientId)
    keep({ patient, among })
    say(text, { afterRead: true })
    list.refresh()
    // Once the dialog has closed: another Enter must not open it again.
    queueMicrotask(() => place.current && focusSearch(place.current))
  }

  return (
    <div className="sides" ref={place}>
      <section className="side-ground">
        <header className="place-head">
          <div>
            <h1>{t('patients.title')}</h1>
            <p className="intro">{t('patients.intro')}</p>
          </div>
          {maySave && (
            <button type="button" className="button" onClick={() => open('new')}>
              <Icon name="userPlus" />
              {t('patients.add')}
            </button>
          )}
        </header>
        <ListToolbar
          label={t('patients.title')}
          filter={filter}
          searchLabel={t('patients.search')}
          searchPlaceholder={t('patients.searchPlaceholder')}
          autoFocus
        >
          {readsDispensing && (
            <ChipGroup
              label={t('patients.filter')}
              values={PATIENT_FILTERS}
              value={filter.values.filter}
              labelOf={value => t(`patients.filter.${value}`)}
              onChange={value => filter.choose({ filter: value })}
            />
          )}
          <SortChip
            values={choices.sort}
            value={filter.values.sort}
            labelOf={value => t(`patients.sort.${value}`)}
            onChange={sort => filter.choose({ sort })}
          />
        </ListToolbar>
        <List
          label={t('patients.title')}
          className="patients-list"
          list={list}
          filter={filter}
          empty={{ icon: 'user', text: t('patients.none') }}
          picked={list.rows.find(patient => patient === picked)?.patientId ?? null}
          onPick={pick}
        >
          {patient => (
            <>
              <b>{patient.name}</b>
              <span className="help">{patientFacts(patient, readsDispensing)}</span>
            </>
          )}
        </List>
        {notice && <DoneNotice text={notice} />}
      </section>
      <aside className="side-paper">
        {picked ? (
          <PatientDetail
            key={picked.patientId}
            patient={picked}
            readsDispensing={readsDispensing}
            onChange={maySave ? () => open(picked) : null}
          />
        ) : (
          <p className="empty-place">{t('patients.pick')}</p>
        )}
      </aside>
      {typing && (
        <PatientFormDialog patient={typing === 'new' ? null : typing} onSaved={finish} onCancel={() => type(null)} />
      )}
    </div>
  )
}
