/** Rows of a workbook, and their problems, in words. */
import { countedUnit, newPackName, standardWord } from '@corvessa/domain-core/rules'
import {
  chosenCandidate,
  chosenPack,
  type ImportRowView,
  isImportable,
  isUnconfirmed,
} from '../../../../shared/opening-import.ts'
import { t } from '../../../../shared/texts/index.ts'
import { formatCount, formatDay, formatMonth } from '../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import { baseUnitsText } from '../counted-packs.ts'

type Match = ImportRowView['match']
type Read = NonNullable<Match['read']>

export const rowName = ({ cells }: ImportRowView): string => cells.name ?? t('import.noName')

/** The state of the row. All rows that still wait for a person have the same text. */
const statusOf = (row: ImportRowView) => {
  const { match, choice } = row
  if (!isImportable(row)) return match.status
  if (choice === null || isUnconfirmed(row)) return 'unsure'
  if (row.fault && row.fault !== 'leftBehind') return row.fault
  if (choice.kind === 'skip') return 'skipped'
  if (choice.kind === 'new') return 'new'
  const asMatched = match.status === 'matched' && choice.productId === match.candidates[0]?.productId
  return asMatched ? 'matched' : 'confirmed'
}

const STATUS_LOOKS = {
  matched: 'tag-good',
  confirmed: 'tag-good',
  unsure: 'tag-warn',
  new: 'tag-line',
  packClash: 'tag-bad',
  unsized: 'tag-bad',
  needsPrice: 'tag-bad',
  otherPrice: 'tag-warn',
  invalid: 'tag-bad',
  counted: '',
  imported: '',
  skipped: '',
} as const

export const rowTag = (row: ImportRowView, done: boolean): { text: string; look: string } => {
  if (row.outcome?.outcome === 'imported') return { text: t('import.outcome.imported'), look: 'tag-good' }
  if (row.outcome || done) return { text: t('import.outcome.refused'), look: 'tag-bad' }
  const status = statusOf(row)
  return { text: t(`import.status.${status}`), look: STATUS_LOOKS[status] }
}

/** What was chosen for the row; null when nothing was. */
const choiceText = (row: ImportRowView): string | null => {
  const { choice } = row
  if (choice?.kind === 'skip') return t('import.choice.skip')
  if (choice?.kind === 'new') return t(choice.another ? 'import.choice.another' : 'import.choice.new')
  const chosen = chosenCandidate(row)
  return chosen && nameAndStrength(chosen)
}

/** What the row's pack holds; null while that isn't known, and for a new product of which the row names no unit. */
const packCounted = (row: ImportRowView, read: Read): { baseUnits: number; baseUnit: string } | null => {
  if (row.choice?.kind === 'new') {
    const { unitsPerPack, unit } = read
    const baseUnits = unitsPerPack ?? 1
    return baseUnits === 1 && unit === null ? null : { baseUnits, baseUnit: unit ?? 'unit' }
  }
  const product = chosenCandidate(row)
  const pack = chosenPack(row)
  if (!product || pack === null) return null
  const { packLevels, baseUnit } = product
  return { baseUnits: packLevels.find(({ name }) => name === pack)?.baseUnits ?? 1, baseUnit }
}

/** As the row writes it, and what that comes to unless it says so itself: "120 tablets" may have been taken for 120 strips. */
const countText = (row: ImportRowView): string | null => {
  const { match, cells } = row
  if (cells.quantity === null) return null
  const written = [cells.quantity, cells.pack].filter(Boolean).join(' ')
  const { read } = match
  const pack = read && packCounted(row, read)
  if (!pack) return written
  const { baseUnits, baseUnit } = pack
  if (baseUnits === 1 && standardWord(baseUnit) === standardWord(read.pack ?? '')) return written
  return t('import.comesTo', { written, units: baseUnitsText(read.quantity * baseUnits, baseUnit) })
}

/** The line under the row's name in the list: what was chosen for it, and its count. */
export const rowLine = (row: ImportRowView): string =>
  [choiceText(row), countText(row)].filter(Boolean).join(t('list.separator'))

/** The pack, and how many units it holds if the row says so. */
const packText = (read: Read): string => {
  const { pack, unitsPerPack, unit } = read
  if (unitsPerPack === null) return pack ?? unit ?? ''
  const units = { units: formatCount(unitsPerPack), unit: countedUnit(unit ?? 'unit', unitsPerPack) }
  return t('import.fact.packOf', { pack: newPackName(read), ...units })
}

/** The contents of the row's cells. */
export const factsText = (read: Read): string => {
  const { quantity, batchNumber, expiry, costPerPack, price } = read
  return [
    t('import.fact.quantity', { quantity: formatCount(quantity), pack: packText(read) }).trim(),
    batchNumber !== null && t('import.fact.batch', { batch: batchNumber }),
    expiry === null
      ? t('import.fact.noExpiry')
      : t('import.fact.expiry', { expiry: expiry.length === 7 ? formatMonth(expiry) : formatDay(expiry) }),
    costPerPack === null ? t('import.fact.noCost') : t('import.fact.cost', { cost: formatLocalMoney(costPerPack) }),
    price !== null && t('import.fact.price', { price: formatLocalMoney(price) }),
  ]
    .filter(Boolean)
    .join(t('list.separator'))
}

type Problem = NonNullable<Match['problem'] | NonNullable<ImportRowView['outcome']>['problem']>

const problemText = (problem: Problem, value: string | null): string =>
  t(`import.problem.${problem === 'badBarcode' ? 'badBarcodeSetAside' : problem}`, { value: value ?? '' })

/** Why the row isn't imported. */
export const faultText = (row: ImportRowView): string | null => {
  const { match, outcome } = row
  if (outcome?.problem) return outcome.detail ?? problemText(outcome.problem, match.problemValue)
  return match.problem && !isImportable(row) ? problemText(match.problem, match.problemValue) : null
}

/** Why the row waits for a person's choice; null once it was made. */
export const warningText = (row: ImportRowView): string | null => {
  const { match, choice, repeats } = row
  if (!isUnconfirmed(row)) return null
  if (choice === null && repeats !== null) return t('import.problem.repeated', { row: formatCount(repeats) })
  const problem = choice === null ? match.problem : 'pickPack'
  // Nobody can choose the pack of a product that can't be chosen.
  if (problem === 'pickPack' && choice === null && match.candidates[0]?.counted) return null
  return problem && problemText(problem, match.problemValue)
}
