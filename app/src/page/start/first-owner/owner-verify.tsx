import { type SyntheticEvent, useState } from 'react'
import type { DeviceCall, SetupFailure } from '../../../shared/device-setup.ts'
import { type PlainMessageKey, t } from '../../../shared/texts/index.ts'
import { useDeviceStep } from '../../kit/inputs/device-step.ts'
import { Field } from '../../kit/inputs/field.tsx'
import { focusFirstEmpty } from '../../kit/inputs/focus.ts'
import { HelpLine } from '../../kit/inputs/help-line.tsx'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import { ErrorLine } from '../../kit/inputs/notice.tsx'
import { marks } from '../../kit/keys/marks.ts'

/** What the form says when the check of the Owner failed. Every other failure is "Something went wrong". */
const FAILURE_KEYS: Partial<Record<SetupFailure['code'], PlainMessageKey>> = {
  wrongPassword: 'welcome.wrongPassword',
  tooManyRequests: 'welcome.tooMany',
  offline: 'welcome.offline',
  retired: 'welcome.retired',
  noPharmacy: 'setup.notOwner',
  refused: 'setup.notOwner',
}

const failureText = ({ code }: SetupFailure): string => t(FAILURE_KEYS[code] ?? 'welcome.internal')

interface OwnerVerifyProps {
  intro: string
  submitLabel?: string
  /** What the main process is asked once both boxes are filled. */
  callFor: (owner: { email: string; password: string }) => DeviceCall
  onVerified?: () => void
  /** Left out where there is no way back. */
  onBack?: () => void
}

/** Asks the Owner for the password of their sign-up, for what can't wait until they sign in with a PIN. */
export const OwnerVerify = ({
  intro,
  submitLabel = t('setup.ownerSignInSubmit'),
  callFor,
  onVerified,
  onBack,
}: OwnerVerifyProps) => {
  const { busy, notice, form, say, ask } = useDeviceStep(failureText)
  const [email, setEmail] = useState('')
  const [password, setPassword] = useState('')

  const submit = async (event: SyntheticEvent) => {
    event.preventDefault()
    if (busy) return
    if (email.trim() === '' || password === '') {
      say(t('welcome.signInNeeds'))
      return focusFirstEmpty(form.current)
    }
    if (await ask(callFor({ email: email.trim(), password }))) onVerified?.()
  }

  const typing = (take: (text: string) => void) => (text: string) => {
    take(text)
    say(null)
  }

  return (
    <main className="centred" {...marks({ neverScanned: true })}>
      <form className="card" ref={form} noValidate onSubmit={event => void submit(event)}>
        <h1>{t('setup.ownerSignInTitle')}</h1>
        <p className="intro">{intro}</p>
        <Field
          label={t('signup.email')}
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
          {busy ? t('setup.ownerSignInChecking') : submitLabel}
          <KeyCap>Enter</KeyCap>
        </button>
        {onBack && (
          <button type="button" className="button button-wide" disabled={busy} onClick={onBack}>
            {t('olderCopy.afresh.back')}
          </button>
        )}
        <HelpLine />
      </form>
    </main>
  )
}
