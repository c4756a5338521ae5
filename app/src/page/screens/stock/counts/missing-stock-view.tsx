import { MISSING_STOCK_SORTS } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { useSending } from '../../../kit/inputs/sending.ts'
import { FilterSort } from '../../../kit/lists/filters.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePagedList } from '../../../kit/lists/paged-list.ts'
import { Table } from '../../../kit/lists/table.tsx'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import type { ViewProps } from '../../screen-props.ts'
import { baseUnitsText } from '../counted-packs.ts'
import type { ItemToCount } from './counting/use-counting.ts'

const { query, execute } = writerClient

interface MissingStockViewProps extends ViewProps {
  /** Opens the item's boxes in the count that is under way on this PC; null for people who may not count. */
  onCount: ((item: ItemToCount) => void) | null
}

/** Stock items of which more was sold than ever came in. */
export const MissingStockView = ({ views, onCount }: MissingStockViewProps) => {
  const filter = useListFilter('stock.missing', { keeps: { sort: MISSING_STOCK_SORTS } })
  const list = usePagedList(
    filter.asked,
    question => query({ type: 'missingStock', ...question }),
    item => item.stockItemId,
  )
  const starting = useSending({ otherProblem: 'stock.failed' })
  const count = (item: ItemToCount) =>
    starting.send(
      async () => {
        if (!(await query({ type: 'stockCountInProgress' }))) await execute({ type: 'startStockCount' })
      },
      () => onCount?.(item),
    )

  return (
    <section className="side-ground one-side table-place">
      <header className="place-head">
        <div>
          <h1>{t('missing.title')}</h1>
          <p className="intro">{t('missing.intro')}</p>
        </div>
      </header>
      <ListToolbar
        label={t('missing.title')}
        filter={filter}
        searchLabel={t('missing.search')}
        searchPlaceholder={t('missing.searchPlaceholder')}
        autoFocus
        before={views}
        order={<FilterSort filter={filter} of="sort" words="missing.sort" />}
      />
      {starting.problem && <ErrorLine>{starting.problem}</ErrorLine>}
      <Table
        label={t('missing.title')}
        caption={list.total === 1 ? t('missing.countOne') : t('missing.count', { count: formatCount(list.total) })}
        list={list}
        filter={filter}
        empty={{ icon: 'check', text: t('missing.none') }}
        columns={[
          { title: t('missing.col.product'), cell: nameAndStrength, names: true, wraps: true },
          {
            title: t('missing.col.onRecord'),
            cell: ({ quantity, baseUnit }) => baseUnitsText(quantity, baseUnit),
            end: true,
            comesTo: true,
          },
          onCount !== null && {
            title: t('missing.countIt'),
            end: true,
            cell: item => (
              <button
                type="button"
                className="button"
                title={t('missing.countItFor', { name: nameAndStrength(item) })}
                disabled={starting.busy}
                onClick={() => count(item)}
              >
                {t('missing.countIt')}
              </button>
            ),
          },
        ]}
      />
    </section>
  )
}
