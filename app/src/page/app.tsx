import { useState } from 'react'
import type { DeviceStatus, WorkingOut } from '../shared/device-setup.ts'
import { t } from '../shared/texts/index.ts'
import { TopBar } from './frame/top-bar/top-bar.tsx'
import { callDevice } from './kit/clients/device-client.ts'
import { useKeyHold } from './kit/keys/use-key-hold.ts'
import { usePoll } from './kit/reads/use-poll.ts'
import { SessionGate } from './start/gate/session-gate.tsx'
import { WelcomeScreen } from './start/welcome/welcome-screen.tsx'

const WORKING_OUT_EVERY_MS = 1000

/**
 * Asks the main process how far this PC is set up, each second while its records are worked out, and shows the screen for the
 * answer. That screen stays: when setting the PC up changes the answer, the main process loads the page again.
 */
export const App = () => {
  const [status, setStatus] = useState<DeviceStatus | { kind: 'unknown' } | null>(null)
  const known = status !== null && status.kind !== 'workingOut'
  useKeyHold({ ready: known })
  usePoll(
    () => callDevice({ kind: 'status' }),
    answer => setStatus(answer.ok ? answer.status : { kind: 'unknown' }),
    known ? null : WORKING_OUT_EVERY_MS,
  )

  switch (status?.kind) {
    case undefined:
      return null
    case 'workingOut':
      return <WorkingOutScreen done={status.done} of={status.of} />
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

const WorkingOutScreen = ({ done, of }: Omit<WorkingOut, 'kind'>) => (
  <>
    <TopBar />
    <main className="centred">
      <section className="card">
        <h1>{t('startup.workingOut')}</h1>
        <p className="intro">{t('startup.workingOutOnce')}</p>
        <progress aria-label={t('startup.workingOut')} max={of} value={done} />
      </section>
    </main>
  </>
)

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
