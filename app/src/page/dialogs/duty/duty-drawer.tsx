import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { useClock } from '../../kit/formats/clock.ts'
import { ErrorLine } from '../../kit/inputs/notice.tsx'
import { PinPad } from '../../kit/inputs/pin-pad.tsx'
import { refuseForm, useSending } from '../../kit/inputs/sending.ts'
import { SideDrawer } from '../../kit/inputs/side-drawer.tsx'
import { useKeyHold } from '../../kit/keys/use-key-hold.ts'
import { ReadPlace } from '../../kit/reads/read-place.tsx'
import { useRead } from '../../kit/reads/use-read.ts'
import { approvalPinProblemText } from '../../words/approvals.ts'
import { personKey, selectedPerson } from '../approval/person-key.ts'
import { type Duty, dutyConfirmDue } from './duty.ts'
import { DUTY_ACTIONS, type DutyAction, DutyActions } from './duty-actions.tsx'
import { DutySummary } from './duty-summary.tsx'
import { availablePharmacists, PharmacistPicker } from './pharmacist-picker.tsx'
import '../approval/approval.css'

interface DutyDrawerProps {
  duty: Duty
  tillOpen: boolean
  now: number
  signedInId: string
  /** Called when another pharmacist may be on duty. */
  onChanged: () => void
  onClose: () => void
}

type Person = { staffMemberId: string; name: string }
type Stage = { kind: 'actions' | 'pick' } | { kind: 'pin'; person: Person; confirms: boolean }

/** The `DutyDrawer` with the time of now, since the duty may have to be confirmed while somebody looks at it. */
export const DutyDialogWithClock = ({ duty, ...props }: Omit<DutyDrawerProps, 'now'>) => {
  const now = useClock()
  return <DutyDrawer {...props} now={now} duty={duty && { ...duty, confirmDue: dutyConfirmDue(duty, now) }} />
}

const READ_NAME_MS = 1000

/**
 * Who is on duty as far as a person can have read it. When another pharmacist took over on another PC, a press means for a
 * moment the one who was named before, and is refused.
 */
const usePharmacistRead = (duty: Duty): Person | null => {
  const [read, setRead] = useState<Person | null>(duty)
  const takeIn = useEffectEvent(() => setRead(duty))
  // biome-ignore lint/correctness/useExhaustiveDependencies: another pharmacist is the reason
  useEffect(() => {
    const timer = setTimeout(takeIn, READ_NAME_MS)
    return () => clearTimeout(timer)
  }, [duty?.staffMemberId])
  return read ?? duty
}

