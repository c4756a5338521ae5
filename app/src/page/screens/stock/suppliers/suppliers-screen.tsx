import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { ViewSwitch } from '../../../kit/lists/view-switch.tsx'
import { remembers, useScreenMemory } from '../../../kit/reads/screen-memory.ts'
import type { ScreenProps } from '../../screen-props.ts'
import type { PickedSupplier } from '../supplier-reads.ts'
import { PurchaseOrdersView } from './orders/purchase-orders-view.tsx'
import { SuppliersList } from './suppliers-list.tsx'
import './suppliers.css'

const SUPPLIERS_VIEWS = ['suppliers', 'orders'] as const
const SUPPLIERS_VIEW = remembers<(typeof SUPPLIERS_VIEWS)[number]>('suppliers.view', 'suppliers')

/** Suppliers, and the orders to them. */
export const SuppliersScreen = ({ session, onChanged }: ScreenProps) => {
  const [view, setView] = useScreenMemory(SUPPLIERS_VIEW)
  const [orderFor, startOrderFor] = useState<PickedSupplier | null>(null)

  const views = (
    <ViewSwitch
      label={t('suppliers.views')}
      views={SUPPLIERS_VIEWS}
      shown={view}
      labelOf={one => t(`suppliers.view.${one}`)}
      onShow={chosen => {
        startOrderFor(null)
        setView(chosen)
      }}
    />
  )

  if (view === 'orders') return <PurchaseOrdersView session={session} orderFor={orderFor} views={views} />
  return (
    <SuppliersList
      session={session}
      onChanged={onChanged}
      views={views}
      onOrder={supplier => {
        startOrderFor(supplier)
        setView('orders')
      }}
    />
  )
}
