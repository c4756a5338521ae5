/*
 * Signs an Owner in with email and password, and passes the outcome to the parent through
 * callbacks. The answer either lists pharmacies to choose from or carries a status, and each leads
 * to a different callback. Where codes are allowed, a second button asks for a pairing code
 * instead. Both ways share one device step, so while either call runs, the boxes and buttons are
 * disabled.
 */
import { type SyntheticEvent, useState } from 'react'
import type { OwnerPharmacy, ReplaceOrAdd, ShownCode } from '../../../shared/device-setup.ts'
import { t } from '../../../shared/texts/index.ts'
import { useDeviceStep } from '../../kit/inputs/device-step.ts'
import { Field } from '../../kit/inputs/field.tsx'
import { focusFirstEmpty } from '../../kit/inputs/focus.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import { PanelFoot } from './panel-foot.tsx'

interface OwnerSignInFormProps {
  /** Whether this PC may be added with a code instead. */
  codes: boolean
  onPharmacies: (pharmacies: OwnerPharmacy[]) => void
  onReplacing: (status: ReplaceOrAdd) => void
  /**
   * Gets null when the pairing status comes without a code.
   */
  onPairing: (code: ShownCode | null) => void
}

/** Signs in an Owner who has signed up before, so that this PC can join one of their pharmacies. */
export const OwnerSignInForm = ({ codes, onPharmacies, onReplacing, onPairing }: OwnerSignInFormProps) => {
  const step = useDeviceStep()
  const [email, setEmail] = useState('')
  const [password, setPassword] = useState('')

  const submit = async (event: SyntheticEvent) => {
    event.preventDefault()
    if (step.busy) return
    // The form is `noValidate`, so the browser doesn't stop empty boxes and this check has to. An
    // email of spaces counts as empty, but a password of spaces doesn't.
    if (email.trim() === '' || password === '') {
      step.say(t('welcome.signInNeeds'))
      return focusFirstEmpty(step.form.current)
    }
    // The password goes as typed, since spaces can be part of it. Only the email is trimmed.
    const answer = await step.ask({ kind: 'signIn', email: email.trim(), password })
    // The list has to be ruled out first, because only the other kind of answer is read for its
    // `status`. With no answer, neither callback runs.
    if (answer && 'pharmacies' in answer) onPharmacies(answer.pharmacies)
    else if (answer?.status.kind === 'replaceOrAdd') onReplacing(answer.status)
  }

  const askCode = async () => {
    const answer = await step.ask({ kind: 'askCode' })
    if (answer?.status.kind === 'pairing') onPairing(answer.status.code)
  }

  // Wraps a setter into a change handler: `typing(setEmail)` stores the text and clears the
  // notice, which was about what stood there before.
  const typing = (take: (text: string) => void) => (text: string) => {
    take(text)
    step.say(null)
  }

  return (
    <form className="welcome-form" ref={step.form} noValidate onSubmit={event => void submit(event)}>
      <header>
        <h1>{t('ownerSignIn.title')}</h1>
        <p className="intro">{t('ownerSignIn.intro')}</p>
      </header>
      <fieldset disabled={step.busy}>
        <Field label={t('signup.email')} type="email" autoFocus value={email} onChange={typing(setEmail)} />
        <Field label={t('ownerSignIn.password')} type="password" value={password} onChange={typing(setPassword)} />
        <p className="help wide">{t('ownerSignIn.forgot')}</p>
      </fieldset>
      <PanelFoot step={step} submit={step.busy ? t('ownerSignIn.submitting') : t('ownerSignIn.submit')} />
      {codes && (
        <p className="offer">
          {t('pairing.offer')}
          <button type="button" className="button" disabled={step.busy} onClick={() => void askCode()}>
            <Icon name="key" />
            {t('pairing.offerAction')}
          </button>
        </p>
      )}
    </form>
  )
}
