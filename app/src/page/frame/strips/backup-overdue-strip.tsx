import type { BackupStatus } from '../../../shared/backups.ts'
import { t } from '../../../shared/texts/index.ts'
import { useBackupActions } from '../../dialogs/backup/backup-actions.tsx'
import { backupHideKey, backupTitles } from '../../dialogs/backup/backup-words.ts'
import { StatusStrip, useStripHide } from './status-strip.tsx'
import { useHeld } from './use-held.ts'

interface BackupOverdueStripProps {
  status: BackupStatus
  hold: boolean
  /** Called when the state of the backup may have changed. */
  onChanged: () => void
}

/** Warns that the online backup is overdue. The strip can be hidden until tomorrow. */
export const BackupOverdueStrip = ({ status: latest, hold, onChanged }: BackupOverdueStripProps) => {
  const status = useHeld(latest, hold)
  const { hidden, hide } = useStripHide(backupHideKey(status))
  return status.overdue && !hidden && <OverdueNow {...{ status, onChanged }} onHide={hide} />
}

interface OverdueNowProps extends Omit<BackupOverdueStripProps, 'hold'> {
  onHide: (() => void) | undefined
}

const OverdueNow = ({ status, onChanged, onHide }: OverdueNowProps) => {
  const { said, failed, buttons } = useBackupActions(status, onChanged, 'plain')
  return (
    <StatusStrip
      icon="cloudUp"
      look="warning"
      title={backupTitles(status).title}
      text={
        <>
          <span className="backup-hint">{t('backup.overdueHint')}</span>{' '}
          <span className={failed ? 'backup-outcome warning' : 'backup-outcome'}>{said}</span>
        </>
      }
      close={onHide && { label: t('strip.hideUntilTomorrow'), onClose: onHide }}
    >
      {buttons}
    </StatusStrip>
  )
}
