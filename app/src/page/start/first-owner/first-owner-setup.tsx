import { type SyntheticEvent, useId, useState } from 'react'
import type { OwnerToSetUp } from '../../../shared/device-setup.ts'
import { t } from '../../../shared/texts/index.ts'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { Field } from '../../kit/inputs/field.tsx'
import { HelpLine } from '../../kit/inputs/help-line.tsx'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import { ErrorLine } from '../../kit/inputs/notice.tsx'
import { PIN_MIN_DIGITS, pinDigits } from '../../kit/inputs/pin.ts'
import { refuseForm } from '../../kit/inputs/sending.ts'
import { useForm } from '../../kit/inputs/use-form.ts'
import { marks } from '../../kit/keys/marks.ts'
import { OwnerVerify } from './owner-verify.tsx'

interface FirstOwnerSetupProps {
  /** The Owner who signed up. Null on a PC without the cloud, where the first Owner types their name. */
  owner: OwnerToSetUp | null
  onSignedIn: () => void
}

/** Shown while the pharmacy has no staff: its first Owner chooses a PIN, and is signed in with it. */
export const FirstOwnerSetup = ({ owner, onSignedIn }: FirstOwnerSetupProps) => {
  const helpId = useId()
  const [toVerify, setToVerify] = useState(owner?.signInFirst ?? false)
  const form = useForm(
    { name: owner?.name ?? '', pin: '', again: '' },
    {
      otherProblem: 'error.staffOther',
      boxOf: code => (code === 'invalidStaffMember' ? 'name' : 'pin'),
    },
  )

  const setUp = async () => {
    const { name, pin, again } = form.typed
    if (name.trim() === '') refuseForm(t('setup.nameNeeded'), 'name')
    if (pin.length < PIN_MIN_DIGITS) refuseForm(t('error.invalidPin'), 'pin')
    if (pin !== again) refuseForm(t('setup.mismatch'), 'again')
    await writerClient.execute({ type: 'setUpFirstOwner', name, pin })
  }

  const submit = (event: SyntheticEvent) => {
    event.preventDefault()
    form.send(setUp, onSignedIn)
  }

  if (owner && toVerify) {
    return (
      <OwnerVerify
        intro={t('setup.ownerSignInIntro', { name: owner.name })}
        callFor={typed => ({ kind: 'verifyOwner', ...typed })}
        onVerified={() => setToVerify(false)}
      />
    )
  }

  const pinBox = (name: 'pin' | 'again') => ({
    ...form.box(name),
    type: 'password',
    inputMode: 'numeric' as const,
    onChange: (text: string) => form.change({ [name]: pinDigits(text) }),
  })
  return (
    <main className="centred" {...marks({ neverScanned: true })}>
      <form className="card" ref={form.formRef} noValidate onSubmit={submit}>
        <h1>{owner ? t('setup.ownerPinTitle') : t('setup.title')}</h1>
        <p className="intro">{owner ? t('setup.ownerPinIntro', { name: owner.name }) : t('setup.intro')}</p>
        {!owner && <Field label={t('setup.name')} autoFocus {...form.box('name')} />}
        <div className="side-by-side">
          <Field label={t('setup.pin')} autoFocus={owner !== null} aria-describedby={helpId} {...pinBox('pin')} />
          <Field label={t('setup.confirm')} {...pinBox('again')} />
        </div>
        <div>
          <p className="help" id={helpId}>
            {t('setup.pinHelp')}
          </p>
          <ErrorLine>{form.problem}</ErrorLine>
        </div>
        <button type="submit" className="button button-go button-wide" disabled={form.busy}>
          {form.busy ? t('setup.saving') : t('setup.submit')}
          <KeyCap>Enter</KeyCap>
        </button>
        <HelpLine />
      </form>
    </main>
  )
}
