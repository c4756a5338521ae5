/**
 * What stock cost, as a moving average: a rate per base unit, a million times as large so that it stays a whole number. All
 * sums are exact, and halves are rounded up. A cost that is too large for a number counts as not known.
 */
const RATE_SCALE = 1_000_000

export interface CostState {
  /** Below zero after selling more than there was. */
  units: number
  rate: number | null
}

/** What a movement does to the average. Quantities that come in are positive, those that go out negative. */
export type CostEvent =
  | { kind: 'receipt'; units: number; costPerPack: number; baseUnitsPerPack: number }
  /** Goods that come back, at the rate at which they were sold; null when they were sold without one. */
  | { kind: 'restock'; units: number; rate: number | null }
  /** Goods that go out, or come in without a cost of their own: they count at the rate there is. */
  | { kind: 'adjust'; units: number }

export interface CostStep {
  state: CostState
  /** The cost of the units, with their sign. */
  value: number | null
  /** The rate at which the units counted. */
  rate: number | null
}

/** For numbers that are not negative. */
const roundedDivide = (n: bigint, d: bigint): bigint => (2n * n + d) / (2n * d)

const held = (value: bigint): number | null => (value <= Number.MAX_SAFE_INTEGER ? Number(value) : null)

export const costOf = (units: number, rate: number | null): number | null =>
  rate === null ? null : held(roundedDivide(BigInt(units) * BigInt(rate), BigInt(RATE_SCALE)))

export const receiptCostOf = (units: number, costPerPack: number | null, baseUnitsPerPack: number): number | null =>
  costPerPack === null || baseUnitsPerPack <= 0
    ? null
    : held(roundedDivide(BigInt(units) * BigInt(costPerPack), BigInt(baseUnitsPerPack)))

/** Of what is on the shelf: stock below zero is worth nothing. */
export const stockValueOf = (units: number, rate: number | null): number | null =>
  units <= 0 ? 0 : costOf(units, rate)

/** The average rate once `incoming` more base units have come in, at `numerator / denominator` each. */
const blended = ({ units, rate }: CostState, incoming: number, numerator: bigint, denominator: bigint) => {
  if (rate === null || units <= 0) return held(roundedDivide(numerator, denominator))
  const before = BigInt(units) * BigInt(rate) * denominator
  return held(roundedDivide(before + BigInt(incoming) * numerator, denominator * BigInt(units + incoming)))
}

export const stepCost = (state: CostState, event: CostEvent): CostStep => {
  const units = state.units + event.units
  if (event.kind === 'receipt') {
    const { costPerPack, baseUnitsPerPack } = event
    const rate = blended(state, event.units, BigInt(costPerPack) * BigInt(RATE_SCALE), BigInt(baseUnitsPerPack))
    return { state: { units, rate }, value: receiptCostOf(event.units, costPerPack, baseUnitsPerPack), rate }
  }
  if (event.kind === 'restock') {
    // Unlike a delivery, goods that come back don't set the rate when there is none, or when the shelf was empty.
    const blends = event.rate !== null && state.rate !== null && state.units > 0
    const rate = blends ? blended(state, event.units, BigInt(event.rate ?? 0), 1n) : state.rate
    return { state: { units, rate }, value: costOf(event.units, event.rate), rate: event.rate }
  }
  const size = costOf(Math.abs(event.units), state.rate)
  return {
    state: { units, rate: state.rate },
    value: size !== null && event.units < 0 ? -size : size,
    rate: state.rate,
  }
}
