import { t } from '../../../../shared/texts/index.ts'
import type { AnswerOf } from '../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { KeyCap } from '../../../kit/inputs/key-cap.tsx'
import { TillPlace, tillMoment } from './till-place.tsx'

interface TillHandoverScreenProps {
  till: NonNullable<AnswerOf<'tillSession'>>
  onCount: () => void
  onSwitch: () => void
}

/** Stands in place of the sale while another person's till has to be counted first. */
export const TillHandoverScreen = ({ till, onCount, onSwitch }: TillHandoverScreenProps) => {
  const { openedByName: name, openedAt, openingFloat, saleCount } = till
  return (
    <TillPlace
      title={t('till.handoverTitle', { name })}
      intro={t('till.handoverIntro', { name })}
      facts={[
        { label: t('till.openedBy'), value: name },
        { label: t('till.openedAt'), value: tillMoment(openedAt) },
        { label: t('till.float'), value: <LocalMoney>{openingFloat}</LocalMoney> },
        { label: t('till.sales'), value: formatCount(saleCount) },
      ]}
      foot={
        <>
          {/* biome-ignore lint/a11y/noAutofocus: it is what the screen is there for */}
          <button type="button" className="button button-go" autoFocus onClick={onCount}>
            {t('till.countIt')}
            <KeyCap>Enter</KeyCap>
          </button>
          <button type="button" className="button" onClick={onSwitch}>
            {t('till.switch')}
          </button>
        </>
      }
    >
      <p className="key-hint">
        <Icon name="keyboard" />
        {t('till.countKeys')}
      </p>
    </TillPlace>
  )
}
