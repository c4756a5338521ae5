import { t } from '../../shared/texts/index.ts'
import type { RowOf } from '../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../kit/formats/country.ts'
import { formatDayAt, formatTime } from '../kit/formats/days.ts'
import { nameAndStrength } from '../kit/formats/labels.ts'

export type DispensingRecord = RowOf<'dispensingRecords'>

export const dispensingWhenText = (at: number): string =>
  t('dispensing.when', { date: formatDayAt(at, TIME_ZONE), time: formatTime(at, TIME_ZONE) })

export const medicinesText = ({ lines }: DispensingRecord): string =>
  lines.map(nameAndStrength).join(t('list.separator'))

export const prescriberText = ({ noPrescription, prescriber }: DispensingRecord): string =>
  noPrescription ? t('dispensing.noPrescription') : (prescriber ?? '')

type Pharmacist = NonNullable<DispensingRecord['pharmacist']>

export const pharmacistNamed = ({ name, registrationNumber }: Pharmacist): string =>
  t('dispensing.pharmacistNamed', { name, number: registrationNumber })

export const pharmacistText = ({ pharmacist }: DispensingRecord): string =>
  pharmacist ? pharmacistNamed(pharmacist) : t('dispensing.noPharmacist')
