import { useRef, useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import type { JoiningView } from '../../../shared/writer-requests.ts'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { ErrorLine, WarningLine } from '../../kit/inputs/notice.tsx'
import { usePoll } from '../../kit/reads/use-poll.ts'

const STAFF_WAIT_POLL_MS = 2000
const PROGRESS_POLL_MS = 1000
/** PCs on one network find each other sooner. */
const REACHED_POLL_MS = 10_000

/** Shown on a PC that has just joined a pharmacy, until the staff have come from the pharmacy's other PCs. */
export const WaitingForStaffScreen = ({ onStaffArrived }: { onStaffArrived: () => void }) => {
  usePoll(
    () => writerClient.query({ type: 'staff' }),
    staff => {
      if (staff.length > 0) onStaffArrived()
    },
    STAFF_WAIT_POLL_MS,
  )

  const [joining, setJoining] = useState<JoiningView | null>(null)
  usePoll(writerClient.joining, setJoining, PROGRESS_POLL_MS)

  /** No other PC is connected, and nothing has come since the last look, not even from the cloud. */
  const [isAlone, setAlone] = useState(false)
  const doneBefore = useRef<number | null>(null)
  usePoll(
    writerClient.pcs,
    ({ pcs }) => {
      const done = joining?.done ?? 0
      setAlone(done === doneBefore.current && !pcs.some(({ thisPc, on }) => on && !thisPc))
      doneBefore.current = done
    },
    REACHED_POLL_MS,
  )

  return (
    <main className="centred">
      <section className="card">
        <h1>{t('waiting.title')}</h1>
        <p className="intro">{t('waiting.intro')}</p>
        {joining && <progress aria-label={t('waiting.progress')} max={joining.of} value={joining.done} />}
        {joining?.isDiskFull && <ErrorLine>{t('waiting.diskFull')}</ErrorLine>}
        {isAlone && !joining?.isDiskFull && <WarningLine>{t('waiting.alone')}</WarningLine>}
      </section>
    </main>
  )
}
