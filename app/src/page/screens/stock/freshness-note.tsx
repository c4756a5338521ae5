/** Says which PCs have not sent their latest sales, so that figures about stock lack them. */
import { freshnessOf, type PcBehind } from '@corvessa/domain-core/rules'
import { t } from '../../../shared/texts/index.ts'
import type { PcList } from '../../../shared/writer-requests.ts'
import { TIME_ZONE } from '../../kit/formats/country.ts'
import { formatDayAt, formatTime } from '../../kit/formats/days.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import { hasSeveralPcs } from '../../kit/reads/pcs-list.ts'
import { pcDisplayName, pcLookup, pcPrefixLabel } from '../../words/pcs.ts'

/** Null while the list of PCs is being read, and when this PC is the only one. */
const freshnessOfPcs = (list: PcList | null) => {
  if (!list || !hasSeveralPcs(list)) return null
  const { pcs, checkedAt } = list
  const heard = pcs.map(({ deviceId, thisPc, on, lastSeenAt }) => ({
    deviceId,
    lastSyncAt: thisPc || on ? checkedAt : lastSeenAt,
  }))
  return { ...freshnessOf(heard, checkedAt), list }
}

export const FreshnessNote = ({ pcs }: { pcs: PcList | null }) => {
  const fresh = freshnessOfPcs(pcs)
  if (!fresh) return null
  const { asOf, behind, list } = fresh
  return (
    <div className="help">
      {asOf !== null && <p>{t('analytics.freshness.upTo', { when: freshnessTime(asOf, list.checkedAt) })}</p>}
      {behind.length > 0 && (
        <p className="noted warning">
          <Icon name="alert" size={16} />
          {freshnessWarningText(behind, list)}
        </p>
      )}
    </div>
  )
}

export const freshnessWarningText = (behind: readonly PcBehind[], list: PcList): string => {
  const pcOf = pcLookup(list)
  const pcs = behind.map(({ deviceId, lastSyncAt }) => {
    const pc = pcDisplayName(pcOf(deviceId))
    const prefix = pcPrefixLabel(pcOf(deviceId))
    if (lastSyncAt === null) {
      return prefix ? t('analytics.freshness.pcPrefixNever', { pc, prefix }) : t('analytics.freshness.pcNever', { pc })
    }
    const when = freshnessTime(lastSyncAt, list.checkedAt)
    return prefix
      ? t('analytics.freshness.pcPrefixSince', { pc, prefix, when })
      : t('analytics.freshness.pcSince', { pc, when })
  })
  const said = { pcs: pcs.join(t('list.separator')) }
  return behind.length === 1 ? t('analytics.freshness.behindOne', said) : t('analytics.freshness.behindMany', said)
}

const freshnessTime = (instant: number, now: number): string => {
  const date = formatDayAt(instant, TIME_ZONE)
  const time = formatTime(instant, TIME_ZONE)
  return date === formatDayAt(now, TIME_ZONE) ? time : t('analytics.freshness.dayAndTime', { date, time })
}
