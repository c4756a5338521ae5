import { CREDIT_MOVEMENT_KINDS, HISTORY_ORDERS } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatDayAt, formatTime } from '../../../kit/formats/days.ts'
import { SignedMoney } from '../../../kit/formats/local-money.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { FilterSelect, FilterSort } from '../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { reasonWithNote } from '../../../words/approvals.ts'

type CreditMovement = RowOf<'creditAccountHistory'>

const PAGE_SIZE = 20

/** The history of the account that is shown. For another account its filter begins afresh. */
export const useCreditHistory = (creditAccountId: string | null) => {
  const filter = useListFilter(null, {
    narrows: { kind: { anyOf: CREDIT_MOVEMENT_KINDS } },
    keeps: { order: HISTORY_ORDERS },
    about: creditAccountId,
  })
  const list = useGrowingList(
    creditAccountId === null ? null : { creditAccountId, ...filter.asked },
    question => writerClient.query({ type: 'creditAccountHistory', ...question }),
    movement => movement.movementId,
    PAGE_SIZE,
    creditAccountId,
  )
  return { filter, list }
}

export type CreditHistory = ReturnType<typeof useCreditHistory>

export const CreditAccountHistory = ({ history }: { history: CreditHistory }) => {
  const { list, filter } = history
  const unused = !filter.filtered && !list.loading && !list.failed && list.total === 0
  return (
    <section className="credit-history">
      <h2>{t('creditScreen.history')}</h2>
      {!unused && (
        <ListToolbar
          label={t('creditScreen.history')}
          filter={filter}
          searchLabel={t('creditScreen.findReceipt')}
          searchPlaceholder={t('creditScreen.receiptPlaceholder')}
          order={<FilterSort filter={filter} of="order" words="creditScreen.order" />}
        >
          <FilterSelect
            filter={filter}
            of="kind"
            label="creditScreen.historyKind"
            words="creditScreen.kind"
            any="creditScreen.kind.all"
            showValue
          />
        </ListToolbar>
      )}
      <List
        label={t('creditScreen.history')}
        className="credit-moves"
        list={list}
        filter={filter}
        empty={{ icon: 'history', text: t('creditScreen.noHistory') }}
      >
        {movement => (
          <>
            <span className="two-lines">
              <b>{creditMoveText(movement)}</b>
              <span className="help">{movedWhen(movement)}</span>
              <OverLimitNote movement={movement} />
            </span>
            <span className={movement.amount < 0 ? 'paid-off' : undefined}>
              <SignedMoney>{movement.amount}</SignedMoney>
            </span>
          </>
        )}
      </List>
    </section>
  )
}

const creditMoveText = ({ kind, receiptNumber, method, approval }: CreditMovement): string => {
  const numbered = { receiptNumber: receiptNumber ?? '' }
  switch (kind) {
    case 'sale':
      return t('creditScreen.move.sale', numbered)
    case 'void':
      return t('creditScreen.move.void', numbered)
    case 'return':
      return t('creditScreen.move.return', numbered)
    case 'repayment':
      return t(method === 'momo' ? 'creditScreen.move.repayment.momo' : 'creditScreen.move.repayment.cash')
    case 'adjustment':
      return t('creditScreen.move.adjustment', {
        reason: approval ? reasonWithNote('creditAdjustment', approval.reason, approval.note) : '',
      })
    default:
      return t('entry.unknownKind', { kind })
  }
}

const movedWhen = ({ at, staffName }: CreditMovement): string =>
  t('creditScreen.moveMeta', {
    date: formatDayAt(at, TIME_ZONE),
    time: formatTime(at, TIME_ZONE),
    name: staffName ?? '',
  })

const OverLimitNote = ({ movement: { kind, approval } }: { movement: CreditMovement }) =>
  kind === 'sale' &&
  approval && (
    <span className="help over-limit">
      <Icon name="lock" size={14} />
      {t('creditScreen.overLimitNote', {
        name: approval.approvedByName ?? '',
        reason: reasonWithNote('overCreditLimit', approval.reason, approval.note),
      })}
    </span>
  )
