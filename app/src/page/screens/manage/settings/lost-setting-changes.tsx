/*
 * Lists, for each setting changed on two PCs, the value that was kept and the one that was lost,
 * with who set each, where and when. It only shows what it is given: the caller picks the changes,
 * and passes the PCs and pharmacists that turn ids into names. Values are worded by
 * settingValueText, while byText and whenText word the rest of the row for both sides alike.
 */
import { t } from '../../../../shared/texts/index.ts'
import type { PcList } from '../../../../shared/writer-requests.ts'
import type { RowOf } from '../../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { dateAndTimeAt } from '../../../kit/formats/days.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { pcDisplayName, pcLookup } from '../../../words/pcs.ts'
import { settingName } from '../../../words/settings.ts'
import { settingValueText } from './setting-value.ts'

type LostChange = RowOf<'lostChanges'>

interface LostSettingChangesProps {
  changes: readonly LostChange[]
  /**
   * Null as long as there is no list of PCs. Values are then worded with an empty list, and byText
   * falls back on what the change itself says about its PC.
   */
  pcs: PcList | null
  pharmacists: readonly RowOf<'pharmacists'>[]
}

/** Settings that two PCs changed while they were apart, so that an owner can check which value holds. */
export const LostSettingChanges = ({ changes, pcs, pharmacists }: LostSettingChangesProps) => {
  // Without changes there is no section at all, so no title stands over an empty list.
  if (changes.length === 0) return null
  const valueText = (setting: string, value: unknown) =>
    settingValueText(setting, value, { pcs: pcs?.pcs ?? [], pharmacists })
  return (
    <section className="to-decide settings-lost" aria-labelledby="settings-lost">
      <p>
        <Icon name="alert" />
        <b id="settings-lost">{t('settings.lost.title')}</b>
      </p>
      <p>{t('settings.lost.lead')}</p>
      {changes.map(({ setting, kept, lost }) => (
        <p key={setting}>
          {t('settings.lost.row', {
            setting: settingName(setting),
            kept: valueText(setting, kept.value),
            keptBy: byText(kept, pcs),
            keptWhen: whenText(kept),
            lost: valueText(setting, lost.value),
            lostBy: byText(lost, pcs),
            lostWhen: whenText(lost),
          })}
        </p>
      ))}
    </section>
  )
}

/** Who made the change, and on which PC. The receipt prefix of a PC that hasn't sold yet is only in the list of PCs. */
const byText = ({ byName, deviceId, deviceLabel, deviceName }: LostChange['kept'], pcs: PcList | null): string =>
  t('settings.lost.on', {
    name: byName ?? t('settings.lost.someone'),
    device: pcDisplayName(pcLookup(pcs, [{ deviceId, prefix: deviceLabel, name: deviceName }])(deviceId)),
  })

/**
 * If no date can be made of the time, the row says that the time is unknown instead of leaving a
 * gap.
 */
const whenText = ({ at }: LostChange['kept']): string => {
  const when = dateAndTimeAt(at, TIME_ZONE)
  return when ? `${when.date} ${when.time}` : t('date.unknownTime')
}
