/**
 * A quantity as people count it: three boxes, seven strips and four tablets. While it is typed it is kept as a draft, with
 * the text of each box.
 */
import { countedUnit } from '@corvessa/domain-core/rules'
import { t } from '../../../shared/texts/index.ts'
import type { RowOf } from '../../kit/clients/writer-client.ts'
import { formatCount } from '../../kit/formats/days.ts'

export interface InPacks {
  baseUnit: string
  packLevels: readonly { name: string; baseUnits: number }[]
}

export interface CountBox {
  /** Null for the base unit. */
  packLevel: string | null
  label: string
  baseUnits: number
}

/** The text of each box, by its key. */
export type CountDraft = Readonly<Record<string, string>>
export type CountPart = Pick<RowOf<'stockCountLines'>['parts'][number], 'packLevel' | 'quantity'>

/** The largest pack first, and base units by themselves where no pack holds just one. */
export const countBoxesOf = ({ packLevels, baseUnit }: InPacks): CountBox[] => {
  const boxes: CountBox[] = packLevels
    .map(({ name, baseUnits }) => ({ packLevel: name, label: name, baseUnits }))
    .sort((one, other) => other.baseUnits - one.baseUnits)
  const hasSingles = boxes.some(({ baseUnits }) => baseUnits === 1)
  return hasSingles ? boxes : [...boxes, { packLevel: null, label: baseUnit, baseUnits: 1 }]
}

export const packKeyOf = (packLevel: string | null): string => packLevel ?? ''

type Counted = { ok: true; parts: CountPart[]; total: number } | { ok: false; problem: 'notWhole' | 'empty' }

/** Reads a count from the texts of its boxes. A 0 is a count, an empty box isn't. */
export const countParts = (boxes: readonly CountBox[], draft: CountDraft): Counted => {
  const parts: CountPart[] = []
  let total = 0
  for (const { packLevel, baseUnits } of boxes) {
    const typed = (draft[packKeyOf(packLevel)] ?? '').trim()
    if (typed === '') continue
    if (!/^\d{1,6}$/.test(typed)) return { ok: false, problem: 'notWhole' }
    const quantity = Number(typed)
    parts.push({ packLevel, quantity })
    total += quantity * baseUnits
  }
  return parts.length === 0 ? { ok: false, problem: 'empty' } : { ok: true, parts, total }
}

/** Whether somebody who began with `earlier` has typed nothing else since. */
export const isSameDraft = (draft: CountDraft, earlier: CountDraft): boolean =>
  Object.entries(draft).every(([box, typed]) => typed.trim() === (earlier[box] ?? ''))

export const countDraftOf = (parts: readonly CountPart[]): CountDraft =>
  Object.fromEntries(parts.map(({ packLevel, quantity }) => [packKeyOf(packLevel), String(quantity)]))

/** "3 boxes, 7 strips" */
export const partsText = (parts: readonly CountPart[], baseUnit: string): string => {
  const some = parts.filter(({ quantity }) => quantity > 0)
  if (some.length === 0) return t('stock.noneOnShelf')
  return some
    .map(({ packLevel, quantity }) =>
      t('stock.part', { quantity: formatCount(quantity), unit: countedUnit(packLevel ?? baseUnit, quantity) }),
    )
    .join(t('list.separator'))
}

/** "tablet, strip: 10, box: 100" */
export const packSizesText = ({ form, baseUnit, packLevels }: InPacks & { form: string | null }): string =>
  [
    form || baseUnit,
    ...packLevels
      .filter(({ baseUnits }) => baseUnits > 1)
      .sort((one, other) => one.baseUnits - other.baseUnits)
      .map(({ name, baseUnits }) => t('stock.packOf', { packLevel: name, baseUnits: formatCount(baseUnits) })),
  ].join(t('list.separator'))

/** "250 tablets", also of less than nothing. */
export const baseUnitsText = (quantity: number, baseUnit: string): string => {
  const figure = formatCount(Math.abs(quantity))
  return t('stock.baseUnits', {
    quantity: quantity < 0 ? `−${figure}` : figure,
    baseUnit: countedUnit(baseUnit, Math.abs(quantity)),
  })
}
