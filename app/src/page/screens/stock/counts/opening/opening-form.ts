/** The form of an opening count: one batch or several, and the first price of a product that isn't stocked yet. */
import { t } from '../../../../../shared/texts/index.ts'
import { CURRENCY } from '../../../../kit/formats/country.ts'
import { parseMoney } from '../../../../kit/formats/money.ts'
import { monthFromTyped } from '../../../../kit/formats/typed-months.ts'
import { type CountDraft, type CountPart, countBoxesOf, countParts, type InPacks } from '../../counted-packs.ts'

export interface OpeningBatch {
  key: number
  draft: CountDraft
  batchNumber: string
  /** The month and the year, as they are typed. */
  expiry: string
  cost: string
  costPackLevel: string
}

export interface OpeningForm {
  /** Null for a stock item, which has its prices already. */
  price: { packLevel: string; text: string } | null
  batches: readonly OpeningBatch[]
}

/** A batch with empty boxes. Its cost is that of the largest pack, which most invoices print. */
export const newOpeningBatch = (item: InPacks, key: number): OpeningBatch => ({
  key,
  draft: {},
  batchNumber: '',
  expiry: '',
  cost: '',
  costPackLevel: countBoxesOf(item)[0]?.packLevel ?? item.packLevels[0]?.name ?? '',
})

export const newOpeningForm = (item: InPacks, isStocked: boolean): OpeningForm => ({
  price: isStocked ? null : { packLevel: smallestPack(item), text: '' },
  batches: [newOpeningBatch(item, 1)],
})

export const isUntouched = ({ price, batches }: OpeningForm): boolean =>
  [
    price?.text ?? '',
    ...batches.flatMap(({ draft, batchNumber, expiry, cost }) => [...Object.values(draft), batchNumber, expiry, cost]),
  ].every(text => text.trim() === '')

const smallestPack = ({ packLevels }: InPacks): string =>
  packLevels.toSorted((one, other) => one.baseUnits - other.baseUnits)[0]?.name ?? ''

interface BatchToRecord {
  parts: CountPart[]
  batchNumber?: string
  expiry?: string
  packLevel?: string
  costPerPack?: number
}

type Problem = 'price' | 'notWhole' | 'empty' | 'cost' | 'expiry'

type Built =
  | { ok: true; prices: { packLevel: string; price: number }[]; batches: BatchToRecord[] }
  /** `batch` is its place from 1; null where it is about none of them. */
  | { ok: false; problem: Problem; batch: number | null }

/** The fields of `recordOpeningCount`, or the first thing that is wrong. */
export const buildOpeningCount = (item: InPacks, { price, batches }: OpeningForm): Built => {
  const boxes = countBoxesOf(item)
  const prices = []
  if (price) {
    // Refuses a name in a box for figures: somebody has typed the next product's name and count, which would be taken for
    // this one's price.
    const misread = batches.findIndex(({ draft }) => {
      const counted = countParts(boxes, draft)
      return !counted.ok && counted.problem === 'notWhole'
    })
    if (misread >= 0) return { ok: false, problem: 'notWhole', batch: misread + 1 }
    const amount = parseMoney(price.text, CURRENCY)
    if (amount === null) return { ok: false, problem: 'price', batch: null }
    prices.push({ packLevel: price.packLevel, price: amount })
  }
  const built: BatchToRecord[] = []
  for (const [place, { draft, batchNumber, expiry, cost, costPackLevel }] of batches.entries()) {
    const wrong = (problem: Problem): Built => ({ ok: false, problem, batch: place + 1 })
    const counted = countParts(boxes, draft)
    if (!counted.ok) return wrong(counted.problem)
    const batch: BatchToRecord = { parts: counted.parts }
    if (batchNumber.trim() !== '') batch.batchNumber = batchNumber.trim()
    if (expiry.trim() !== '') {
      const month = monthFromTyped(expiry)
      if (month === null) return wrong('expiry')
      batch.expiry = month
    }
    if (cost.trim() !== '') {
      const costPerPack = parseMoney(cost, CURRENCY)
      if (costPerPack === null) return wrong('cost')
      batch.packLevel = costPackLevel
      batch.costPerPack = costPerPack
    }
    built.push(batch)
  }
  return { ok: true, prices, batches: built }
}

/** The text of a problem. When there are several batches, it says which one is wrong. */
export const openingProblemText = (problem: Problem, batch: number | null, batches: number): string => {
  const text = problem === 'expiry' ? t('addExpiry.pick') : t(`opening.problem.${problem}`)
  return batch !== null && batches > 1 ? t('opening.problem.inBatch', { batch, problem: text }) : text
}

/** The sum of all batches that can be read, in base units. */
export const openingTotal = (item: InPacks, { batches }: OpeningForm): number => {
  const boxes = countBoxesOf(item)
  return batches.reduce((sum, { draft }) => {
    const counted = countParts(boxes, draft)
    return sum + (counted.ok ? counted.total : 0)
  }, 0)
}
