/**
 * Finds out whether the returns of one receipt fit its sale. All entries of the receipt are gone through by position, from
 * the first one each time, so PCs that hold the same entries find the same, in whatever order these came. Money and stock are
 * never touched.
 */
import { samePackLevel } from '../../catalogue/pack-levels/pack-levels.ts'

/** How a return may differ from its sale, the gravest first. */
export const MISMATCHES = ['saleVoided', 'moreThanSold', 'noMatch', 'notOnSale', 'priceDiffers'] as const

export type Mismatch = (typeof MISMATCHES)[number]

/** The position, time and PC of an entry: of one of the receipt, or of the one that showed a mismatch. */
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
  /** `line` is the line of the sale; an unseen return has none. */
  lines: readonly (Goods & { line?: number })[]
}

/** A sale, void or return of the receipt. */
export type ReceiptEvent = Occasion &
  (
    | { kind: 'sale'; lines: readonly Goods[] }
    | { kind: 'void' }
    | { kind: 'return'; returned: Returned }
    /** `overdue` is the first entry that was surely made so late that the sale should have come by then. */
    | { kind: 'unseenReturn'; returned: Returned; overdue: Occasion | null }
  )

export interface MatchedReturn {
  returnId: string
  /** For each line of the return, the line of the sale that it came from; -1 for none. */
  lines: number[]
  /** The position at which an unseen return met its sale. */
  matchedAt: string | null
  /** Each with the entry that first showed it, the gravest first. */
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

  /**
   * Flags returns of lines of which more came back than was sold. `lines` are those that may be over because of what was
   * counted last: if one of them is over for the first time, all its returns are flagged, else only the last return is looked
   * at.
   */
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
      // If the clock was fast at the sale, returns may have earlier positions.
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
