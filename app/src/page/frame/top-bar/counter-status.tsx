/** The till and the pharmacist on duty, in the top bar. */
import type { ReactNode } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { type Duty, dutyConfirmDue } from '../../dialogs/duty/duty.ts'
import { useClock } from '../../kit/formats/clock.ts'
import { TIME_ZONE } from '../../kit/formats/country.ts'
import { formatTime } from '../../kit/formats/days.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import type { Till } from '../counter.ts'
import './counter-status.css'

interface BarStatusProps {
  label: string
  main: string
  hint: string
  /** Without it the status only shows. */
  onPress?: (() => void) | undefined
  children: ReactNode
}

const BarStatus = ({ label, main, hint, onPress, children }: BarStatusProps) => {
  const said = `${label}: ${main}. ${hint}`
  return onPress ? (
    <button type="button" className="bar-button bar-status" title={said} aria-label={said} onClick={onPress}>
      {children}
    </button>
  ) : (
    <span className="bar-button bar-status" title={said} role="img" aria-label={said}>
      {children}
    </span>
  )
}

const tillTexts = (till: Till): { main: string; hint: string } => {
  if (!till) return { main: t('till.statusClosed'), hint: t('till.statusClosedHint') }
  if (till.handoverDue) {
    return { main: t('till.statusHandover', { name: till.openedByName }), hint: t('till.statusHandoverHint') }
  }
  const time = formatTime(till.openedAt, TIME_ZONE)
  return { main: t('till.statusOpen'), hint: t('till.statusOpenSince', { time }) }
}

export const TillStatus = ({ till, onPress }: { till: Till; onPress?: (() => void) | undefined }) => {
  const { main, hint } = tillTexts(till)
  return (
    <BarStatus label={t('till.statusLabel')} {...{ main, hint, onPress }}>
      <i className="till-mark" data-open={till !== null || undefined} />
      <b>{main}</b>
    </BarStatus>
  )
}

const dutyTexts = (duty: Duty, now: number): { main: string; hint: string; alert?: boolean } => {
  if (!duty) return { main: t('duty.statusNone'), hint: t('duty.statusNoneHint') }
  const main = duty.name
  if (duty.registration?.state === 'expired') return { main, hint: t('duty.statusExpired'), alert: true }
  if (dutyConfirmDue(duty, now)) return { main, hint: t('duty.statusDue'), alert: true }
  return { main, hint: t('duty.statusSince', { time: formatTime(duty.startedAt, TIME_ZONE) }) }
}

export const DutyStatus = ({ duty, onPress }: { duty: Duty; onPress?: (() => void) | undefined }) => {
  const { main, hint, alert = false } = dutyTexts(duty, useClock())
  return (
    <BarStatus label={t('duty.statusLabel')} {...{ main, hint, onPress }}>
      <Icon name={duty ? 'pharmacist' : 'pharmacistOff'} />
      {alert && <Icon name="alert" size={14} />}
      <span className="session-name">
        <b>{main}</b> <span>{hint}</span>
      </span>
    </BarStatus>
  )
}
