/** For metrics that list records: the newest few, with the number of all. */
import { invalidAsk } from './period.ts'
import type { MetricRead, MetricReading, MetricRow } from './reading.ts'

export const LIST_ROWS = 10

type Detail = Readonly<Record<string, string | number | null>>

export interface RecordsFigure {
  /** How many records there are; 1 in a row. */
  records: number
  amount: number | null
  detail: Detail | null
}

export const recordRow = (key: string, amount: number | null, detail: Detail): MetricRow<RecordsFigure> => ({
  key,
  figure: { records: 1, amount, detail },
})

/** People who may see no names may see no records either. */
export const listing = async (
  { by, noNames }: MetricRead,
  [records, amount, detail = null]: readonly [records: number, amount: number | null, detail?: Detail | null],
  readRows: () => Promise<MetricRow<RecordsFigure>[]>,
): Promise<MetricReading<RecordsFigure>> => ({
  total: { records, amount, detail },
  rows: by === 'record' && !noNames ? await readRows() : null,
  leftOut: [],
})

export const mustName = (value: string | undefined, words: string): string => value ?? invalidAsk(`Name ${words}.`)
