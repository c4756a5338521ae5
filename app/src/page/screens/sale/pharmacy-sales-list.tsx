/** The list of the pharmacy's sales, from all PCs. Used to find a sale for a return, or to print it again. */
import { PHARMACY_SALE_FILTERS, PHARMACY_SALE_SORTS } from '@corvessa/domain-core/rules'
import type { ReactNode } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../kit/clients/writer-client.ts'
import { LocalMoney } from '../../kit/formats/local-money.tsx'
import { FilterDays, FilterSelect, FilterSort } from '../../kit/lists/filters.tsx'
import { useGrowingList } from '../../kit/lists/growing-list.ts'
import { List } from '../../kit/lists/list.tsx'
import { useListFilter } from '../../kit/lists/list-filter.ts'
import { ListToolbar } from '../../kit/lists/toolbar.tsx'
import { soldWhen } from './return-words.ts'
import './return-lists.css'

/** Reads the sales. The filter is remembered under `name`. */
export const usePharmacySales = (name: string) => {
  // What can be chosen comes from the domain's own lists. The names `filter` and `sort` are used
  // again in the `of` of the select and the sort below and as fields of the query, so they have to
  // change together.
  const filter = useListFilter(name, {
    narrows: { filter: PHARMACY_SALE_FILTERS },
    keeps: { sort: PHARMACY_SALE_SORTS },
    days: 'any',
  })
  // The question mustn't contain a `type`, since it is spread last and would win over
  // 'pharmacySales'. Rows are identified by `saleId`, which is also what `onPick` and `onOpen` are
  // called with.
  const list = useGrowingList(
    filter.asked,
    question => writerClient.query({ type: 'pharmacySales', ...question }),
    sale => sale.saleId,
  )
  // Returned as a pair because the list component needs both: the rows, and the filter that they
  // answer.
  return { filter, list }
}

interface PharmacySalesListProps {
  /**
   * Taken from the hook's own result, so the two can't drift apart in type.
   */
  sales: ReturnType<typeof usePharmacySales>
  /** Leads to the screen's other list. */
  views: ReactNode
  /**
   * The `saleId` of the marked row, or null for none. It is held by the screen, which changes it
   * in answer to `onPick`.
   */
  picked: string | null
  onPick: (saleId: string) => void
  /**
   * Required here, unlike in the list of returns: a screen that shows sales must say what opening
   * one does.
   */
  onOpen: (saleId: string) => void
}

/**
 * Draws what it is given and keeps nothing itself. A row names all goods of the sale in one line,
 * joined by the list separator, so that a sale can be recognised by what was sold.
 */
export const PharmacySalesList = ({
  sales: { filter, list },
  views,
  picked,
  onPick,
  onOpen,
}: PharmacySalesListProps) => (
  <>
    <ListToolbar
      label={t('returns.salesList')}
      filter={filter}
      searchLabel={t('returns.search')}
      searchPlaceholder={t('returns.searchPlaceholder')}
      autoFocus
      before={views}
      order={<FilterSort filter={filter} of="sort" words="returns.sort" />}
    >
      <FilterSelect filter={filter} of="filter" label="returns.filter" />
      <FilterDays filter={filter} />
    </ListToolbar>
    <List
      label={t('returns.salesList')}
      className="returns-list"
      list={list}
      filter={filter}
      empty={{ icon: 'receipt', text: t('returns.noSales') }}
      {...{ picked, onPick, onOpen }}
    >
      {sale => (
        <>
          <b>{sale.receiptNumber}</b>
          <span className="help">{soldWhen(sale)}</span>
          <span className="help cut goods">{sale.lineNames.join(t('list.separator'))}</span>
          <SaleTag sale={sale} />
          <LocalMoney>{sale.total}</LocalMoney>
        </>
      )}
    </List>
  </>
)

/** The tag of a sale. If several are true of it, the first of them here counts most. */
const SaleTag = ({ sale: { voided, fullyReturned, returned, credit } }: { sale: RowOf<'pharmacySales'> }) => {
  // A voided sale shows only this, even if it was also on credit or had returns.
  if (voided) return <span className="tag tag-bad">{t('returns.voidedTag')}</span>
  // Must come before the next test: a fully returned sale whose `returned` is above zero would
  // otherwise be called partly returned.
  if (fullyReturned) return <span className="tag">{t('returns.returnedTag')}</span>
  // This hides the credit tag too: a sale with 5 returned and 20 on credit is shown as partly
  // returned only.
  if (returned > 0) return <span className="tag">{t('returns.partReturnedTag')}</span>
  // A sale with nothing to tell still gives an empty element, so that every row has the same
  // number of children and the total keeps its position among them.
  return credit > 0 ? <span className="tag">{t('returns.creditTag')}</span> : <span />
}
