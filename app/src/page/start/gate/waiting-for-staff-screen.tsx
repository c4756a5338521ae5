import { t } from '../../../shared/texts/index.ts'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { usePoll } from '../../kit/reads/use-poll.ts'

const STAFF_WAIT_POLL_MS = 2000

/** This PC joined a pharmacy whose people are still on their way from its other PCs. */
export const WaitingForStaffScreen = ({ onStaffArrived }: { onStaffArrived: () => void }) => {
  usePoll(
    () => writerClient.query({ type: 'staff' }),
    staff => {
      if (staff.length > 0) onStaffArrived()
    },
    STAFF_WAIT_POLL_MS,
  )

  return (
    <main className="centred">
      <section className="card">
        <h1>{t('waiting.title')}</h1>
        <p className="intro">{t('waiting.intro')}</p>
      </section>
    </main>
  )
}
