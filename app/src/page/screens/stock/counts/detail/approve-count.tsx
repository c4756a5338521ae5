import { t } from '../../../../../shared/texts/index.ts'
import { ApprovalDrawer } from '../../../../dialogs/approval/approval-drawer.tsx'
import { writerClient } from '../../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../../kit/formats/days.ts'
import { useRead } from '../../../../kit/reads/use-read.ts'
import type { Session } from '../../../session.ts'
import { adjustedCountText, countLinesText, type StockCount } from '../count-words.tsx'

const { query, execute } = writerClient

interface ApproveCountProps {
  count: StockCount
  session: Session
  showsDifferences: boolean
  onDone: (text: string) => void
  onCancel: () => void
}

/** Approves a count, which sets the stock on record to what was counted. */
export const ApproveCount = ({ count, session, showsDifferences, onDone, onCancel }: ApproveCountProps) => {
  const { countId, waitingFor, countAgain, lines } = count
  const different = useRead(async () =>
    showsDifferences ? (await query({ type: 'stockCountLines', countId, filter: 'different', limit: 1 })).total : null,
  ).value
  // The approval and the command must agree on whether the other PCs are waited for.
  const withoutThem = waitingFor.length > 0
  const asked = withoutThem ? ({ countId, override: true } as const) : { countId }

  const approve = async (approvalId: string): Promise<string> => {
    const approved = await execute({ type: 'approveStockCount', ...asked, approvalId })
    const leftOut = approved.countAgain.length
    const adjusted = adjustedCountText(approved.adjusted, leftOut)
    return leftOut > 0
      ? t('counts.approvedLeftOutNotice', { adjusted, lines: countLinesText(leftOut) })
      : t('counts.approvedNotice', { adjusted })
  }

  const summary = [
    withoutThem && { label: t('counts.approveSummary.behind'), value: formatCount(waitingFor.length), lead: true },
    countAgain.length > 0 && {
      label: t('counts.approveSummary.leftOut'),
      value: formatCount(countAgain.length),
      lead: true,
    },
    countAgain.length === 0 &&
      different !== null && {
        label: t('counts.approveSummary.different'),
        value: formatCount(different),
        lead: true,
      },
    { label: t('counts.approveSummary.items'), value: formatCount(lines) },
  ].filter(row => row !== false)

  return (
    <ApprovalDrawer
      action={{ kind: 'stockCount', ...asked }}
      title={t(withoutThem ? 'counts.overrideTitle' : 'counts.approveTitle')}
      summary={summary}
      confirmLabel={t(withoutThem ? 'counts.overrideConfirm' : 'counts.approveConfirm')}
      requester={session}
      onApproved={approve}
      onDone={onDone}
      onCancel={onCancel}
    />
  )
}
