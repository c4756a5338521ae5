import { type RefObject, useLayoutEffect } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import type { Duty } from './duty.ts'

export const DUTY_ACTIONS = ['duty.stillOnDuty', 'duty.handover', 'duty.markOff'] as const
export type DutyAction = (typeof DUTY_ACTIONS)[number]

interface DutyActionsProps {
  duty: NonNullable<Duty>
  busy: boolean
  first: RefObject<HTMLButtonElement | null>
  onAct: (action: DutyAction) => void
}

/** What the pharmacist on duty can do: say that they are still there, hand over, or go off duty. */
export const DutyActions = ({ duty: { name, confirmDue }, busy, first, onAct }: DutyActionsProps) => {
  useLayoutEffect(() => first.current?.focus(), [first])
  return (
    <div className="list reasons">
      {DUTY_ACTIONS.map((action, place) => (
        <button
          key={action}
          ref={place === 0 ? first : undefined}
          type="button"
          className="row row-tall"
          aria-pressed={place === 0 && confirmDue}
          disabled={busy}
          onClick={() => onAct(action)}
        >
          <KeyCap>{String(place + 1)}</KeyCap>
          <span>{t(action, { name })}</span>
        </button>
      ))}
    </div>
  )
}
