import { t } from '../../../../shared/texts/index.ts'
import type { RowOf } from '../../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatDayAt } from '../../../kit/formats/days.ts'

export type Patient = RowOf<'patients'>

export const phoneText = ({ phone }: Patient): string => phone ?? t('rx.noPhone')

const lastDispensedText = ({ lastDispensedAt }: Patient): string =>
  lastDispensedAt === null
    ? t('patients.neverDispensed')
    : t('patients.lastDispensed', { date: formatDayAt(lastDispensedAt, TIME_ZONE) })

export const patientFacts = (patient: Patient, readsDispensing: boolean): string =>
  [phoneText(patient), ...(readsDispensing ? [lastDispensedText(patient)] : [])].join(t('list.separator'))
