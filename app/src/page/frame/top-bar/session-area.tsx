import type { BackupStatus } from '../../../shared/backups.ts'
import { t } from '../../../shared/texts/index.ts'
import { BackupStatusButton } from '../../dialogs/backup/backup-status-button.tsx'
import { keepFocusInScreen } from '../../kit/inputs/focus.ts'
import { mayOpenScreen } from '../../screens/navigation.ts'
import type { Session } from '../../screens/session.ts'
import { initialsOf, roleLine } from '../../words/people.ts'
import type { Counter } from '../counter.ts'
import { DutyStatus, TillStatus } from './counter-status.tsx'
import './session-area.css'

interface SessionAreaProps {
  session: Session
  backup: BackupStatus
  counter: Counter
  onBackup: () => void
  onTill: () => void
  onDuty: () => void
  onSwitch: () => void
}

/** The end of the top bar: the backup, the till, the pharmacist on duty, and the person who is signed in. */
export const SessionArea = ({ session, backup, counter, onBackup, onTill, onDuty, onSwitch }: SessionAreaProps) => {
  const { till, duty } = counter
  const sells = mayOpenScreen('sale', session)
  const role = roleLine(session.owner, session.roleNames)
  return (
    <section className="session" aria-label={t('session.label')} onMouseDown={keepFocusInScreen}>
      {backup.registered && <BackupStatusButton status={backup} onPress={onBackup} />}
      {sells && till.state !== 'reading' && <TillStatus till={till.value} onPress={onTill} />}
      {sells && duty.value && <DutyStatus duty={duty.value.pharmacist} onPress={onDuty} />}
      <div className="session-person" title={role ? `${session.name}, ${role}` : session.name}>
        <span className="avatar" aria-hidden="true">
          {initialsOf(session.name)}
        </span>
        <span className="session-name">
          <b>{session.name}</b>
          <span>{role}</span>
        </span>
      </div>
      <button type="button" className="bar-button" title={t('session.switch')} onClick={onSwitch}>
        {t('session.switch')}
      </button>
    </section>
  )
}
