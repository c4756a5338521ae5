/*
 * Lists the words customers asked for, with how often and when, and lets a permitted user stock a
 * matching catalogue product. The filter makes the question, the paged list reads the rows, and
 * AnalyticsList draws them. Pressing the button in a row puts its product into local state, which
 * opens the dialog beside the list. Finishing the dialog clears that state and reads the list
 * again.
 */
import { ASKED_SORTS } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { StockProduct } from '../../../dialogs/products/stock-product.tsx'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatCount, formatDay, formatDayAt, formatTime } from '../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { FilterDays, FilterSort } from '../../../kit/lists/filters.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePagedList } from '../../../kit/lists/paged-list.ts'
import { AnalyticsList, type AnalyticsViewProps } from './analytics-list.tsx'

type AskedWord = RowOf<'askedNotStocked'>

/** What customers asked for that the pharmacy doesn't have. Products of the catalogue can be stocked from here. */
export const AskedWordsView = (view: AnalyticsViewProps) => {
  // Unlike the other analytics lists, this one can be limited to a span of days, which starts as
  // any.
  const filter = useListFilter('analytics.asked', { keeps: { sort: ASKED_SORTS }, days: 'any' })
  // The day is taken out again before the query is sent, as it serves only to make the question
  // differ. A row has no id of its own, so its key joins the word in lower case with the time it
  // was first asked for.
  const list = usePagedList(
    // With the day in the question, the list is read anew each day.
    { ...filter.asked, day: view.day },
    ({ day: _, ...question }) => writerClient.query({ type: 'askedNotStocked', ...question }),
    row => `${row.word.toLowerCase()} ${row.firstAskedAt}`,
  )
  // The product whose dialog is open, or null while none is. It holds the whole product and not a
  // row number, so the dialog keeps its product if the list changes beneath it.
  const [pricing, price] = useState<AskedWord['product']>(null)
  // Without this permission the whole action column is left out, not just its buttons.
  const mayPrice = view.session.permissions.includes('editStockItems')
  return (
    <>
      <AnalyticsList
        {...view}
        title={t('asked.title')}
        intro={t('asked.intro')}
        filter={filter}
        search={{ label: t('asked.search'), placeholder: t('asked.searchPlaceholder') }}
        order={<FilterSort filter={filter} of="sort" words="asked.sort" />}
        list={list}
        caption={total => t('asked.caption', total)}
        empty={{ icon: 'clipboard', text: t('asked.empty') }}
        columns={[
          { title: t('asked.col.word'), cell: ({ word }) => word, wraps: true },
          { title: t('asked.col.customers'), cell: ({ asked }) => customersText(asked), end: true },
          { title: t('asked.col.last'), cell: ({ lastAskedAt }) => askedWhenText(lastAskedAt, view.day) },
          {
            title: t('asked.col.product'),
            // A word that matches no catalogue product leaves the cell empty.
            cell: ({ product }) =>
              product && (
                <>
                  {nameAndStrength(product)}{' '}
                  {product.stockItem && <span className="tag tag-line">{t('asked.stocked')}</span>}
                </>
              ),
            wraps: true,
          },
          mayPrice && {
            title: t('asked.col.action'),
            unseen: true,
            // A price can be set for a known product that isn't stocked yet and has at least one
            // pack level. The length is compared with 0 because React would print a bare 0 in the
            // cell.
            cell: ({ product }) =>
              product &&
              !product.stockItem &&
              product.packLevels.length > 0 && (
                <button
                  type="button"
                  className="button"
                  aria-label={t('asked.setPriceFor', { name: nameAndStrength(product) })}
                  onClick={() => price(product)}
                >
                  {t('search.setPrice')}
                </button>
              ),
            end: true,
          },
        ]}
      >
        <FilterDays filter={filter} />
      </AnalyticsList>
      {pricing && (
        <StockProduct
          product={pricing}
          cancelLabel={t('addLocal.cancel')}
          onDone={() => {
            // The dialog closes first, then the list starts over, so that the row is read with its
            // new stock item. Cancelling changes nothing, so it leaves the list alone.
            price(null)
            list.restart()
          }}
          onCancel={() => price(null)}
        />
      )}
    </>
  )
}

/**
 * The singular text carries no number, so just the plural one needs a formatted count.
 */
const customersText = (asked: number): string =>
  asked === 1 ? t('asked.customersOne') : t('asked.customers', { count: formatCount(asked) })

/**
 * Today is told by comparing formatted dates, not instants. Both formatters must therefore write a
 * day in the same way, or the short text with just the time would never be chosen. The instant is
 * turned into a day in the pharmacy's time zone first.
 */
const askedWhenText = (instant: number, today: string): string => {
  const date = formatDayAt(instant, TIME_ZONE)
  const time = formatTime(instant, TIME_ZONE)
  return date === formatDay(today) ? t('asked.today', { time }) : t('asked.dayAndTime', { date, time })
}
