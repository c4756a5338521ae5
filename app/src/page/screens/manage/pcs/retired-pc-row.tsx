/*
 * Shows one retired PC as a row: its label, a sentence on why and when it was retired, and a
 * warning tag if data was lost. The sentence comes from retiredText, which picks it by the reason.
 */
import { t } from '../../../../shared/texts/index.ts'
import type { RetiredPc } from '../../../../shared/writer-requests.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatDayAt } from '../../../kit/formats/days.ts'
import { PcLabel } from '../../../words/pc-tags.tsx'
import { pcNameWithPrefix } from '../../../words/pcs.ts'

export const RetiredPcRow = ({ pc }: { pc: RetiredPc }) => (
  <li className="row">
    <div>
      <b className="pcs-name">
        <PcLabel pc={pc} />
      </b>
      <span className="choice-facts">{retiredText(pc)}</span>
    </div>
    {pc.dataLoss && <span className="tag tag-warn">{t('pcs.dataLoss')}</span>}
  </li>
)

const retiredText = ({ reason, replacedBy, retiredAt }: RetiredPc): string => {
  const date = formatDayAt(retiredAt, TIME_ZONE)
  switch (reason) {
    case 'replaced':
      // The PC that took over may not be known, and is then called another PC.
      return t('pcs.retiredReplaced', { by: replacedBy ? pcNameWithPrefix(replacedBy) : t('pcs.anotherPc'), date })
    case 'lost':
      return t('pcs.retiredLost', { date })
    case 'stolen':
      return t('pcs.retiredStolen', { date })
    // Takes 'unused' and any reason not named above.
    default:
      return t('pcs.retiredUnused', { date })
  }
}
