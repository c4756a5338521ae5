import { HISTORY_ORDERS, SUPPLIER_MOVEMENT_KINDS } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatDayAt, formatTime } from '../../../kit/formats/days.ts'
import { labelOf } from '../../../kit/formats/labels.ts'
import { SignedMoney } from '../../../kit/formats/local-money.tsx'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import { FilterSelect, FilterSort } from '../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { reasonWithNote } from '../../../words/approvals.ts'

type SupplierMovement = RowOf<'supplierHistory'>

const SUPPLIER_HISTORY_PAGE = 20

/** The history of the shown supplier's balance. For another supplier its filter begins afresh. */
export const useSupplierHistory = (supplierId: string | null) => {
  const filter = useListFilter(null, {
    narrows: { kind: { anyOf: SUPPLIER_MOVEMENT_KINDS } },
    keeps: { order: HISTORY_ORDERS },
    about: supplierId,
  })
  const list = useGrowingList(
    supplierId === null ? null : { supplierId, ...filter.asked },
    question => writerClient.query({ type: 'supplierHistory', ...question }),
    movement => movement.movementId,
    SUPPLIER_HISTORY_PAGE,
    supplierId,
  )
  return { filter, list }
}

export const SupplierHistory = ({ history }: { history: ReturnType<typeof useSupplierHistory> }) => {
  const { list, filter } = history
  const unused = !filter.filtered && !list.loading && !list.failed && list.total === 0
  return (
    <section className="supplier-history">
      <h2>{t('suppliers.history')}</h2>
      {!unused && (
        <ListToolbar
          label={t('suppliers.history')}
          filter={filter}
          searchLabel={t('suppliers.findInvoice')}
          searchPlaceholder={t('suppliers.invoicePlaceholder')}
          order={<FilterSort filter={filter} of="order" words="suppliers.order" />}
        >
          <FilterSelect
            filter={filter}
            of="kind"
            label="suppliers.historyKind"
            words="suppliers.kind"
            any="suppliers.kind.all"
            showValue
          />
        </ListToolbar>
      )}
      <List
        label={t('suppliers.history')}
        className="supplier-moves"
        list={list}
        filter={filter}
        empty={{ icon: 'history', text: t('suppliers.noHistory') }}
      >
        {movement => (
          <>
            <span className="two-lines">
              <b>{supplierMovementText(movement)}</b>
              <span className="help">{movedWhen(movement)}</span>
            </span>
            {movement.change !== 0 && (
              <span className={movement.change < 0 ? 'paid-off' : undefined}>
                <SignedMoney>{movement.change}</SignedMoney>
              </span>
            )}
          </>
        )}
      </List>
    </section>
  )
}

const supplierMovementText = (movement: SupplierMovement): string => {
  const { kind, total, invoiceNumber, method, reference, approval } = movement
  const invoice = invoiceNumber ?? ''
  switch (kind) {
    case 'creditDelivery':
      return t('suppliers.move.creditDelivery', { invoice })
    case 'paidDelivery':
      return t('suppliers.move.paidDelivery', { invoice, total: formatLocalMoney(total) })
    case 'adjustment':
      return t('suppliers.move.adjustment', {
        reason: approval ? reasonWithNote('supplierAdjustment', approval.reason, approval.note) : '',
      })
    case 'payment': {
      const text = labelOf('suppliers.move.payment', method ?? 'cash')
      return reference ? t('suppliers.move.reference', { text, reference }) : text
    }
    default:
      return t('entry.unknownKind', { kind })
  }
}

const movedWhen = ({ at, staffName }: SupplierMovement): string =>
  t('suppliers.moveMeta', {
    date: formatDayAt(at, TIME_ZONE),
    time: formatTime(at, TIME_ZONE),
    name: staffName ?? '',
  })
