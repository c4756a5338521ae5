import { MAX_REASON_NOTE_LENGTH, needsNote, type ProtectedActionKind } from '@corvessa/domain-core/rules'
import { type RefObject, useLayoutEffect } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { Field } from '../../kit/inputs/field.tsx'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import { ErrorLine } from '../../kit/inputs/notice.tsx'
import { reasonText } from '../../words/approvals.ts'
import { StepHead } from './step-head.tsx'

interface ReasonStepProps {
  kind: ProtectedActionKind
  reasons: readonly string[]
  reason: string | null
  note: string
  complete: boolean
  /** The reason that was chosen, or the first. */
  current: RefObject<HTMLInputElement | null>
  noteField: RefObject<HTMLInputElement | null>
  problem: string | null
  onReason: (reason: string) => void
  onNote: (note: string) => void
  onNext: () => void
}

export const ReasonStep = ({
  kind,
  reasons,
  reason,
  note,
  complete,
  current,
  noteField,
  problem,
  onReason,
  onNote,
  onNext,
}: ReasonStepProps) => {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the focus goes to the reason that is chosen now
  useLayoutEffect(() => {
    if (!noteField.current?.matches(':focus')) current.current?.focus()
    // On a small screen the chosen reason may be out of sight.
    current.current?.closest('label')?.scrollIntoView({ block: 'nearest' })
  }, [current, noteField, reason])
  const other = needsNote(reason)

  return (
    <>
      <div className="side-body step">
        <StepHead step={1} title={t('approval.reasonTitle')} intro={t('approval.reasonIntro')} />
        <div className="list reasons" role="radiogroup" aria-label={t('approval.reasonTitle')}>
          {reasons.map((one, place) => (
            <label key={one} className="row row-tall">
              <input
                ref={one === (reason ?? reasons[0]) ? current : undefined}
                type="radio"
                name="reason"
                checked={one === reason}
                onChange={() => onReason(one)}
              />
              <KeyCap>{String(place + 1)}</KeyCap>
              <span>{reasonText(kind, one)}</span>
            </label>
          ))}
        </div>
        <Field
          ref={noteField}
          label={other ? t('approval.noteLabelOther') : t('approval.noteLabel')}
          placeholder={t('approval.notePlaceholder')}
          maxLength={MAX_REASON_NOTE_LENGTH}
          required={other}
          value={note}
          onChange={onNote}
        />
        <ErrorLine>{problem}</ErrorLine>
      </div>
      <footer className="side-foot">
        <button type="button" className="button button-go" disabled={!complete} onClick={onNext}>
          {t('approval.next')}
          <KeyCap>Enter</KeyCap>
        </button>
      </footer>
    </>
  )
}
