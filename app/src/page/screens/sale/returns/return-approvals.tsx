import { countedUnit } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { ApprovalDrawer } from '../../../dialogs/approval/approval-drawer.tsx'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import type { Session } from '../../session.ts'
import type { refundSplit, returnLinesOf, SaleToReturn } from './return-choice.ts'

/** The return that was recorded, and what the screen says of it. */
export interface ReturnDone {
  returnId: string
  text: string
}

/** The part of a refund that an approval lets the customer have in cash, rather than off their account. */
export interface InCash {
  approvalId: string
  amount: number
}

interface ApproveProps {
  sale: SaleToReturn
  chosen: Extract<ReturnType<typeof returnLinesOf>, { problem: null }>
  session: Session
  onCancel: () => void
}

interface ApproveReturnProps extends ApproveProps {
  returnId: string
  split: ReturnType<typeof refundSplit>
  inCash: InCash | null
  onReturned: (done: ReturnDone) => void
}

const money = (label: string, amount: number) => ({ label, value: <LocalMoney>{amount}</LocalMoney> })

export const ApproveReturn = (props: ApproveReturnProps) => {
  const { returnId, sale, chosen, split, inCash, session, onReturned, onCancel } = props
  const { saleId, receiptNumber, creditAccount } = sale
  const { lines, total } = chosen
  const onAccount = split.credit > 0 || split.repaidInCash > 0

  const giveBack = async (approvalId: string): Promise<ReturnDone> => {
    const asked = { returnId, saleId, lines, approvalId, repaidInCash: inCash }
    const answer = await writerClient.execute({ type: 'returnSale', ...asked })
    return { returnId, text: returnedText(answer) }
  }

  return (
    <ApprovalDrawer
      action={{ kind: 'return', saleId, lines }}
      title={t('returns.approvalTitle', { receiptNumber })}
      summary={[
        { ...money(t(onAccount ? 'returns.totalRefund' : 'returns.summaryCash'), total), lead: true },
        ...(onAccount
          ? [
              ...(split.credit > 0 ? [money(t('returns.summaryCredit'), split.credit)] : []),
              { label: t('returns.summaryAccount'), value: creditAccount?.name ?? '' },
              ...(split.repaidInCash > 0 ? [money(t('returns.summaryRepaid'), split.repaidInCash)] : []),
              ...(split.cash > 0 ? [money(t('returns.summaryCash'), split.cash)] : []),
            ]
          : []),
        ...lines.flatMap(({ line, quantity, restock }) => {
          const sold = sale.lines.find(one => one.line === line)
          if (!sold) return []
          const values = { quantity: formatCount(quantity), packLevel: countedUnit(sold.packLevel, quantity) }
          return { label: sold.name, value: t(restock ? 'returns.summaryShelf' : 'returns.summaryWriteOff', values) }
        }),
      ]}
      confirmLabel={t('returns.approvalConfirm', { amount: formatLocalMoney(total) })}
      requester={session}
      onApproved={giveBack}
      onDone={onReturned}
      onCancel={onCancel}
    />
  )
}

interface Returned {
  returnNumber: string
  cash: number
  credit: number
  repaidInCash: number
  creditAccount: { name: string; balance: number } | null
}

const returnedText = ({ returnNumber, creditAccount, ...refund }: Returned): string => {
  const { name, balance } = creditAccount ?? { name: '', balance: 0 }
  const [cash, credit] = [formatLocalMoney(refund.cash), formatLocalMoney(refund.credit)]
  const standing = t(balance < 0 ? 'returns.inFavour' : 'returns.owes', { amount: formatLocalMoney(Math.abs(balance)) })
  const done = () => {
    if (refund.credit === 0) return t('returns.doneCash', { returnNumber, cash })
    if (refund.cash === 0) return t('returns.doneCredit', { returnNumber, credit, name, standing })
    return t('returns.doneBoth', { returnNumber, cash, credit, name, standing })
  }
  if (refund.repaidInCash === 0) return done()
  return `${done()} ${t('returns.doneRepaid', { repaid: formatLocalMoney(refund.repaidInCash) })}`
}

interface ApproveInCashProps extends ApproveProps {
  amount: number
  onApproved: (approved: InCash) => void
}

export const ApproveInCash = ({ sale, chosen, amount, session, onApproved, onCancel }: ApproveInCashProps) => {
  const { saleId, receiptNumber, creditAccount, owed } = sale
  return (
    <ApprovalDrawer
      action={{ kind: 'repaidCreditInCash', saleId, lines: chosen.lines, amount }}
      title={t('returns.inCashTitle', { receiptNumber })}
      summary={[
        { ...money(t('returns.inCashSummary'), amount), lead: true },
        { label: t('returns.summaryAccount'), value: creditAccount?.name ?? '' },
        money(t('returns.inCashOwed'), Math.max(0, owed)),
        money(t('returns.totalRefund'), chosen.total),
      ]}
      confirmLabel={t('returns.inCashConfirm', { amount: formatLocalMoney(amount) })}
      requester={session}
      onApproved={async approvalId => ({ approvalId, amount })}
      onDone={onApproved}
      onCancel={onCancel}
    />
  )
}
