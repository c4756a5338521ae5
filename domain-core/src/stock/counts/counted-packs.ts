import { type PackLevel, packLevelNamed } from '../../catalogue/pack-levels/pack-levels.ts'
import { fields, isCount, isText, orNone } from '../../projections/payload-fields.ts'
import { isQuantity, isSum } from '../../vocabulary/ceilings.ts'
import { isWholeNumber, type Unchecked } from '../../vocabulary/checks.ts'
import { refuse } from '../../vocabulary/refusal.ts'

/** A count in one kind of pack: two boxes, or seven loose tablets. */
export interface AskedPart {
  /** None for base units. */
  packLevel?: string | null
  quantity: number
}

export interface CountPart {
  /** As the product spells it. */
  packLevel: string | null
  quantity: number
  baseUnitsPerPack: number
}

const isPackCount = (value: unknown): value is number => value === 0 || isQuantity(value)

export const isCountPart = fields<CountPart>({
  packLevel: orNone(isText),
  quantity: isPackCount,
  baseUnitsPerPack: isCount,
})

const TOO_MANY = 'That is more than a shelf can hold: look at the quantity again.'

/** Reads what was counted, in each kind of pack. Zero is a count; an empty list is none, and is refused. */
export const readParts = (
  asked: unknown,
  packLevels: readonly PackLevel[],
): { counted: number; parts: CountPart[] } => {
  if (!Array.isArray(asked) || asked.length === 0) return refuse('invalidQuantity', 'Say how many were counted.')
  const parts = asked.map((part: Unchecked<AskedPart> | null): CountPart => {
    const { packLevel = null, quantity } = part ?? {}
    if (!isWholeNumber(quantity, 0)) return refuse('invalidQuantity', 'Quantities are whole numbers, zero or more.')
    if (!isPackCount(quantity)) return refuse('invalidQuantity', TOO_MANY)
    if (packLevel === null) return { packLevel, quantity, baseUnitsPerPack: 1 }
    const { name, baseUnits } = levelCalled(packLevel, packLevels)
    return { packLevel: name, quantity, baseUnitsPerPack: baseUnits }
  })
  const counted = parts.reduce((sum, { quantity, baseUnitsPerPack }) => sum + quantity * baseUnitsPerPack, 0)
  return isSum(counted) ? { counted, parts } : refuse('invalidQuantity', TOO_MANY)
}

export const levelCalled = (name: unknown, packLevels: readonly PackLevel[]): PackLevel =>
  (typeof name === 'string' && packLevelNamed(packLevels, name)) ||
  refuse('unknownPackLevel', `The Product has no Pack Level "${name}".`)
