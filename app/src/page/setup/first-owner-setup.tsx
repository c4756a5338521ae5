import { type SyntheticEvent, useId, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { OwnerToSetUp } from '../../shared/device-setup.ts'
import { t } from '../../shared/texts/index.ts'
import { errorCodeOf, writerClient } from '../clients/writer-client.ts'
import { errorMessage } from '../formats/labels.ts'
import { Field } from '../inputs/field.tsx'
import { focusFirstInvalid } from '../inputs/focus.ts'
import { KeyCap } from '../inputs/key-cap.tsx'
import { ErrorLine } from '../inputs/notice.tsx'
import { PIN_MIN_DIGITS, pinDigits } from '../inputs/pin.ts'
import { HelpLine } from './help-line.tsx'
import { OwnerVerify } from './owner-verify.tsx'

interface Problem {
  field: 'name' | 'pin' | 'again'
  text: string
}

interface FirstOwnerSetupProps {
  /** From signing up, on a registered PC; on a PC without the cloud the first Owner types their name. */
  owner: OwnerToSetUp | null
  onSignedIn: () => void
}

/** The pharmacy has nobody yet: its first Owner chooses a PIN, and is signed in with it. */
export const FirstOwnerSetup = ({ owner, onSignedIn }: FirstOwnerSetupProps) => {
  const helpId = useId()
  const form = useRef<HTMLFormElement>(null)
  const [toVerify, setToVerify] = useState(owner?.signInFirst ?? false)
  const [name, setName] = useState(owner?.name ?? '')
  const [pin, setPin] = useState('')
  const [again, setAgain] = useState('')
  const [problem, setProblem] = useState<Problem | null>(null)
  const [busy, setBusy] = useState(false)

  const problemBeforeSending = (): Problem | null => {
    if (name.trim() === '') return { field: 'name', text: t('setup.nameNeeded') }
    if (pin.length < PIN_MIN_DIGITS) return { field: 'pin', text: t('error.invalidPin') }
    return pin === again ? null : { field: 'again', text: t('setup.mismatch') }
  }

  const refuse = (found: Problem) => {
    flushSync(() => {
      setProblem(found)
      setBusy(false)
    })
    if (form.current) focusFirstInvalid(form.current)
  }

  const submit = async (event: SyntheticEvent) => {
    event.preventDefault()
    if (busy) return
    const found = problemBeforeSending()
    if (found) return refuse(found)
    setBusy(true)
    try {
      await writerClient.execute({ type: 'setUpFirstOwner', name, pin })
      onSignedIn()
    } catch (error) {
      const code = errorCodeOf(error)
      refuse({
        field: code === 'invalidStaffMember' ? 'name' : 'pin',
        text: errorMessage(code, 'error.staffOther'),
      })
    }
  }

  const typing = (take: (text: string) => void) => (text: string) => {
    take(text)
    setProblem(null)
  }

  if (owner && toVerify) return <OwnerVerify name={owner.name} onVerified={() => setToVerify(false)} />

  const pinBox = { type: 'password', inputMode: 'numeric' } as const
  return (
    <main className="centred">
      <form className="card" ref={form} noValidate onSubmit={event => void submit(event)}>
        <h1>{owner ? t('setup.ownerPinTitle') : t('setup.title')}</h1>
        <p className="intro">{owner ? t('setup.ownerPinIntro', { name: owner.name }) : t('setup.intro')}</p>
        {!owner && (
          <Field
            label={t('setup.name')}
            autoFocus
            value={name}
            invalid={problem?.field === 'name'}
            onChange={typing(setName)}
          />
        )}
        <div className="side-by-side">
          <Field
            label={t('setup.pin')}
            {...pinBox}
            autoFocus={owner !== null}
            value={pin}
            invalid={problem?.field === 'pin'}
            aria-describedby={helpId}
            onChange={typing(text => setPin(pinDigits(text)))}
          />
          <Field
            label={t('setup.confirm')}
            {...pinBox}
            value={again}
            invalid={problem?.field === 'again'}
            onChange={typing(text => setAgain(pinDigits(text)))}
          />
        </div>
        <div>
          <p className="help" id={helpId}>
            {t('setup.pinHelp')}
          </p>
          <ErrorLine>{problem?.text ?? null}</ErrorLine>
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
