import { useLayoutEffect, useRef } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { TIME_ZONE } from '../../kit/formats/country.ts'
import { formatTime } from '../../kit/formats/days.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import { useWindowKeys } from '../../kit/keys/use-window-keys.ts'
import { countdownText } from '../../words/people.ts'

interface LockoutPanelProps {
  name: string
  until: number
  now: number
  onBack: () => void
}

/** Shown after too many wrong PINs: when the person can try again, and who can help before that. */
export const LockoutPanel = ({ name, until, now, onBack }: LockoutPanelProps) => {
  // `now` is in whole seconds. Unless `until` is too, a lock of five minutes begins at 5:01.
  const untilSecond = until - (until % 1000)
  const back = useRef<HTMLButtonElement>(null)
  useLayoutEffect(() => back.current?.focus(), [])

  useWindowKeys(event => {
    if (event.key !== 'Escape') return
    event.preventDefault()
    onBack()
  })

  return (
    <div className="lockout">
      <div role="alert">
        <span className="badge-round badge-warn">
          <Icon name="lock" size={24} />
        </span>
        <h2>{t('signin.lockedTitle')}</h2>
        <p>{t('signin.lockedBody', { name, time: formatTime(until, TIME_ZONE) })}</p>
      </div>
      {/* Outside the alert, or a screen reader would read it out every second. */}
      <p className="lockout-countdown figures">
        {t('signin.lockedCountdown', { time: countdownText(untilSecond, now) })}
      </p>
      <p className="help">{t('signin.lockedHelp')}</p>
      <button ref={back} type="button" className="button" onClick={onBack}>
        {t('signin.back')}
        <KeyCap>Esc</KeyCap>
      </button>
    </div>
  )
}
