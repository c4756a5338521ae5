import { t } from '../../../../../shared/texts/index.ts'
import { formatCount } from '../../../../kit/formats/days.ts'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { pcDisplayName } from '../../../../words/pcs.ts'
import { adjustedCountText, dateAndTimeOf, type StockCount, someone } from '../count-words.tsx'

interface StockCountStatusProps {
  count: StockCount
  approves: boolean
}

/** How far the count is, and what it waits for. */
export const StockCountStatus = ({ count, approves }: StockCountStatusProps) => {
  const { status, approval, discarded, waitingFor } = count
  if (approval) {
    const approved = { name: someone(approval.approvedByName), ...dateAndTimeOf(approval.approvedAt) }
    return (
      <p>
        {t('counts.approved', approved)} {adjustedCountText(count.adjusted ?? 0, count.leftOut)}
      </p>
    )
  }
  if (discarded) {
    return <p>{t('counts.discarded', { name: someone(discarded.byName), ...dateAndTimeOf(discarded.at) })}</p>
  }
  if (status === 'counting') return <p>{t(count.thisDevice ? 'counts.countingHere' : 'counts.countingElsewhere')}</p>
  if (waitingFor.length === 0) return <p>{t(approves ? 'counts.waiting' : 'counts.waitingBlind')}</p>

  const upTo = dateAndTimeOf(count.finishedAt ?? count.startedAt)
  return (
    <div className="counts-waiting">
      <p>
        {waitingFor.length === 1
          ? t('counts.waitingForOne', upTo)
          : t('counts.waitingFor', { ...upTo, count: formatCount(waitingFor.length) })}
      </p>
      <ul>
        {waitingFor.map(({ deviceId, label, name, reportedUpTo }) => {
          const pc = pcDisplayName({ deviceId, prefix: label, name })
          return (
            <li key={deviceId}>
              <Icon name="pc" size={16} />
              {reportedUpTo === null
                ? t('counts.pcNeverHeard', { pc })
                : t('counts.pcLastHeard', { pc, ...dateAndTimeOf(reportedUpTo) })}
            </li>
          )
        })}
      </ul>
    </div>
  )
}
