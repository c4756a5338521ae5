import { isWeakPin } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { errorCodeOf, writerClient } from '../../kit/clients/writer-client.ts'
import { errorMessage } from '../../kit/formats/labels.ts'
import { PinPad } from '../../kit/inputs/pin-pad.tsx'
import { useKeyHold } from '../../kit/keys/use-key-hold.ts'
import { PanelPerson } from './panel-person.tsx'

type Step = { kind: 'new'; error: string | null } | { kind: 'confirm' | 'saving'; first: string }

interface PinChangeProps {
  name: string
  role: string
  onChanged: () => void
  /** Signs out: nobody works with a PIN that somebody else knows. */
  onGivenUp: () => void
}

/** The person signed in with a PIN that was given to them, and chooses their own: typed twice, to be sure of it. */
export const PinChange = ({ name, role, onChanged, onGivenUp }: PinChangeProps) => {
  const [step, setStep] = useState<Step>({ kind: 'new', error: null })
  const [pin, setPin] = useState('')
  const choosing = step.kind === 'new'
  const keyHold = useKeyHold()

  const goTo = (next: Step) => {
    setPin('')
    setStep(next)
  }

  const submit = () => {
    if (step.kind === 'saving') return
    if (step.kind === 'new') {
      return goTo(isWeakPin(pin) ? { kind: 'new', error: t('error.weakPin') } : { kind: 'confirm', first: pin })
    }
    if (pin !== step.first) return goTo({ kind: 'new', error: t('change.mismatch') })
    setStep({ kind: 'saving', first: step.first })
    void keyHold.whileAsking(() =>
      writerClient.execute({ type: 'changePin', newPin: pin }).then(
        () => onChanged,
        error => () => goTo({ kind: 'new', error: errorMessage(errorCodeOf(error), 'signin.failed') }),
      ),
    )
  }

  return (
    <>
      <PanelPerson name={name} role={role} />
      <h2>{choosing ? t('change.title') : t('change.confirmTitle')}</h2>
      <div className="pin-change-words">
        <p>{choosing ? t('change.intro', { name: name.trim().split(/\s+/)[0] ?? '' }) : t('change.confirmIntro')}</p>
        {choosing && <p className="help">{t('change.rules')}</p>}
      </div>
      <PinPad
        id="new-pin"
        label={choosing ? t('change.newPinLabel') : t('change.confirmLabel')}
        value={pin}
        onChange={typed => {
          setPin(typed)
          if (choosing) setStep({ kind: 'new', error: null })
        }}
        onSubmit={submit}
        onCancel={() => {
          if (step.kind !== 'saving') onGivenUp()
        }}
        submitLabel={choosing ? t('change.next') : t('change.save')}
        busy={step.kind === 'saving'}
        error={choosing ? step.error : null}
        hint={t('change.keys')}
      />
    </>
  )
}
