import { t } from '../../../shared/texts/index.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import type { ScreenProps } from '../screen-props.ts'

interface PlaceHeadProps extends Pick<ScreenProps, 'onGoTo'> {
  title: string
  intro: string
}

/** The head of a screen that is opened from the sale, with the button that leads back there. */
export const PlaceHead = ({ title, intro, onGoTo }: PlaceHeadProps) => (
  <header className="place-head">
    <div>
      <h1>{title}</h1>
      <p className="intro">{intro}</p>
    </div>
    <button type="button" className="button" onClick={() => onGoTo('sale')}>
      <Icon name="arrowLeft" />
      {t('nav.backToSale')}
    </button>
  </header>
)