/** Pharmacists go on duty, say that they are still there, and hand over, each with their own PIN. */
const DutyDrawer = ({ duty, tillOpen, now, signedInId, onChanged, onClose }: DutyDrawerProps) => {
  const all = useRead(() => writerClient.query({ type: 'pharmacists' }))
  useKeyHold({ ready: all.state !== 'reading' })
  const keyHold = useKeyHold()
  const [chosen, setStage] = useState<Stage>(() => {
    if (!duty) return { kind: 'pick' }
    return duty.confirmDue ? { kind: 'pin', person: duty, confirms: true } : { kind: 'actions' }
  })
  // The duty can end on another PC while the drawer is open.
  const stage: Stage = chosen.kind === 'actions' && !duty ? { kind: 'pick' } : chosen
  const meant = usePharmacistRead(duty)
  const firstAction = useRef<HTMLButtonElement>(null)
  const pinField = useRef<HTMLInputElement>(null)
  const [initialFocus] = useState(() => (stage.kind === 'pin' ? pinField : firstAction))
  const [ledTo, leadTo] = useState<string | null>(null)
  const [pin, setPin] = useState('')
  const { busy, problem, say, send } = useSending({
    onRefused: () => {
      setPin('')
      // Another PC may have ended the duty, or begun one.
      onChanged()
    },
  })

  const pharmacists = (all.value ?? []).filter(({ staffMemberId }) => staffMemberId !== duty?.staffMemberId)
  const candidates = tillOpen ? availablePharmacists(pharmacists, now) : []
  const selected = selectedPerson(candidates, ledTo, signedInId)

  const goTo = (next: Stage, typed = '') => {
    say(null)
    setPin(typed)
    setStage(next)
  }
  const askPin = (person: Person, typed = '') => goTo({ kind: 'pin', person, confirms: false }, typed)

  const leaves = stage.kind === 'actions' || (stage.kind === 'pick' && !duty)
  const back = () => {
    if (busy) return
    if (stage.kind === 'pin' && !stage.confirms) goTo({ kind: 'pick' })
    else if (leaves || !duty) onClose()
    else goTo({ kind: 'actions' })
  }

  const done = () => {
    onChanged()
    onClose()
  }

  const submit = () => {
    if (stage.kind !== 'pin') return
    const { person, confirms } = stage
    const { staffMemberId, name } = person
    send(async () => {
      const answer = await (confirms
        ? writerClient.execute({ type: 'confirmOnDuty', staffMemberId, pin })
        : writerClient.execute({ type: 'goOnDuty', staffMemberId, pin }))
      if (answer.outcome === 'wrongPin' || answer.outcome === 'lockedOut')
        refuseForm(approvalPinProblemText(answer, name))
    }, done)
  }

  const act = (action: DutyAction) => {
    if (!meant || busy) return
    const { staffMemberId } = meant
    if (action === 'duty.stillOnDuty') goTo({ kind: 'pin', person: meant, confirms: true })
    else if (action === 'duty.handover') goTo({ kind: 'pick' })
    else send(() => writerClient.execute({ type: 'goOffDuty', staffMemberId }), done)
  }

  const onKey = (event: KeyboardEvent) => {
    // The PIN pad has its own keys.
    if (stage.kind === 'pin' || busy || event.ctrlKey || event.altKey || event.metaKey) return
    if (event.key === 'Escape') return back()
    if (event.key === 'Enter' && event.target instanceof HTMLElement && event.target.matches('button:not(.row)')) return
    if (stage.kind === 'pick') {
      if (personKey(event, candidates, selected, leadTo, askPin)) event.preventDefault()
      return
    }
    const action = DUTY_ACTIONS[Number(event.key) - 1]
    if (!action) return
    event.preventDefault()
    keyHold.unlessScanned(() => act(action))
  }

  const title = () => {
    if (!duty) return t('duty.goOnTitle')
    if (stage.kind === 'actions') return t('duty.onDutyTitle')
    return stage.kind === 'pin' && stage.confirms ? t('duty.confirmTitle') : t('duty.handoverTitle')
  }

  return (
    <SideDrawer
      icon="pharmacist"
      title={title()}
      backLabel={t(leaves ? 'duty.close' : 'approval.back')}
      busy={busy}
      onBack={back}
      onKey={onKey}
      initialFocus={initialFocus}
    >
      <DutySummary duty={duty} now={now} />
      <section className="side-paper">
        <div className="side-body step">
          {stage.kind === 'actions' && duty && <DutyActions {...{ duty, busy }} first={firstAction} onAct={act} />}
          {stage.kind === 'pick' && (
            <ReadPlace read={all} autoFocus>
              {() => (
                <PharmacistPicker
                  {...{ pharmacists, selected, tillOpen, now }}
                  title={t(duty ? 'duty.pickTakeOver' : 'duty.pick')}
                  onChoose={askPin}
                />
              )}
            </ReadPlace>
          )}
          {stage.kind === 'pin' ? (
            <>
              <div className="step-head" aria-live="polite">
                <h2>{t(stage.confirms ? 'duty.confirmPinTitle' : 'duty.pinTitle', { name: stage.person.name })}</h2>
              </div>
              <PinPad
                id="duty-pin"
                label={t('approval.pinLabel', { name: stage.person.name })}
                value={pin}
                onChange={typed => {
                  setPin(typed)
                  say(null)
                }}
                onSubmit={submit}
                onCancel={back}
                submitLabel={submitLabel(busy, stage.confirms)}
                busy={busy}
                error={problem}
                hint={t('duty.pinHint')}
                inputRef={pinField}
              />
            </>
          ) : (
            <ErrorLine>{problem}</ErrorLine>
          )}
        </div>
      </section>
    </SideDrawer>
  )
}

const submitLabel = (busy: boolean, confirms: boolean): string => {
  if (busy) return t('approval.working')
  return t(confirms ? 'duty.confirmSubmit' : 'duty.goOnSubmit')
}
