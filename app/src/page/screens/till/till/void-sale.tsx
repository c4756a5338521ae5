import { t } from '../../../../shared/texts/index.ts'
import { ApprovalDrawer } from '../../../dialogs/approval/approval-drawer.tsx'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import { openDrawerForCash } from '../../../kit/hardware/cash-drawer.tsx'
import type { TillDone } from '../../../kit/hardware/till-notice.tsx'
import type { Session } from '../../session.ts'
import { lineQuantity, type TillSale } from './sale-words.tsx'

interface VoidSaleProps {
  sale: TillSale
  session: Session
  onDone: (done: TillDone) => void
  onCancel: () => void
}

export const VoidSale = ({ sale, session, onDone, onCancel }: VoidSaleProps) => {
  const { saleId, receiptNumber, total, cash, credit, lines } = sale

  const voidSale = async (approvalId: string): Promise<TillDone> => {
    const { cashRefunded, creditReversed } = await writerClient.execute({ type: 'voidSale', saleId, approvalId })
    const texts = [
      cashRefunded > 0 && t('tillScreen.voidDone', { receiptNumber, cash: formatLocalMoney(cashRefunded) }),
      creditReversed > 0 && t('tillScreen.voidDoneCredit', { receiptNumber, credit: formatLocalMoney(creditReversed) }),
    ].filter(text => text !== false)
    return {
      text: texts.length > 0 ? texts.join(' ') : t('tillScreen.voidDoneNoCash', { receiptNumber }),
      drawer: cashRefunded > 0 ? openDrawerForCash({ kind: 'void', saleId }) : null,
    }
  }

  return (
    <ApprovalDrawer
      action={{ kind: 'void', saleId }}
      title={t('void.title', { receiptNumber })}
      summary={[
        { label: t('void.summaryTotal'), value: <LocalMoney>{total}</LocalMoney>, lead: true },
        { label: t('void.summaryCash'), value: <LocalMoney>{cash}</LocalMoney> },
        ...(credit > 0 ? [{ label: t('void.summaryCredit'), value: <LocalMoney>{credit}</LocalMoney> }] : []),
        {
          label: t('void.summaryLines'),
          value: lines.map(line => `${lineQuantity(line)} ${line.name}`).join(t('list.separator')),
        },
      ]}
      confirmLabel={t('void.confirm', { receiptNumber })}
      requester={session}
      onApproved={voidSale}
      onDone={onDone}
      onCancel={onCancel}
    />
  )
}
