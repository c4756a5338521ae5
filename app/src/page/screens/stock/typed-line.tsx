/** Cells that the lines of deliveries and of orders share. */
import { countedUnit } from '@corvessa/domain-core/rules'
import { t } from '../../../shared/texts/index.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import type { PackLevel } from './supplier-reads.ts'

interface PackLevelCellProps {
  label: string
  line: { baseUnit: string; packLevels: readonly PackLevel[]; packLevel: string }
  onChange: (packLevel: string) => void
}

export const PackLevelCell = ({ label, line, onChange }: PackLevelCellProps) => (
  <td className="box">
    <select aria-label={label} value={line.packLevel} onChange={event => onChange(event.target.value)}>
      {line.packLevels.map(({ name, baseUnits }) => (
        <option key={name} value={name}>
          {t('delivery.packOption', {
            packLevel: name,
            baseUnits,
            baseUnit: countedUnit(line.baseUnit, baseUnits),
          })}
        </option>
      ))}
    </select>
    <Icon name="chevronDown" size={16} />
  </td>
)

export const RemoveCell = ({ label, onRemove }: { label: string; onRemove: () => void }) => (
  <td className="remove">
    <button type="button" className="clear" aria-label={label} onClick={onRemove}>
      <Icon name="close" size={16} />
    </button>
  </td>
)
