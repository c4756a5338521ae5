import { PATIENT_FILTERS, PATIENT_SORTS } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { FilterChips, FilterSort } from '../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePicked } from '../../../kit/lists/picked.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { DeedNotice } from '../../../kit/reads/deed-notice.tsx'
import { useDeeds } from '../../../kit/reads/use-deeds.ts'
import type { ScreenProps } from '../../screen-props.ts'
import { PatientDetail } from './patient-detail.tsx'
import { PatientFormDialog, type PatientSaved } from './patient-form-dialog.tsx'
import { type Patient, patientFacts } from './patient-words.ts'
import './patients.css'

/** The people whom the pharmacy dispenses to. */
export const PatientsScreen = ({ session: { permissions, readsDispensing } }: ScreenProps) => {
  // Only people who may read what was dispensed can sort and filter by it.
  const filter = useListFilter('patients.list', {
    narrows: { filter: PATIENT_FILTERS.filter(value => readsDispensing || value === 'all') },
    keeps: { sort: PATIENT_SORTS.filter(value => readsDispensing || value !== 'recent') },
  })
  const list = useGrowingList(
    filter.asked,
    question => writerClient.query({ type: 'patients', ...question }),
    patient => patient.patientId,
  )
  const { shown, picked, pick, show } = usePicked(list)
  const deeds = useDeeds(list)
  /** The patient whose form is open. */
  const [typing, type] = useState<Patient | 'new' | null>(null)
  const maySave = permissions.includes('sellOnCredit')

  const open = (whose: Patient | 'new') => {
    deeds.forget()
    type(whose)
  }

  const finish = ({ patientId, patient, text }: PatientSaved) => {
    type(null)
    if (patient) show(patient)
    else pick(patientId)
    deeds.done(text)
  }

  return (
    <div className="sides" ref={deeds.placeRef}>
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
          order={<FilterSort filter={filter} of="sort" words="patients.sort" />}
        >
          {readsDispensing && <FilterChips filter={filter} of="filter" label="patients.filter" />}
        </ListToolbar>
        <List
          label={t('patients.title')}
          className="patients-list"
          list={list}
          filter={filter}
          empty={{ icon: 'user', text: t('patients.none') }}
          picked={picked}
          onPick={pick}
        >
          {patient => (
            <>
              <b>{patient.name}</b>
              <span className="help">{patientFacts(patient, readsDispensing)}</span>
            </>
          )}
        </List>
        <DeedNotice deeds={deeds} />
      </section>
      <aside className="side-paper">
        {shown ? (
          <PatientDetail
            key={shown.patientId}
            patient={shown}
            readsDispensing={readsDispensing}
            onChange={maySave ? () => open(shown) : null}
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
