import { ABC_BASES, ABC_CLASSES, ABC_SORTS } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { type AnswerOf, type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { FilterChips, FilterSort } from '../../../kit/lists/filters.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePagedList } from '../../../kit/lists/paged-list.ts'
import type { Column } from '../../../kit/lists/table.tsx'
import { AnalyticsList, type AnalyticsViewProps } from './analytics-list.tsx'
import { productColumn } from './analytics-words.tsx'

/** The products that bring in most, by sales or by margin. */
export const AbcView = (view: AnalyticsViewProps) => {
  const { permissions } = view.session
  const costs = permissions.includes('viewCostsAndMargins')
  const filter = useListFilter('analytics.abc', {
    narrows: { abc: ['all', ...ABC_CLASSES] },
    keeps: { basis: costs ? ABC_BASES : (['sales'] as const), sort: ABC_SORTS },
  })
  const { abc, ...asked } = filter.asked
  const question = { type: 'abc', day: view.day, ...asked, abc: abc === 'all' ? null : abc } as const
  const [lastUnknown, setLastUnknown] = useState<UnknownCost>(null)
  const list = usePagedList(
    question,
    async asked => {
      const { unknownCost, ...page } = await writerClient.query(asked)
      setLastUnknown(unknownCost)
      // Each row knows its ranking, so that the notice and the columns belong to the rows that are shown.
      return { ...page, rows: page.rows.map(row => ({ ...row, unknownCost, basis: asked.basis })) }
    },
    row => row.stockItemId,
  )
  const unknown = list.rows[0]?.unknownCost
  const basis = list.rows[0]?.basis ?? filter.values.basis
  return (
    <AnalyticsList
      {...view}
      title={t('analytics.title.abc')}
      intro={t('analytics.intro.abc')}
      question={question}
      filter={filter}
      order={<FilterSort filter={filter} of="sort" words="analytics.sort.abc" />}
      list={list}
      caption={total => t(`analytics.caption.abc.${basis}`, total)}
      notice={
        unknown &&
        unknown.lines > 0 && (
          <p className="table-notice">
            <Icon name="alert" size={16} />
            {unknownCostText(unknown)}
          </p>
        )
      }
      // The list is also empty when products sold, but none of them at a known cost.
      empty={
        lastUnknown && lastUnknown.lines > 0
          ? { icon: 'alert', text: unknownCostText(lastUnknown) }
          : { icon: 'clipboard', text: t('analytics.empty.abc') }
      }
      columns={[
        { title: t('analytics.col.rank'), cell: ({ rank }) => formatCount(rank), end: true },
        productColumn,
        {
          title: t('analytics.col.class'),
          cell: ({ abc }) => (
            <span
              className={abc === 'A' ? 'tag tag-good' : 'tag'}
              role="img"
              aria-label={t(`analytics.abc.class.${abc}`)}
            >
              {abc}
            </span>
          ),
        },
        permissions.includes('exportData') && money(t('analytics.col.sales'), ({ sales }) => sales),
        basis === 'margin' && money(t('analytics.col.cost'), ({ cost }) => cost),
        basis === 'margin' && money(t('analytics.col.margin'), ({ value }) => value),
      ]}
    >
      {costs && <FilterChips filter={filter} of="basis" label="analytics.abc.basis" />}
      <FilterChips filter={filter} of="abc" label="analytics.abc.class" />
    </AnalyticsList>
  )
}

type UnknownCost = AnswerOf<'abc'>['unknownCost']

const money = (title: string, amountOf: (row: RowOf<'abc'>) => number | undefined): Column<RowOf<'abc'>> => ({
  title,
  cell: row => {
    const amount = amountOf(row)
    return amount !== undefined && <LocalMoney>{amount}</LocalMoney>
  },
  end: true,
})

const unknownCostText = ({ stockItems, sales }: NonNullable<UnknownCost>): string => {
  const items = formatCount(stockItems)
  return sales === undefined
    ? t('analytics.abc.unknownCost.noMoney', { items })
    : t('analytics.abc.unknownCost', { items, sales: formatLocalMoney(sales) })
}
