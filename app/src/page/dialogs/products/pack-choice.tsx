import { t } from '../../../shared/texts/index.ts'
import { preventDefaultHandler } from '../../kit/inputs/focus.ts'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import './pack-choice.css'

interface PackLevel {
  name: string
  baseUnits: number
}

interface PackChoiceProps {
  packLevels: readonly PackLevel[]
  picked: string
  textOf: (packLevel: PackLevel) => string
  disabled: boolean
  onPick: (packLevel: string) => void
  /** The key that picks the pack at a place. */
  keyOf?: (place: number) => string | null
}

/** Which pack of a product gets a price. The focus stays in the box for the price. */
export const PackChoice = ({ packLevels, picked, textOf, disabled, onPick, keyOf }: PackChoiceProps) => (
  <fieldset className="pack-choice" disabled={disabled} onMouseDown={preventDefaultHandler}>
    <legend>{t('start.packLevel')}</legend>
    {packLevels.map((packLevel, place) => {
      const key = keyOf?.(place)
      return (
        <button
          key={packLevel.name}
          type="button"
          className="chip"
          aria-pressed={packLevel.name === picked}
          onClick={() => onPick(packLevel.name)}
        >
          {textOf(packLevel)}
          {key && <KeyCap>{key}</KeyCap>}
        </button>
      )
    })}
  </fieldset>
)
