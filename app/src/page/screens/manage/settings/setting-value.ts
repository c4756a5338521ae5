/*
 * Words a setting's value for reading, from its type first and its setting second. Nothing, yes or
 * no, and numbers are dealt with before any text is looked up; then come fixed choices, then ids
 * of PCs and pharmacists. Whatever is left is quoted as it stands, so an unknown setting still
 * gets a text.
 */
import { type PlainMessageKey, t } from '../../../../shared/texts/index.ts'
import type { NamedPc } from '../../../../shared/writer-requests.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { pcDisplayName } from '../../../words/pcs.ts'
import { PAYMENT_LAYOUT_TEXTS, RECEIPT_PRINTING_TEXTS } from './choice-texts.ts'

interface Known {
  /** Only PCs in use. */
  pcs: readonly NamedPc[]
  pharmacists: readonly { staffMemberId: string; name: string }[]
}

/**
 * Numbers of these settings read as days: 21 gives “21 days”, where another setting would give the
 * bare count.
 */
const DAYS = ['pharmacy.expiringSoonDays', 'pharmacy.expiryCheckLeadDays', 'pharmacy.coverTargetDays']

const CHOICES: Record<string, Record<string, { name: PlainMessageKey }>> = {
  'pharmacy.paymentLayout': PAYMENT_LAYOUT_TEXTS,
  'pharmacy.receiptPrinting': RECEIPT_PRINTING_TEXTS,
}

/** The text for a value of a setting. */
export const settingValueText = (setting: string, value: unknown, { pcs, pharmacists }: Known): string => {
  // Comes first so that an empty text isn't shown as empty quotes. Zero and false are values, and
  // go on to the lines below.
  if (value === null || value === undefined || value === '') return t('setting.value.none')
  if (typeof value === 'boolean') return t(value ? 'setting.value.yes' : 'setting.value.no')
  if (typeof value === 'number') {
    return DAYS.includes(setting) ? t('setting.value.days', { count: value }) : formatCount(value)
  }
  // Lists and objects are shown as JSON, which also leaves just strings for the rest.
  if (typeof value !== 'string') return t('setting.value.text', { value: JSON.stringify(value) })
  // A value that the table lacks, such as 'sideways' for the layout, falls through to the quoted
  // text at the end.
  const choice = CHOICES[setting]?.[value]
  if (choice) return t(choice.name)
  if (setting === 'pharmacy.mainPc') {
    // The list holds PCs in use, so an id that isn't found is worded as a PC no longer in use.
    const pc = pcs.find(({ deviceId }) => deviceId === value)
    return pc ? pcDisplayName(pc) : t('settings.mainPc.gone')
  }
  if (setting === 'pharmacy.superintendentPharmacistId') {
    return pharmacists.find(({ staffMemberId }) => staffMemberId === value)?.name ?? t('settings.lost.someone')
  }
  return t('setting.value.text', { value })
}
