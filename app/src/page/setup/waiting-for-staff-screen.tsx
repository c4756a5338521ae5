import { useEffect, useEffectEvent } from 'react'
import { t } from '../../shared/texts/index.ts'
import { writerClient } from '../clients/writer-client.ts'

const STAFF_WAIT_POLL_MS = 2000

/** This PC joined a pharmacy whose people are still on their way from its other PCs. */
export const WaitingForStaffScreen = ({ onStaffArrived }: { onStaffArrived: () => void }) => {
  const arrived = useEffectEvent(onStaffArrived)

  useEffect(() => {
    let shown = true
    const timer = setInterval(async () => {
      const staff = await writerClient.query({ type: 'staff' }).catch(() => [])
      if (shown && staff.length > 0) arrived()
    }, STAFF_WAIT_POLL_MS)
    return () => {
      shown = false
      clearInterval(timer)
    }
  }, [])

  return (
    <main className="centred">
      <section className="card">
        <h1>{t('waiting.title')}</h1>
        <p className="intro">{t('waiting.intro')}</p>
      </section>
    </main>
  )
}
