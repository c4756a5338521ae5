import { isLockedOut } from '@corvessa/domain-core/rules'
import { t } from '../../../shared/texts/index.ts'
import type { RowOf } from '../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../kit/formats/country.ts'
import { formatTime } from '../../kit/formats/days.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../kit/inputs/notice.tsx'
import { initialsOf, roleLine } from '../../words/people.ts'
import { useSelectedFocus } from './person-key.ts'
import { StepHead } from './step-head.tsx'

export type Approver = RowOf<'approvers'>

interface ApproverStepProps {
  /** Null until the approvers are read. */
  approvers: readonly Approver[] | null
  /** The approvers couldn't be read. */
  failed: boolean
  selected: Approver | null
  requesterId: string
  now: number
  onChoose: (approver: Approver) => void
  onReadAgain: () => void
}

export const ApproverStep = (props: ApproverStepProps) => {
  const { approvers, failed, selected, requesterId, now, onChoose, onReadAgain } = props
  const selectedId = selected?.staffMemberId
  const list = useSelectedFocus(selected)

  return (
    <div className="side-body step">
      <StepHead step={2} title={t('approval.approverTitle')} intro={t('approval.approverIntro')} />
      {failed && (
        <>
          <ErrorLine>{t('list.failed')}</ErrorLine>
          {/* biome-ignore lint/a11y/noAutofocus: it is all that can be done here */}
          <button type="button" className="button approvers-retry" autoFocus onClick={onReadAgain}>
            {t('list.retry')}
          </button>
        </>
      )}
      {approvers?.length === 0 && (
        <p className="warning approvers-none">
          <Icon name="alert" />
          {t('approval.approversNone')}
        </p>
      )}
      {approvers && approvers.length > 0 && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see
        <div ref={list} className="list approvers" role="group" tabIndex={-1} aria-label={t('approval.approverTitle')}>
          {approvers.map(approver => {
            const { staffMemberId, name, owner, roleNames, lockedUntil } = approver
            const locked = isLockedOut(lockedUntil, now)
            return (
              <button
                key={staffMemberId}
                type="button"
                className="row row-tall"
                aria-pressed={staffMemberId === selectedId}
                disabled={locked}
                onClick={() => onChoose(approver)}
              >
                <span className="avatar" aria-hidden="true">
                  {initialsOf(name)}
                </span>
                <span className="two-lines">
                  <b>{name}</b>
                  <span className="help">{roleLine(owner, roleNames)}</span>
                </span>
                {locked ? (
                  <span className="warning approver-note">
                    <Icon name="lock" size={14} />
                    {t('approval.lockedUntil', { time: formatTime(lockedUntil, TIME_ZONE) })}
                  </span>
                ) : (
                  staffMemberId === requesterId && <span className="tag">{t('approval.you')}</span>
                )}
              </button>
            )
          })}
        </div>
      )}
      <p className="key-hint">
        <Icon name="keyboard" />
        {t('approval.approversHint')}
      </p>
    </div>
  )
}
