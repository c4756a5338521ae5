import { SUPPLIER_FILTERS, SUPPLIER_SORTS } from '@corvessa/domain-core/rules'
import { type ReactNode, useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { type TillDone, TillNotice } from '../../../kit/hardware/till-notice.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { FilterChips, FilterSort } from '../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePicked } from '../../../kit/lists/picked.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { useDeeds } from '../../../kit/reads/use-deeds.ts'
import type { ScreenProps } from '../../screen-props.ts'
import { SupplierForm } from '../supplier-form.tsx'
import { type PickedSupplier, pickedSupplier, readSupplier } from '../supplier-reads.ts'
import { AdjustSupplier } from './adjust-supplier.tsx'
import { PaySupplier } from './pay-supplier.tsx'
import { dayOf, SupplierDetail } from './supplier-detail.tsx'
import type { SupplierDone } from './supplier-done.ts'
import { SupplierHistory, useSupplierHistory } from './supplier-history.tsx'

interface SuppliersListProps extends Pick<ScreenProps, 'session' | 'onChanged'> {
  /** The buttons that switch between suppliers and orders. */
  views: ReactNode
  /** Starts a purchase order for the supplier. */
  onOrder: (supplier: PickedSupplier) => void
}

/** Suppliers, what they are owed, and the payments to them. */
export const SuppliersList = ({ session, onChanged, views, onOrder }: SuppliersListProps) => {
  const filter = useListFilter('suppliers.list', {
    narrows: { filter: SUPPLIER_FILTERS },
    keeps: { sort: SUPPLIER_SORTS },
  })
  const list = useGrowingList(
    filter.asked,
    question => writerClient.query({ type: 'suppliers', ...question }),
    supplier => supplier.supplierId,
  )
  const { shown: supplier, picked, pick, show } = usePicked(list, { readOne: readSupplier, searchPicks: true })
  const history = useSupplierHistory(supplier?.supplierId ?? null)
  const readAgain = () => {
    list.refresh()
    history.list.refresh()
  }
  const both = { ...list, settled: list.settled && history.list.settled, refresh: readAgain }
  const deeds = useDeeds<TillDone>(both, { onChanged })
  const [doing, start] = useState<'add' | 'edit' | 'pay' | 'adjust' | null>(null)

  const open = (next: typeof doing) => {
    deeds.forget()
    // Keeps this supplier shown, even if another is first in the list by then.
    if (supplier && next !== 'add') show(supplier)
    start(next)
    // The supplier may have been paid on another PC, and the form says what they are owed now.
    readAgain()
  }

  /** Closes the form, and reads the list again: after a refusal, another PC may have done the same. */
  const cancel = () => {
    start(null)
    readAgain()
  }

  const finish = ({ supplier: changed, ...done }: SupplierDone) => {
    if (changed) show(changed)
    start(null)
    deeds.done(done)
  }

  return (
    <div className="sides wide-panel" ref={deeds.placeRef}>
      <section className="side-ground">
        <header className="place-head">
          <div>
            <h1>{t('suppliers.title')}</h1>
            <p className="intro">{t('suppliers.intro')}</p>
          </div>
          <button type="button" className="button" onClick={() => open('add')}>
            <Icon name="plus" />
            {t('suppliers.add')}
          </button>
        </header>
        <ListToolbar
          label={t('suppliers.title')}
          filter={filter}
          searchLabel={t('suppliers.search')}
          searchPlaceholder={t('suppliers.searchPlaceholder')}
          autoFocus
          before={views}
          order={<FilterSort filter={filter} of="sort" words="suppliers.sort" />}
        >
          <FilterChips filter={filter} of="filter" label="suppliers.filter" />
        </ListToolbar>
        <List
          label={t('suppliers.title')}
          className="suppliers-list"
          list={list}
          filter={filter}
          empty={{ icon: 'truck', text: t('suppliers.empty') }}
          picked={picked}
          onPick={pick}
        >
          {({ name, lastDeliveryAt, balance }) => (
            <>
              <b>{name}</b>
              <span className="help">
                {lastDeliveryAt === null
                  ? t('suppliers.noDelivery')
                  : t('suppliers.lastDeliveryOn', { date: dayOf(lastDeliveryAt) })}
              </span>
              <span className={balance > 0 ? undefined : 'suppliers-quiet'}>
                <LocalMoney>{balance}</LocalMoney>
              </span>
            </>
          )}
        </List>
        <TillNotice done={deeds.doneAt()} />
      </section>
      <aside className="side-paper" inert={list.loading}>
        {supplier ? (
          <SupplierDetail
            key={supplier.supplierId}
            supplier={supplier}
            onPay={() => open('pay')}
            onOrder={() => onOrder(pickedSupplier(supplier))}
            onEdit={() => open('edit')}
            onAdjust={() => open('adjust')}
          >
            <SupplierHistory history={history} />
          </SupplierDetail>
        ) : (
          <p className="empty-place">{t('suppliers.pick')}</p>
        )}
      </aside>
      {(doing === 'add' || doing === 'edit') && (
        <SupplierForm
          supplier={doing === 'edit' ? supplier : null}
          onSaved={saved => finish({ text: t('suppliers.saved'), drawer: null, supplier: saved.supplier })}
          onCancel={cancel}
        />
      )}
      {doing === 'pay' && supplier && (
        <PaySupplier supplier={supplier} session={session} onPaid={finish} onRefused={readAgain} onCancel={cancel} />
      )}
      {doing === 'adjust' && supplier && (
        <AdjustSupplier
          supplier={supplier}
          session={session}
          onAdjusted={finish}
          onRefused={readAgain}
          onCancel={cancel}
        />
      )}
    </div>
  )
}
