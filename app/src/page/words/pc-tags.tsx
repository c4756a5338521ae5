import { t } from '../../shared/texts/index.ts'
import type { NamedPc, Pc } from '../../shared/writer-requests.ts'
import { TIME_ZONE } from '../kit/formats/country.ts'
import { formatDayAt, formatTime } from '../kit/formats/days.ts'
import { unseenForThreeDays } from '../kit/reads/pcs-list.ts'
import { pcDisplayName, pcPrefixLabel } from './pcs.ts'

/** The name of a PC, followed by its receipt prefix if the pharmacy has given it a name. */
export const PcLabel = ({ pc }: { pc: NamedPc }) => {
  const prefix = pcPrefixLabel(pc)
  return (
    <>
      {pcDisplayName(pc)} {prefix && <span className="help">{prefix}</span>}
    </>
  )
}

/** Whether a PC is on, or when it was last heard of. */
export const PcSeenTag = ({ pc, now }: { pc: Pick<Pc, 'on' | 'lastSeenAt'>; now: number }) => {
  const { on, lastSeenAt } = pc
  if (on) return <span className="tag tag-good">{t('settings.mainPc.onNow')}</span>
  if (lastSeenAt === null) return <span>{t('settings.mainPc.neverSeen')}</span>
  return (
    <>
      {unseenForThreeDays(pc, now) && <span className="tag tag-warn">{t('settings.mainPc.notSeen', { days: 3 })}</span>}
      <span>
        {t('settings.mainPc.lastSeen', {
          date: formatDayAt(lastSeenAt, TIME_ZONE),
          time: formatTime(lastSeenAt, TIME_ZONE),
        })}
      </span>
    </>
  )
}
