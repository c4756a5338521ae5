/** What the tax office asks for: every taxed sale and then every return, or the totals of each day. */
import type { Core, TaxDay, TaxDocument } from '@corvessa/domain-core'
import { isRecord } from '@corvessa/domain-core/signed'
import { levyName } from '../../shared/paper-words.ts'
import { t } from '../../shared/texts/index.ts'
import type { TaxExportRequest } from '../../shared/writer-requests.ts'
import { type Column, headingOf, linesOf, type Money, text, whole } from './csv.ts'
import type { FileToSave } from './exports.ts'

/** The most days that one query answers. */
const DAYS = 100

type Reads = Pick<Core, 'query' | 'taxDocumentPages'>

export const taxFile = (core: Reads, request: unknown, levies: readonly string[], money: Money): FileToSave => {
  const { kind, from, to } = checked(request)
  const amounts = amountColumns(levies, money)
  const name = t(`taxExport.fileName.${kind}`, { from, to })
  return kind === 'days'
    ? fileOf(name, [...DAY_COLUMNS, ...amounts], daysOf(core, { from, to }))
    : fileOf(name, [...DOCUMENT_COLUMNS, ...amounts], documentsOf(core, { from, to }))
}

const WRITTEN_DAY = /^\d{4}-\d{2}-\d{2}$/

/** The records check whether the days exist. */
const checked = (request: unknown): TaxExportRequest => {
  const { kind, from, to } = isRecord(request) ? request : {}
  const isDay = (day: unknown): day is string => typeof day === 'string' && WRITTEN_DAY.test(day)
  if ((kind !== 'documents' && kind !== 'days') || !isDay(from) || !isDay(to)) throw new Error('Not a tax export.')
  return { kind, from, to }
}

const fileOf = <Row>(
  name: string,
  columns: readonly Column<Row>[],
  pages: AsyncIterable<readonly Row[]>,
): FileToSave => ({
  name,
  heading: headingOf(columns),
  parts: partsOf(columns, pages),
})

async function* partsOf<Row>(columns: readonly Column<Row>[], pages: AsyncIterable<readonly Row[]>) {
  for await (const rows of pages) yield { lines: linesOf(columns, rows), rows: rows.length }
}

interface Days {
  from: string
  to: string
}

async function* documentsOf(core: Reads, days: Days): AsyncGenerator<TaxDocument[]> {
  yield* core.taxDocumentPages({ kind: 'sale', ...days })
  yield* core.taxDocumentPages({ kind: 'return', ...days })
}

async function* daysOf(core: Reads, days: Days): AsyncGenerator<TaxDay[]> {
  for (let after: string | null = ''; after !== null; ) {
    const { rows, next }: { rows: TaxDay[]; next: string | null } = await core.query({
      type: 'taxDays',
      ...days,
      limit: DAYS,
      after,
    })
    yield rows
    after = next
  }
}

const DOCUMENT_COLUMNS: readonly Column<TaxDocument>[] = [
  { title: t('taxExport.column.kind'), cell: ({ kind }) => text(t(`taxExport.kind.${kind}`)) },
  { title: t('taxExport.column.number'), cell: ({ number }) => text(number) },
  { title: t('taxExport.column.forReceipt'), cell: ({ saleReceiptNumber }) => text(saleReceiptNumber) },
  { title: t('taxExport.column.date'), cell: ({ date }) => text(date) },
  { title: t('taxExport.column.time'), cell: ({ time }) => text(time) },
  { title: t('taxExport.column.buyer'), cell: ({ buyer }) => text(buyer?.name) },
  { title: t('taxExport.column.buyerTin'), cell: ({ buyer }) => text(buyer?.tin) },
]

const DAY_COLUMNS: readonly Column<TaxDay>[] = [
  { title: t('taxExport.column.date'), cell: ({ date }) => text(date) },
  { title: t('taxExport.column.sales'), cell: ({ sales }) => whole(sales) },
  { title: t('taxExport.column.returns'), cell: ({ returns }) => whole(returns) },
]

/** A levy that the country doesn't name has no column of its own: "Tax" holds it. */
const amountColumns = (levies: readonly string[], money: Money): Column<TaxDay | TaxDocument>[] => [
  { title: t('taxExport.column.taxable'), cell: ({ taxable }) => money(taxable) },
  { title: t('taxExport.column.beforeTax'), cell: ({ net }) => money(net) },
  ...levies.map(code => ({
    title: levyName(code),
    cell: (row: TaxDay | TaxDocument) => money(row.levies.find(levy => levy.code === code)?.amount ?? 0),
  })),
  { title: t('taxExport.column.tax'), cell: ({ tax }) => money(tax) },
  { title: t('taxExport.column.exempt'), cell: ({ exempt }) => money(exempt) },
]
