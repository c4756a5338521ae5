/*
 * Tells how many catalogue changes wait for a decision, with a button and an Alt key to open the
 * screen for each kind. One table ties key, count and screen together, and the lines and the key
 * handler both work from its entries that have something waiting.
 */
import { t } from '../../../../shared/texts/index.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { KeyCap } from '../../../kit/inputs/key-cap.tsx'
import { useWindowKeys } from '../../../kit/keys/use-window-keys.ts'
import type { ScreenProps } from '../../screen-props.ts'

/** The decisions, in the order of their buttons. */
const DECISIONS = [
  { key: 'm', count: 'productMerges', screen: 'merges' },
  { key: 'p', count: 'packLevelChanges', screen: 'packLevels' },
] as const

/** Changes of the Master Catalogue that somebody has to decide about. Each button opens its screen, and has a key. */
export const CatalogueDecisions = ({ counts, onGoTo }: Pick<ScreenProps, 'counts' | 'onGoTo'>) => {
  // A kind with a count of zero drops out here, and its key stops working along with its button.
  const waiting = DECISIONS.filter(({ count }) => counts[count] > 0)

  useWindowKeys(event => {
    const pressed = event.altKey && waiting.find(({ key }) => key === event.key.toLowerCase())
    // Other keys are left alone. Only a match has its default action stopped, so Alt+P opens the
    // pack levels while any are waiting.
    if (!pressed) return
    event.preventDefault()
    onGoTo(pressed.screen)
  })

  if (waiting.length === 0) return null
  return (
    <div className="to-decide">
      {waiting.map(({ count, screen }) => (
        <p key={count}>
          <Icon name="alert" />
          {counts[count] === 1
            ? t(`products.${count}One`)
            : t(`products.${count}`, { count: formatCount(counts[count]) })}
          <button type="button" className="button button-quiet" onClick={() => onGoTo(screen)}>
            {t(`products.${count}Open`)}
            <KeyCap>{t(`products.${count}Key`)}</KeyCap>
          </button>
        </p>
      ))}
    </div>
  )
}
