/**
 * Whether what came back of one receipt fits what it sold. Everything that ever happened to the receipt is gone through in
 * the one order of all PCs, from the beginning each time: PCs that hold the same entries find the same, however they heard
 * of them. Money and stock are never touched.
 */
import { samePackLevel } from '../../catalogue/pack-levels/pack-levels.ts'

/** How a return may differ from its sale, the gravest first. */
export const MISMATCHES = ['saleVoided', 'moreThanSold', 'noMatch', 'notOnSale', 'priceDiffers'] as const

export type Mismatch = (typeof MISMATCHES)[number]

/** Where and when something came out. */
export interface Occasion {
  position: string
  correctedTime: number
  deviceId: string
}

interface Goods {
  stockItemId: string
  packLevel: string
  quantity: number
  unitPrice: number
}

export interface Returned {
  returnId: string
  /** Each with the line of the sale, where that was at hand. */
  lines: readonly (Goods & { line?: number })[]
}

/** Something that happened to the receipt. */
export type ReceiptEvent = Occasion &
  (
    | { kind: 'sale'; lines: readonly Goods[] }
    | { kind: 'void' }
    | { kind: 'return'; returned: Returned }
    /** `overdue` is the first entry that was surely made so late that the sale should have been heard of. */
    | { kind: 'unseenReturn'; returned: Returned; overdue: Occasion | null }
  )

export interface MatchedReturn {
  returnId: string
  /** For each line the line of the sale that it came from; -1 for none. */
  lines: number[]
  /** The position at which an unseen return met its sale. */
  matchedAt: string | null
  /** Each with where it was first found, the gravest first. */
  mismatches: [Mismatch, Occasion][]
}

export const matchReturns = (inOrder: readonly ReceiptEvent[]): MatchedReturn[] => {
  const found = new Map<string, MatchedReturn>()
  /** The returns that count against what was sold. */
  const counted: MatchedReturn[] = []
  const waiting: Returned[] = []
  const quantities = new Map<number, number>()
  /** The lines of which more came back than was sold; nothing changes that any more. */
  const over = new Set<number>()
  let sold: readonly Goods[] | null = null
  let isVoided = false

  const flag = ({ mismatches }: MatchedReturn, mismatch: Mismatch, { position, correctedTime, deviceId }: Occasion) => {
    if (mismatches.some(([known]) => known === mismatch)) return
    mismatches.push([mismatch, { position, correctedTime, deviceId }])
  }

  const count = (match: MatchedReturn, { lines }: Returned, at: Occasion) => {
    counted.push(match)
    for (const [place, line] of match.lines.entries()) {
      if (line >= 0) quantities.set(line, (quantities.get(line) ?? 0) + lines[place]!.quantity)
    }
    if (isVoided) flag(match, 'saleVoided', at)
    flagOver(match.lines, at)
  }

  /** For whatever was counted last, given the lines that this may have taken over. */
  const flagOver = (lines: Iterable<number>, at: Occasion) => {
    if (!sold) return
    const before = over.size
    for (const line of lines) if ((quantities.get(line) ?? 0) > (sold[line]?.quantity ?? 0)) over.add(line)
    const concerned = over.size > before ? counted : counted.slice(-1)
    for (const match of concerned) if (match.lines.some(line => over.has(line))) flag(match, 'moreThanSold', at)
  }

  const meetSale = (returned: Returned, sale: readonly Goods[], at: Occasion) => {
    const match = found.get(returned.returnId)!
    match.matchedAt = at.position
    for (const [place, { stockItemId, packLevel, unitPrice }] of returned.lines.entries()) {
      const line = sale.findIndex(
        (of, line) =>
          of.stockItemId === stockItemId && samePackLevel(of.packLevel, packLevel) && !match.lines.includes(line),
      )
      match.lines[place] = line
      if (line < 0) flag(match, 'notOnSale', at)
      else if (sale[line]!.unitPrice !== unitPrice) flag(match, 'priceDiffers', at)
    }
    count(match, returned, at)
  }

  for (const event of inOrder) {
    if (event.kind === 'sale') {
      if (sold) continue
      sold = event.lines
      for (const returned of waiting) meetSale(returned, sold, event)
      // Goods sold by a clock that ran ahead may have come back before.
      flagOver(quantities.keys(), event)
    } else if (event.kind === 'void') {
      if (isVoided) continue
      isVoided = true
      for (const match of counted) flag(match, 'saleVoided', event)
    } else {
      const { returned } = event
      const lines = returned.lines.map(({ line = -1 }) => (event.kind === 'return' ? line : -1))
      const match: MatchedReturn = { returnId: returned.returnId, lines, matchedAt: null, mismatches: [] }
      found.set(returned.returnId, match)
      if (event.kind === 'return') count(match, returned, event)
      else if (sold) meetSale(returned, sold, event)
      else waiting.push(returned)
    }
  }
  for (const event of inOrder) {
    if (event.kind !== 'unseenReturn' || !event.overdue) continue
    const match = found.get(event.returned.returnId)!
    const isInTime = match.matchedAt !== null && match.matchedAt < event.overdue.position
    if (!isInTime) flag(match, 'noMatch', event.overdue)
  }
  for (const { mismatches } of found.values()) {
    mismatches.sort(([a], [b]) => MISMATCHES.indexOf(a) - MISMATCHES.indexOf(b))
  }
  return [...found.values()]
}
