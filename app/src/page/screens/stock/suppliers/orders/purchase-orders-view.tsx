import { HISTORY_ORDERS } from '@corvessa/domain-core/rules'
import { type ReactNode, useState } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { writerClient } from '../../../../kit/clients/writer-client.ts'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { useKeyHold } from '../../../../kit/keys/use-key-hold.ts'
import { FilterSort } from '../../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../../kit/lists/growing-list.ts'
import { List } from '../../../../kit/lists/list.tsx'
import { useListFilter } from '../../../../kit/lists/list-filter.ts'
import { usePicked } from '../../../../kit/lists/picked.ts'
import { ListToolbar } from '../../../../kit/lists/toolbar.tsx'
import { DeedNotice } from '../../../../kit/reads/deed-notice.tsx'
import { ReadPlace } from '../../../../kit/reads/read-place.tsx'
import { useDeeds } from '../../../../kit/reads/use-deeds.ts'
import { useRead } from '../../../../kit/reads/use-read.ts'
import type { Session } from '../../../session.ts'
import type { PickedSupplier } from '../../supplier-reads.ts'
import { dayOf } from '../supplier-detail.tsx'
import { type KeptOrder, newOrderForm, type PurchaseOrderDraft, readOrderDraft } from './order-form.ts'
import { PurchaseOrderDetail } from './purchase-order-detail.tsx'
import { type OpenOrder, PurchaseOrderForm } from './purchase-order-form.tsx'
import './orders.css'

interface PurchaseOrdersViewProps {
  session: Session
  /** The supplier to begin a new order for, unless a draft is there. */
  orderFor: PickedSupplier | null
  /** The buttons that switch between suppliers and orders. */
  views: ReactNode
}

const useOrders = () => {
  const filter = useListFilter('orders.list', { keeps: { order: HISTORY_ORDERS } })
  const list = useGrowingList(
    filter.asked,
    question => writerClient.query({ type: 'purchaseOrders', ...question }),
    order => order.purchaseOrderId,
  )
  return { filter, list }
}

/** The list of orders, or the form of a new one. */
export const PurchaseOrdersView = (props: PurchaseOrdersViewProps) => {
  const kept = useRead(readOrderDraft)
  const orders = useOrders()
  useKeyHold({ ready: kept.state !== 'reading' })
  if (kept.state === 'read') return <PurchaseOrders {...props} kept={kept.value} orders={orders} />
  return (
    <section className="side-ground one-side" aria-busy={kept.state === 'reading'}>
      <h1>{t('orders.title')}</h1>
      <ReadPlace read={kept} autoFocus>
        {() => null}
      </ReadPlace>
    </section>
  )
}

const firstOpen = ({ form }: KeptOrder, supplier: PickedSupplier | null): OpenOrder | null => {
  // Who asked for an order from one supplier, and starts afresh, doesn't want the form of another.
  if (form) return { form, pickedUp: true, supplier: supplier ?? form.supplier }
  return supplier && { form: newOrderForm(supplier), pickedUp: false, supplier }
}

const madeText = ({ number, supplierName }: NonNullable<KeptOrder['made']>): string =>
  t('orders.created', { number, supplier: supplierName })

interface PurchaseOrdersProps extends PurchaseOrdersViewProps {
  kept: KeptOrder
  orders: ReturnType<typeof useOrders>
}

const PurchaseOrders = ({ session, orderFor, views, kept, orders }: PurchaseOrdersProps) => {
  const { filter, list } = orders
  const { shown, picked, pick } = usePicked(list)
  const deeds = useDeeds(list)
  const [open, setOpen] = useState(() => firstOpen(kept, orderFor))
  /** The form that somebody left to go back to the list. */
  const [left, leave] = useState<PurchaseOrderDraft | null>(null)
  const [madeBefore, forgetMade] = useState(kept.made && madeText(kept.made))

  const startOrder = () => {
    deeds.forget()
    forgetMade(null)
    setOpen({ form: left ?? newOrderForm(null), pickedUp: left !== null, supplier: null })
  }

  if (open) {
    return (
      <PurchaseOrderForm
        open={open}
        session={session}
        onMade={(purchaseOrderId, text) => {
          setOpen(null)
          leave(null)
          filter.clear()
          filter.choose({ order: 'newest' })
          pick(purchaseOrderId)
          deeds.done(text)
        }}
        onLeave={form => {
          leave(form)
          setOpen(null)
        }}
      />
    )
  }

  return (
    <div className="sides wide-panel" ref={deeds.placeRef}>
      <section className="side-ground">
        <header className="place-head">
          <div>
            <h1>{t('orders.title')}</h1>
            <p className="intro">{t('orders.intro')}</p>
          </div>
          <button type="button" className="button" onClick={startOrder}>
            <Icon name="plus" />
            {t('orders.new')}
          </button>
        </header>
        <ListToolbar
          label={t('orders.title')}
          filter={filter}
          searchLabel={t('orders.search')}
          searchPlaceholder={t('orders.searchPlaceholder')}
          autoFocus
          before={views}
          order={<FilterSort filter={filter} of="order" words="suppliers.order" />}
        />
        <List
          label={t('orders.title')}
          className="orders-list"
          list={list}
          filter={filter}
          empty={{ icon: 'clipboard', text: t('orders.empty') }}
          picked={picked}
          onPick={pick}
        >
          {({ number, supplierName, createdAt, lineCount }) => (
            <>
              <b>{number}</b>
              <span>{t('orders.meta', { supplier: supplierName, date: dayOf(createdAt) })}</span>
              <span className="help">
                {lineCount === 1 ? t('orders.linesOne') : t('orders.lines', { count: lineCount })}
              </span>
            </>
          )}
        </List>
        <DeedNotice deeds={madeBefore === null ? deeds : { doneAt: () => madeBefore, problemAt: () => null }} />
      </section>
      <aside className="side-paper" inert={list.loading}>
        {shown ? (
          <PurchaseOrderDetail purchaseOrderId={shown.purchaseOrderId} />
        ) : (
          <p className="empty-place">{t('orders.pick')}</p>
        )}
      </aside>
    </div>
  )
}
