import { useEffect, useEffectEvent, useState } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { writerClient } from '../../../../kit/clients/writer-client.ts'
import { ConfirmDrawer } from '../../../../kit/inputs/dialogs.tsx'
import { hasSeveralPcs } from '../../../../kit/reads/pcs-list.ts'
import { ReadFailed } from '../../../../kit/reads/read-place.tsx'
import type { Deeds } from '../../../../kit/reads/use-deeds.ts'
import { usePoll } from '../../../../kit/reads/use-poll.ts'
import { useRead } from '../../../../kit/reads/use-read.ts'
import type { Session } from '../../../session.ts'
import {
  CountStatusTag,
  countAgainText,
  countLinesText,
  dateAndTimeOf,
  type StockCount,
  someone,
} from '../count-words.tsx'
import type { ItemToCount } from '../counting/use-counting.ts'
import { ApproveCount } from './approve-count.tsx'
import { CountLines } from './count-lines.tsx'
import { StockCountStatus } from './stock-count-status.tsx'

const { query, execute, pcs } = writerClient

/** How often to look whether the PCs that the count waits for have reported. */
const WAITING_POLL_MS = 10_000

interface StockCountDetailProps {
  count: StockCount
  session: Session
  deeds: Pick<Deeds, 'run' | 'done' | 'forget'>
  /** Called when another PC has approved or discarded the count since the list was read. */
  onOutdated: () => void
  /** Goes on with the count that is being counted on this PC. */
  onContinue: () => void
  onCountAgain: (item: ItemToCount) => void
}

/** Where a count stands, what was counted, and what can be decided about it. */
export const StockCountDetail = ({
  count: listed,
  session,
  deeds,
  onOutdated,
  onContinue,
  onCountAgain,
}: StockCountDetailProps) => {
  const { countId } = listed
  const read = useRead(async () => {
    const count = await query({ type: 'stockCount', countId })
    const known = count.countAgain.length > 0 ? await pcs() : null
    const reasons = known ? count.countAgain.map(line => [line.stockItemId, countAgainText(line, known)] as const) : []
    return { count, reasons: new Map(reasons), onePc: !hasSeveralPcs(known) }
  })
  const count = read.value?.count ?? listed
  const { status } = count
  const outdated = status !== listed.status
  const sayOutdated = useEffectEvent(onOutdated)
  useEffect(() => {
    if (outdated) sayOutdated()
  }, [outdated])
  const waits = count.waitingFor.length > 0
  usePoll(read.refresh, () => {}, waits ? WAITING_POLL_MS : null, { firstAfterMs: WAITING_POLL_MS })
  const [deciding, decide] = useState<'approve' | 'discard' | null>(null)

  const approves = session.permissions.includes('approveStockChanges')
  const showsDifferences = approves && (status === 'finished' || status === 'approved')
  const countedHere = status === 'counting' && count.thisDevice
  const ask = (what: typeof deciding) => {
    deeds.forget()
    decide(what)
  }

  return (
    <>
      <header className="side-head">
        <h1>{t('counts.detailTitle', dateAndTimeOf(count.startedAt))}</h1>
        <CountStatusTag status={status} />
        <p className="help whole-line">
          {t('counts.startedBy', { name: someone(count.startedByName) })}
          {t('list.separator')}
          {countLinesText(count.lines)}
        </p>
      </header>
      <div className="side-body counts-detail">
        <StockCountStatus count={count} approves={approves} />
        <ReadFailed read={read} />
        {approves && read.value && count.countAgain.length > 0 && (
          <p className="warning">{leftOutText(count, read.value.onePc)}</p>
        )}
        <CountLines
          count={count}
          showsDifferences={showsDifferences}
          ready={status !== 'finished' || read.state === 'read'}
          reasons={read.value?.reasons ?? new Map()}
          onCountAgain={onCountAgain}
        />
      </div>
      {(status === 'finished' || countedHere) && (
        <footer className="side-foot counts-decisions">
          {(countedHere || approves) && (
            <button type="button" className="button button-quiet" onClick={() => ask('discard')}>
              {t('counts.discard')}
            </button>
          )}
          {countedHere ? (
            <button type="button" className="button button-go" onClick={onContinue}>
              {t('counts.continue')}
            </button>
          ) : (
            <button
              type="button"
              className="button button-go"
              aria-busy={read.state === 'reading'}
              disabled={read.state !== 'read'}
              onClick={() => ask('approve')}
            >
              {t(waits ? 'counts.approveWithout' : 'counts.approve')}
            </button>
          )}
        </footer>
      )}
      {deciding === 'approve' && (
        <ApproveCount
          count={count}
          session={session}
          showsDifferences={showsDifferences}
          onDone={text => {
            decide(null)
            deeds.done(text)
          }}
          onCancel={() => {
            decide(null)
            // Another PC may have approved or discarded it meanwhile.
            void read.refresh()
          }}
        />
      )}
      {deciding === 'discard' && (
        <ConfirmDrawer
          title={t('counts.discardTitle')}
          body={t('counts.discardBody', { lines: countLinesText(count.lines) })}
          confirmLabel={t('counts.discardConfirm')}
          cancelLabel={t('counts.keep')}
          onConfirm={() => {
            decide(null)
            deeds.run(async () => {
              await execute({ type: 'discardStockCount', countId })
              return t('counts.discardedNotice')
            })
          }}
          onCancel={() => decide(null)}
        />
      )}
    </>
  )
}

const leftOutText = ({ status, countAgain }: StockCount, onePc: boolean): string => {
  const lines = countLinesText(countAgain.length)
  if (status === 'approved') return onePc ? t('counts.leftOutOnePc', { lines }) : t('counts.leftOut', { lines })
  return onePc ? t('counts.willLeaveOutOnePc', { lines }) : t('counts.willLeaveOut', { lines })
}
