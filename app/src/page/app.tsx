import { useEffect, useState } from 'react'
import type { DeviceStatus } from '../shared/device-setup.ts'
import { t } from '../shared/texts/index.ts'
import { TopBar } from './frame/top-bar/top-bar.tsx'
import { callDevice } from './kit/clients/device-client.ts'
import { useKeyHoldUntil } from './kit/keys/use-key-hold.ts'
import { useNewestRead } from './kit/reads/newest-read.ts'
import { SessionGate } from './start/gate/session-gate.tsx'
import { WelcomeScreen } from './start/welcome/welcome-screen.tsx'

/**
 * Asks once what this PC is, and shows one thing for the whole life of the page. When setting the PC up changes what it
 * is, the main process loads the page again.
 */
export const App = () => {
  const [status, setStatus] = useState<DeviceStatus | { kind: 'unknown' } | null>(null)
  const newest = useNewestRead()
  useKeyHoldUntil(status !== null)

  useEffect(() => {
    void newest.take(callDevice({ kind: 'status' }), answer =>
      setStatus(answer.ok ? answer.status : { kind: 'unknown' }),
    )
  }, [newest])

  switch (status?.kind) {
    case undefined:
      return null
    case 'ready':
      return <SessionGate registered={status.registered} ownerToSetUp={status.ownerToSetUp} />
    case 'unregistered':
      return <WelcomeScreen codes={status.codes} wasPc={status.wasPc} />
    case 'pairing':
      return <WelcomeScreen codes pairing={status} />
    case 'replaceOrAdd':
      return <WelcomeScreen codes={false} replacing={status} />
    default:
      return <CantStartScreen />
  }
}

const CantStartScreen = () => (
  <>
    <TopBar />
    <main className="centred">
      <section className="card">
        <h1>{t('startup.title')}</h1>
        <p className="intro">{t('startup.noStatus')}</p>
      </section>
    </main>
  </>
)
