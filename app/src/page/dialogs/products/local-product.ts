/** The form for a product that the Master Catalogue lacks: what is typed, and the command that it becomes. */
import { countedUnit } from '@corvessa/domain-core/rules'
import { t } from '../../../shared/texts/index.ts'
import type { RowOf } from '../../kit/clients/writer-client.ts'
import { DEFAULT_PRODUCT_KIND } from '../../kit/formats/country.ts'
import { formatCount } from '../../kit/formats/days.ts'
import { refuseForm } from '../../kit/inputs/sending.ts'

export type ProductToStock = Pick<
  RowOf<'lookAlikeProducts'>,
  'productId' | 'name' | 'strength' | 'form' | 'baseUnit' | 'packLevels' | 'stockItem'
>

export const ADD_LOCAL_FORM_EMPTY = {
  name: '',
  strength: '',
  form: '',
  baseUnit: '',
  pack: '',
  packHolds: '',
  kind: DEFAULT_PRODUCT_KIND,
}

type Typed = typeof ADD_LOCAL_FORM_EMPTY

const optionalFields = ({ strength, form }: Typed) => ({
  ...(strength.trim() && { strength: strength.trim() }),
  ...(form.trim() && { form: form.trim() }),
})

/** The question for similar products in the catalogue; null while too little is typed. */
export const lookAlikeQuery = (typed: Typed) => {
  const name = typed.name.trim()
  const baseUnit = typed.baseUnit.trim()
  return name && baseUnit ? { name, baseUnit, ...optionalFields(typed) } : null
}

/** Answers the command that adds the product, or refuses the form where something is missing. */
export const addLocalProductCommand = (typed: Typed) => {
  const name = typed.name.trim()
  const baseUnit = typed.baseUnit.trim()
  const pack = typed.pack.trim()
  const packHolds = typed.packHolds.trim()
  if (!name) refuseForm(t('addLocal.nameNeeded'), 'name')
  if (!baseUnit) refuseForm(t('addLocal.baseUnitNeeded'), 'baseUnit')
  const holds = /^\d+$/.test(packHolds) ? Number(packHolds) : 0
  if (pack && (holds < 1 || !Number.isSafeInteger(holds))) {
    refuseForm(t('addLocal.packHoldsNeeded', { pack }), 'packHolds')
  }
  const isBaseUnit = pack.toLowerCase() === baseUnit.toLowerCase()
  return {
    type: 'addLocalProduct' as const,
    name,
    ...optionalFields(typed),
    baseUnit,
    packLevels: [{ name: baseUnit, baseUnits: 1 }, ...(pack && !isBaseUnit ? [{ name: pack, baseUnits: holds }] : [])],
    ...(typed.kind !== DEFAULT_PRODUCT_KIND && { kind: typed.kind }),
  }
}

export const productFullName = ({ name, strength, form }: ProductToStock): string =>
  [name, strength, form].filter(Boolean).join(' ')

export const packOptionText = ({ name, baseUnits }: ProductToStock['packLevels'][number], baseUnit: string): string =>
  baseUnits === 1
    ? name
    : t('addLocal.packOption', {
        packLevel: name,
        baseUnits: formatCount(baseUnits),
        baseUnit: countedUnit(baseUnit, baseUnits),
      })
