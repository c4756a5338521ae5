import { type SyntheticEvent, useId, useState } from 'react'
import type { OwnerToSetUp } from '../../../shared/device-setup.ts'
import { t } from '../../../shared/texts/index.ts'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { Field } from '../../kit/inputs/field.tsx'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import { ErrorLine } from '../../kit/inputs/notice.tsx'
import { PIN_MIN_DIGITS, pinDigits } from '../../kit/inputs/pin.ts'
import { refuseForm, useSending } from '../../kit/inputs/sending.ts'
import { HelpLine } from '../help-line.tsx'
import { OwnerVerify } from './owner-verify.tsx'

interface FirstOwnerSetupProps {
  /** From signing up, on a registered PC; on a PC without the cloud the first Owner types their name. */
  owner: OwnerToSetUp | null
  onSignedIn: () => void
}

/** The pharmacy has nobody yet: its first Owner chooses a PIN, and is signed in with it. */
export const FirstOwnerSetup = ({ owner, onSignedIn }: FirstOwnerSetupProps) => {
  const helpId = useId()
  const [toVerify, setToVerify] = useState(owner?.signInFirst ?? false)
  const [name, setName] = useState(owner?.name ?? '')
  const [pin, setPin] = useState('')
  const [again, setAgain] = useState('')
  const { busy, problem, wrongBox, formRef, say, send } = useSending({
    otherProblem: 'error.staffOther',
    boxOf: code => (code === 'invalidStaffMember' ? 'name' : 'pin'),
  })

  const setUp = async () => {
    if (name.trim() === '') refuseForm(t('setup.nameNeeded'), 'name')
    if (pin.length < PIN_MIN_DIGITS) refuseForm(t('error.invalidPin'), 'pin')
    if (pin !== again) refuseForm(t('setup.mismatch'), 'again')
    await writerClient.execute({ type: 'setUpFirstOwner', name, pin })
  }

  const submit = (event: SyntheticEvent) => {
    event.preventDefault()
    send(setUp, onSignedIn)
  }

  const typing = (take: (text: string) => void) => (text: string) => {
    take(text)
    say(null)
  }

  if (owner && toVerify) return <OwnerVerify name={owner.name} onVerified={() => setToVerify(false)} />

  const pinBox = { type: 'password', inputMode: 'numeric' } as const
  return (
    <main className="centred">
      <form className="card" ref={formRef} noValidate onSubmit={submit}>
        <h1>{owner ? t('setup.ownerPinTitle') : t('setup.title')}</h1>
        <p className="intro">{owner ? t('setup.ownerPinIntro', { name: owner.name }) : t('setup.intro')}</p>
        {!owner && (
          <Field
            label={t('setup.name')}
            autoFocus
            value={name}
            invalid={wrongBox === 'name'}
            onChange={typing(setName)}
          />
        )}
        <div className="side-by-side">
          <Field
            label={t('setup.pin')}
            {...pinBox}
            autoFocus={owner !== null}
            value={pin}
            invalid={wrongBox === 'pin'}
            aria-describedby={helpId}
            onChange={typing(text => setPin(pinDigits(text)))}
          />
          <Field
            label={t('setup.confirm')}
            {...pinBox}
            value={again}
            invalid={wrongBox === 'again'}
            onChange={typing(text => setAgain(pinDigits(text)))}
          />
        </div>
        <div>
          <p className="help" id={helpId}>
            {t('setup.pinHelp')}
          </p>
          <ErrorLine>{problem}</ErrorLine>
        </div>
        <button type="submit" className="button button-go button-wide" disabled={busy}>
          {busy ? t('setup.saving') : t('setup.submit')}
          <KeyCap>Enter</KeyCap>
        </button>
        <HelpLine />
      </form>
    </main>
  )
}
