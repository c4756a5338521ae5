import { t } from '../../../../../shared/texts/index.ts'
import { TIME_ZONE } from '../../../../kit/formats/country.ts'
import { formatDayAt } from '../../../../kit/formats/days.ts'
import type { ExpiringBatch } from '../../batch-words.ts'

/** Whether the batch was counted for its expiry, and by whom. */
export const ExpiryCheckState = ({ check: { checked, due } }: Pick<ExpiringBatch, 'check'>) => {
  if (checked) {
    const date = formatDayAt(checked.at, TIME_ZONE)
    return (
      <>
        <span className="tag tag-good">{t('expiring.checked')}</span>
        <span className="also">{t('expiring.checkedBy', { date, by: checked.byName ?? t('exceptions.nobody') })}</span>
      </>
    )
  }
  return due ? <span className="tag tag-warn">{t('expiring.due')}</span> : t('expiring.notYetDue')
}
