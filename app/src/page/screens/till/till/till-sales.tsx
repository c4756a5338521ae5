import { TILL_SALE_FILTERS, TILL_SALE_SORTS } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { type TillDone, TillNotice } from '../../../kit/hardware/till-notice.tsx'
import { FilterChips, FilterSort } from '../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePicked } from '../../../kit/lists/picked.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { useDeeds } from '../../../kit/reads/use-deeds.ts'
import type { HeadedViewProps } from '../../screen-props.ts'
import { SaleDetails } from './sale-details.tsx'
import { SaleTag, saleMeta, type TillSale } from './sale-words.tsx'
import { VoidSale } from './void-sale.tsx'

const { query } = writerClient

export const TillSales = ({ session, head, views, onChanged }: HeadedViewProps) => {
  const filter = useListFilter('till.sales', {
    narrows: { filter: TILL_SALE_FILTERS },
    keeps: { sort: TILL_SALE_SORTS },
  })
  const list = useGrowingList(
    filter.asked,
    question => query({ type: 'tillSales', ...question }),
    sale => sale.saleId,
  )
  const { shown, picked, pick } = usePicked(list)
  const deeds = useDeeds<TillDone>(list, { onChanged })
  const [voiding, setVoiding] = useState<TillSale | null>(null)

  return (
    <div className="sides" ref={deeds.placeRef}>
      <section className="side-ground">
        {head}
        <ListToolbar
          label={t('tillScreen.salesList')}
          filter={filter}
          searchLabel={t('tillScreen.search')}
          searchPlaceholder={t('tillScreen.searchPlaceholder')}
          autoFocus
          before={views}
          order={<FilterSort filter={filter} of="sort" words="tillScreen.sort" />}
        >
          <FilterChips filter={filter} of="filter" label="tillScreen.filter" />
        </ListToolbar>
        <List
          label={t('tillScreen.salesList')}
          className="till-sales"
          list={list}
          filter={filter}
          empty={{ icon: 'receipt', text: t('tillScreen.noSales') }}
          picked={picked}
          onPick={pick}
        >
          {sale => (
            <>
              <b>{sale.receiptNumber}</b>
              <span className="help">{saleMeta(sale)}</span>
              <SaleTag sale={sale} />
              <LocalMoney>{sale.total}</LocalMoney>
            </>
          )}
        </List>
        <TillNotice done={deeds.doneAt()} />
      </section>
      <aside className="side-paper">
        {shown ? (
          <SaleDetails sale={shown} onVoid={() => setVoiding(shown)} />
        ) : (
          <p className="empty-place">{t('tillScreen.pickSale')}</p>
        )}
      </aside>
      {voiding && (
        <VoidSale
          sale={voiding}
          session={session}
          onDone={done => {
            setVoiding(null)
            pick(voiding.saleId)
            deeds.done(done)
          }}
          onCancel={() => {
            setVoiding(null)
            list.refresh() // after a refusal, another PC may have taken the goods back
          }}
        />
      )}
    </div>
  )
}
