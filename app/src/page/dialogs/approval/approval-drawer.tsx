import { needsNote, PROTECTED_ACTIONS, type ProtectedAction } from '@corvessa/domain-core/rules'
import { type ReactNode, useRef, useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { errorCodeOf, writerClient } from '../../kit/clients/writer-client.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import { PinPad } from '../../kit/inputs/pin-pad.tsx'
import { refuseForm, useSending } from '../../kit/inputs/sending.ts'
import { SideDrawer } from '../../kit/inputs/side-drawer.tsx'
import { cycleIndex } from '../../kit/keys/cycle-index.ts'
import { isWritten } from '../../kit/keys/text-fields.ts'
import { useKeyHold } from '../../kit/keys/use-key-hold.ts'
import { useRefusedScan } from '../../kit/keys/use-refused-scan.ts'
import { approvalPinProblemText, reasonWithNote } from '../../words/approvals.ts'
import { type Approver, ApproverStep } from './approver-step.tsx'
import { useApprovers } from './approvers.ts'
import { personKey, selectedPerson } from './person-key.ts'
import { ReasonStep } from './reason-step.tsx'
import { StepHead } from './step-head.tsx'
import './approval.css'

interface ApprovalDrawerProps<Done> {
  action: ProtectedAction
  title: string
  /** The facts of the action. The approver reads them from behind the person who asks. */
  summary: readonly { label: string; value: ReactNode; lead?: boolean }[]
  confirmLabel: string
  requester: { staffMemberId: string; name: string }
  reasons?: readonly string[]
  /** The steps that it belongs to, for `marks`: where nothing new has to be read after it, Enter goes on at once. */
  steps?: string
  /** What to say when the writer refuses the action, by the refusal's code, where there is a better word for it here. */
  sentences?: Readonly<Record<string, string>>
  /** Does the approved action. When that fails, the drawer says why, and stays. */
  onApproved: (approvalId: string) => Promise<Done>
  /** Closes the drawer. `done` is the answer of `onApproved`. */
  onDone: (done: Done) => void
  onCancel: () => void
}

/** One person asks for a protected action and gives the reason; another approves it with their own PIN. */
export const ApprovalDrawer = <Done,>({
  action,
  title,
  summary,
  confirmLabel,
  requester,
  reasons = PROTECTED_ACTIONS[action.kind].reasons,
  steps = 'form',
  sentences = {},
  onApproved,
  onDone,
  onCancel,
}: ApprovalDrawerProps<Done>) => {
  const currentReason = useRef<HTMLInputElement>(null)
  const noteField = useRef<HTMLInputElement>(null)
  const [step, setStep] = useState<'reason' | 'approver' | 'pin'>('reason')
  const [reason, setReason] = useState(reasons.length === 1 ? (reasons[0] ?? null) : null)
  const [note, setNote] = useState('')
  const [picked, pick] = useState<string | null>(null)
  const [pin, setPin] = useState('')
  const { approvers, failed, available, now, lock, readAgain } = useApprovers(action.kind)
  const { busy, problem, say, send } = useSending({
    otherProblem: 'approval.other',
    onRefused: () => setPin(''),
  })

  const keyHold = useKeyHold()
  useRefusedScan(() => say(t('scan.notForThisBox')))

  const said = note.trim()
  /**
   * Digits alone are no reason: they may be a PIN that was typed too soon. Beside a chosen reason they may be an invoice
   * number.
   */
  const inWords = /\D/.test(said)
  const complete = reason !== null && (!needsNote(reason) || inWords)
  const approver = approvers?.find(({ staffMemberId }) => staffMemberId === picked)
  const selected = selectedPerson(available, picked, requester.staffMemberId)

  const goTo = (next: typeof step) => {
    say(null)
    setStep(next)
  }

  const back = () => {
    if (busy) return
    if (step === 'reason') onCancel()
    else goTo(step === 'pin' ? 'approver' : 'reason')
  }

  const chooseReason = (chosen: string) => {
    say(null)
    setReason(chosen)
    if (needsNote(chosen)) noteField.current?.focus()
  }

  const next = () => {
    if (complete) return goTo('approver')
    const missing = reason === null ? currentReason : noteField
    missing.current?.focus()
    missing.current?.select()
  }

  const choose = ({ staffMemberId }: Approver, firstDigit = '') => {
    pick(staffMemberId)
    setPin(firstDigit)
    goTo('pin')
  }

  const refuseInItsWords = (error: unknown): never => {
    const sentence = sentences[errorCodeOf(error)]
    if (sentence) refuseForm(sentence)
    throw error
  }

  const submit = () => {
    if (!approver || reason === null) return
    const { staffMemberId: approverId, name } = approver
    const approve = async (): Promise<Done> => {
      const answer = await writerClient.execute({
        type: 'approveProtectedAction',
        action,
        approverId,
        pin,
        reason,
        // A note is kept, and shown to many: the approver's PIN may have been typed into it, too soon.
        ...(said && said !== pin && { note: said }),
      })
      if (answer.outcome === 'approved') return onApproved(answer.approvalId)
      if (answer.outcome === 'lockedOut') lock(approverId, answer.lockedUntil)
      return refuseForm(approvalPinProblemText(answer, name))
    }
    send(() => approve().catch(refuseInItsWords), onDone)
  }

  /** Answers whether the key was one for the list of reasons. Any other letter goes into the note. */
  const reasonKey = (event: KeyboardEvent): boolean => {
    if (event.key === 'Enter') next()
    else if (event.target === noteField.current) return false
    else if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      const at = Math.max(0, reasons.indexOf(reason ?? ''))
      const chosen = reasons[cycleIndex(at, reasons.length, event.key === 'ArrowDown')]
      if (chosen !== undefined) chooseReason(chosen)
    } else if (!isWritten(event) || event.key === ' ') return false
    else {
      const chosen = /^[1-9]$/.test(event.key) ? reasons[Number(event.key) - 1] : undefined
      if (chosen === undefined) noteField.current?.focus()
      else keyHold.unlessScanned(() => chooseReason(chosen))
      return chosen !== undefined
    }
    return true
  }

  const onKey = (event: KeyboardEvent) => {
    // The PIN pad has its own keys.
    if (step === 'pin' || event.ctrlKey || event.altKey || event.metaKey) return
    if (event.key === 'Escape') return back()
    // Enter presses the button that has the focus.
    if (event.key === 'Enter' && event.target instanceof HTMLElement && event.target.matches('button:not(.row)')) return
    if (step === 'reason' ? reasonKey(event) : personKey(event, available, selected, pick, choose))
      event.preventDefault()
  }

  return (
    <SideDrawer
      icon="lock"
      title={title}
      backLabel={step === 'reason' ? t('approval.cancel') : t('approval.back')}
      busy={busy}
      onBack={back}
      onKey={onKey}
      initialFocus={currentReason}
      steps={steps}
    >
      <section className="side-ground asked">
        <dl className="facts">
          {summary.map(({ label, value, lead }) => (
            <div key={label} className={lead ? 'lead' : undefined}>
              <dt>{label}</dt>
              <dd>{value}</dd>
            </div>
          ))}
          <div>
            <dt>{t('approval.askedBy')}</dt>
            <dd>{requester.name}</dd>
          </div>
          {step !== 'reason' && (
            <div>
              <dt>{t('approval.reasonChosen')}</dt>
              <dd>
                <ReasonChip
                  text={reasonWithNote(action.kind, reason, inWords ? said : null)}
                  disabled={busy}
                  onPress={() => goTo('reason')}
                />
              </dd>
            </div>
          )}
        </dl>
        <p className="key-hint">
          <Icon name="alert" />
          {t('approval.recorded')}
        </p>
      </section>
      <section className="side-paper">
        {step === 'reason' && (
          <ReasonStep
            {...{ reasons, reason, note, complete, noteField, problem }}
            kind={action.kind}
            current={currentReason}
            onReason={chooseReason}
            onNote={typed => {
              setNote(typed)
              say(null)
            }}
            onNext={next}
          />
        )}
        {step === 'approver' && (
          <ApproverStep
            {...{ approvers, failed, selected, now }}
            requesterId={requester.staffMemberId}
            onChoose={choose}
            onReadAgain={readAgain}
          />
        )}
        {step === 'pin' && approver && (
          <div className="side-body step">
            <StepHead step={3} title={t('approval.pinTitle', { name: approver.name })} />
            <PinPad
              id="approval-pin"
              label={t('approval.pinLabel', { name: approver.name })}
              value={pin}
              onChange={typed => {
                setPin(typed)
                say(null)
              }}
              onSubmit={submit}
              onCancel={back}
              submitLabel={busy ? t('approval.working') : confirmLabel}
              wideSubmit
              busy={busy}
              error={problem}
              hint={t('approval.pinHint')}
            />
          </div>
        )}
      </section>
    </SideDrawer>
  )
}

const ReasonChip = ({ text, disabled, onPress }: { text: string; disabled: boolean; onPress: () => void }) => (
  <button
    type="button"
    className="chip chip-wrap"
    aria-label={`${t('approval.changeReason')}: ${text}`}
    disabled={disabled}
    onClick={onPress}
  >
    {text}
    <Icon name="pencil" size={16} />
  </button>
)
