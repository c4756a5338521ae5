import { type SyntheticEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { type PlainMessageKey, t } from '../../shared/texts/index.ts'
import { callDevice } from '../clients/device-client.ts'
import { Field } from '../inputs/field.tsx'
import { KeyCap } from '../inputs/key-cap.tsx'
import { ErrorLine } from '../inputs/notice.tsx'
import { HelpLine } from './help-line.tsx'

/** What a failed check of the Owner says; the other failures are faults on the way. */
const FAILURE_KEYS: Partial<Record<string, PlainMessageKey>> = {
  wrongPassword: 'welcome.wrongPassword',
  tooManyRequests: 'welcome.tooMany',
  offline: 'welcome.offline',
  retired: 'welcome.retired',
  noPharmacy: 'setup.notOwner',
  refused: 'setup.notOwner',
}

/** Before they choose the first PIN of this PC, the Owner proves who they are with their password. */
export const OwnerVerify = ({ name, onVerified }: { name: string; onVerified: () => void }) => {
  const box = useRef<HTMLInputElement>(null)
  const [email, setEmail] = useState('')
  const [password, setPassword] = useState('')
  const [notice, setNotice] = useState<string | null>(null)
  const [busy, setBusy] = useState(false)

  const submit = async (event: SyntheticEvent) => {
    event.preventDefault()
    if (busy) return
    if (email.trim() === '' || password === '') return setNotice(t('welcome.signInNeeds'))
    setBusy(true)
    setNotice(null)
    const answer = await callDevice({ kind: 'verifyOwner', email: email.trim(), password })
    if (answer.ok) return onVerified()
    flushSync(() => {
      setBusy(false)
      setNotice(t(FAILURE_KEYS[answer.failure.code] ?? 'welcome.internal'))
    })
    // The boxes were out of reach while it was checked, and lost the focus.
    box.current?.select()
  }

  const typing = (take: (text: string) => void) => (text: string) => {
    take(text)
    setNotice(null)
  }

  return (
    <main className="centred">
      <form className="card" noValidate onSubmit={event => void submit(event)}>
        <h1>{t('setup.ownerSignInTitle')}</h1>
        <p className="intro">{t('setup.ownerSignInIntro', { name })}</p>
        <Field
          label={t('signup.email')}
          ref={box}
          type="email"
          autoFocus
          value={email}
          disabled={busy}
          onChange={typing(setEmail)}
        />
        <Field
          label={t('ownerSignIn.password')}
          type="password"
          value={password}
          disabled={busy}
          onChange={typing(setPassword)}
        />
        <ErrorLine>{notice}</ErrorLine>
        <button type="submit" className="button button-go button-wide" disabled={busy}>
          {busy ? t('setup.ownerSignInChecking') : t('setup.ownerSignInSubmit')}
          <KeyCap>Enter</KeyCap>
        </button>
        <HelpLine />
      </form>
    </main>
  )
}
