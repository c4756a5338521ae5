/**
 * For a scanned barcode whose pack has another size here: the person picks the pack by hand, and can open the screen that
 * mends the cause.
 */
import { countedUnit } from '@corvessa/domain-core/rules'
import { t } from '../../shared/texts/index.ts'
import type { AnswerOf } from '../kit/clients/writer-client.ts'
import { nameAndStrength } from '../kit/formats/labels.ts'
import { mayOpenScreen } from './navigation.ts'
import type { ScreenProps } from './screen-props.ts'

type Scanned = NonNullable<AnswerOf<'productByBarcode'>>
export type SizeClash = Extract<Scanned, { sizesDiffer: unknown }>['sizesDiffer']

export const sizeClashText = ({ why, product, packLevel, barcodeBaseUnits, ownBaseUnits }: SizeClash): string =>
  t(why === 'link' ? 'scan.sizesLink' : 'scan.sizesCatalogue', {
    name: nameAndStrength(product),
    level: packLevel,
    barcode: barcodeBaseUnits,
    own: ownBaseUnits,
    unit: countedUnit(product.baseUnit, barcodeBaseUnits),
  })

interface SizeClashActionProps extends Pick<ScreenProps, 'session' | 'onGoTo'> {
  clash: SizeClash
  className?: string
}

/**
 * The button beside the text, which opens the screen that mends the cause. A barcode that the pharmacy linked itself is mended
 * by linking it anew, so there is no button.
 */
export const SizeClashAction = ({ clash, session, onGoTo, className = '' }: SizeClashActionProps) => {
  const screen = clash.product.source === 'local' ? 'merges' : 'packLevels'
  if (clash.why === 'link' || !mayOpenScreen(screen, session)) return null
  return (
    <button type="button" className={`button button-quiet ${className}`} onClick={() => onGoTo(screen)}>
      {t(screen === 'merges' ? 'scan.reviewMerges' : 'scan.reviewLevels')}
    </button>
  )
}
