/*
 * Shows a table of tax figures with one row a day, and saves two files for the same days. The
 * filter and today go through taxRange, and the resulting range feeds the paged list, both exports
 * and the line that spells out the dates, so they can't disagree. Days without sales or returns
 * are drawn in a quieter look, and when there is nothing else the table is given no rows and shows
 * its empty text.
 */
import { levyName } from '../../../../shared/paper-words.ts'
import { t } from '../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { useToday } from '../../../kit/formats/clock.ts'
import { LEVIES, TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatCount, formatDay } from '../../../kit/formats/days.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { ExportButton, ExportNotice, useExport } from '../../../kit/lists/export.tsx'
import { FilterDays } from '../../../kit/lists/filters.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePagedList } from '../../../kit/lists/paged-list.ts'
import { type Column, Table } from '../../../kit/lists/table.tsx'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { taxRange } from './tax-range.ts'
import './tax-report.css'

type TaxDay = RowOf<'taxDays'>

/**
 * Long enough for any calendar month, so the filter that the screen starts with fits on one page.
 * That matters for nothingTaxed, which can judge the whole range only when all its days are on the
 * page.
 */
const PAGE_DAYS = 31

/** What the pharmacy sold while it charged tax, day by day, and the files that the tax office asks for. */
export const TaxReportScreen = () => {
  const today = useToday(TIME_ZONE)
  const filter = useListFilter('tax.date', { days: 'thisMonth' })
  // Already limited to today and to 3660 days, so use this rather than filter.date wherever days
  // are asked for or shown.
  const days = taxRange(filter.date, today)
  const list = usePagedList(
    days,
    question => writerClient.query({ type: 'taxDays', ...question }),
    day => day.date,
    PAGE_DAYS,
  )
  // Both export buttons share this one state, and so does the single notice under the toolbar.
  const file = useExport()
  // With more days than one page holds, there may be sales on the other pages.
  const nothingTaxed = !list.failed && list.total <= PAGE_DAYS && list.rows.every(isQuiet)

  return (
    <section className="side-ground one-side table-place">
      <header className="place-head">
        <div>
          <h1>{t('nav.screen.tax')}</h1>
          <p className="intro">{t('tax.intro')}</p>
        </div>
        <div className="buttons tax-files">
          <ExportButton file={file} write={() => writerClient.taxExport({ kind: 'documents', ...days })}>
            {t('tax.saveSales')}
          </ExportButton>
          <ExportButton file={file} write={() => writerClient.taxExport({ kind: 'days', ...days })}>
            {t('tax.saveDays')}
          </ExportButton>
        </div>
      </header>
      <ListToolbar label={t('nav.screen.tax')} filter={filter}>
        <FilterDays filter={filter} />
        <span className="tax-span">{t('tax.range', { from: formatDay(days.from), to: formatDay(days.to) })}</span>
      </ListToolbar>
      <ExportNotice file={file} />
      <Table
        className="tax-days"
        label={t('nav.screen.tax')}
        list={nothingTaxed ? { ...list, rows: [] } : list}
        filter={filter}
        empty={{ icon: 'receipt', text: t('tax.none') }}
        rowLook={day => (isQuiet(day) ? 'tax-quiet' : undefined)}
        columns={COLUMNS}
      />
    </section>
  )
}

/**
 * A day with returns but no sales isn't quiet: its amounts can differ from zero and have to stand
 * out.
 */
const isQuiet = ({ sales, returns }: TaxDay): boolean => sales === 0 && returns === 0

/**
 * Makes a column for an amount. It is called while COLUMNS is being built, as the module loads, so
 * it must stay above it; isQuiet is only called while drawing.
 */
const money = (title: string, amountOf: (day: TaxDay) => number): Column<TaxDay> => ({
  title,
  cell: day => <LocalMoney>{amountOf(day)}</LocalMoney>,
  end: true,
})

/**
 * Built once, with a column for each of LEVIES between the amount before tax and the tax itself. A
 * day that has no entry for a levy shows 0 in its column, so all rows keep the same columns.
 */
const COLUMNS: readonly Column<TaxDay>[] = [
  { title: t('taxExport.column.date'), cell: ({ date }) => formatDay(date) },
  {
    title: t('taxExport.column.sales'),
    // Returns stand beside the count of sales and aren't taken off it; 5 sales and 2 returns show
    // as 5 with a note about 2.
    cell: ({ sales, returns }) => (
      <>
        {formatCount(sales)}
        {returns > 0 && <span className="also">{t('tax.returns', { count: formatCount(returns) })}</span>}
      </>
    ),
    end: true,
  },
  money(t('taxExport.column.taxable'), ({ taxable }) => taxable),
  money(t('taxExport.column.beforeTax'), ({ net }) => net),
  ...LEVIES.map(({ code }) =>
    money(levyName(code), ({ levies }) => levies.find(levy => levy.code === code)?.amount ?? 0),
  ),
  { ...money(t('taxExport.column.tax'), ({ tax }) => tax), comesTo: true },
  money(t('taxExport.column.exempt'), ({ exempt }) => exempt),
]
