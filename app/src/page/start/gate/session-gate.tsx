import { useEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import type { OwnerToSetUp } from '../../../shared/device-setup.ts'
import type { OwnChainView } from '../../../shared/writer-requests.ts'
import { SignedInShell } from '../../frame/signed-in-shell.tsx'
import { UpdateStrip } from '../../frame/strips/update-strip.tsx'
import { TopBar } from '../../frame/top-bar/top-bar.tsx'
import { allSaved } from '../../kit/clients/being-saved.ts'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { tellPharmacyTime } from '../../kit/formats/clock.ts'
import { useKeyHold } from '../../kit/keys/use-key-hold.ts'
import { useNewestRead } from '../../kit/reads/newest-read.ts'
import { usePoll } from '../../kit/reads/use-poll.ts'
import { FirstOwnerSetup } from '../first-owner/first-owner-setup.tsx'
import { SignInScreen } from '../sign-in/sign-in-screen.tsx'
import { ChainSplitScreen, OlderCopyCheckingStrip, OlderCopyScreen } from './own-chain-screens.tsx'
import { type GateState, readSessionAgain, readSessionGate } from './read-session-gate.ts'
import { WaitingForStaffScreen } from './waiting-for-staff-screen.tsx'

const OWN_CHAIN_POLL_MS = 2000
const TIME_POLL_MS = 10_000

const useOwnChain = (): OwnChainView | null => {
  const [view, setView] = useState<OwnChainView | null>(null)
  usePoll(writerClient.ownChain, setView, OWN_CHAIN_POLL_MS)
  return view
}

interface SessionGateProps {
  /** Whether this PC is registered with the cloud. */
  registered: boolean
  ownerToSetUp: OwnerToSetUp | null
}

/**
 * The page of a PC that is set up: the screens of the signed-in person, or the sign-in screen. While the PC lacks records that
 * it once made, or has used a place in its chain twice, it can record nothing. The page then says so in place of everything
 * else, also in the middle of a sale.
 */
export const SessionGate = ({ registered, ownerToSetUp }: SessionGateProps) => {
  const [state, setState] = useState<GateState>({ kind: 'loading' })
  const [signIns, setSignIns] = useState(0)
  const ownChain = useOwnChain()
  usePoll(writerClient.time, ({ now }) => tellPharmacyTime(now), TIME_POLL_MS)
  const newest = useNewestRead()
  const keyHold = useKeyHold()

  /**
   * Reads which screen comes next, and gives it the keys typed meanwhile: a person who has just signed in begins to sell at
   * once.
   */
  const read = async ({ afterSignIn = false } = {}) => {
    const release = keyHold.hold()
    await newest.take(readSessionGate(), next =>
      flushSync(() => {
        setState(next)
        if (afterSignIn) setSignIns(count => count + 1)
      }),
    )
    keyHold.replay(release)
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: read once, and then whenever something happened
  useEffect(() => void read(), [])

  const signedIn = () => void read({ afterSignIn: true })

  // The screens close before `signOut` is sent, and the writer takes requests in their order. So what a screen saves as it
  // closes is still saved for this person, and the next one signs in after the sign-out.
  const switchStaff = async () => {
    const release = keyHold.hold()
    await allSaved()
    newest.drop()
    flushSync(() => setState({ kind: 'signIn', pendingChange: null }))
    writerClient.execute({ type: 'signOut' }).catch(() => {})
    keyHold.replay(release)
  }

  if (ownChain?.state === 'behind' || ownChain?.state === 'split') {
    return (
      <>
        <TopBar />
        {ownChain.state === 'behind' ? <OlderCopyScreen view={ownChain} /> : <ChainSplitScreen />}
      </>
    )
  }

  if (state.kind === 'signedIn') {
    return (
      <SignedInShell
        key={signIns}
        session={state.session}
        onSessionChanged={() => void newest.take(readSessionAgain(state), setState)}
        onSwitch={() => void switchStaff()}
      />
    )
  }

  return (
    <>
      <TopBar />
      {ownChain?.state === 'checking' && <OlderCopyCheckingStrip />}
      {state.kind === 'signIn' && <UpdateStrip />}
      {state.kind === 'setUp' &&
        (registered && !ownerToSetUp ? (
          <WaitingForStaffScreen onStaffArrived={() => void read()} />
        ) : (
          <FirstOwnerSetup owner={registered ? ownerToSetUp : null} onSignedIn={signedIn} />
        ))}
      {state.kind === 'signIn' && (
        // A new screen after each sign-in. When the new session can't be read, the old screen would wait for it for ever.
        <SignInScreen
          key={signIns}
          pendingChange={state.pendingChange}
          onSignedIn={signedIn}
          onSignedOut={() => void read()}
        />
      )}
    </>
  )
}
