import type { BackupStatus } from '../../../shared/backups.ts'
import { t } from '../../../shared/texts/index.ts'
import { Icon, type IconName } from '../../kit/inputs/icon.tsx'
import { backupStateOf, backupTitles } from './backup-words.ts'
import './backup.css'

export const BACKUP_ICONS = { done: 'cloudCheck', waiting: 'cloudUp', overdue: 'cloudUp' } as const satisfies Record<
  ReturnType<typeof backupStateOf>,
  IconName
>

export const BackupStatusButton = ({ status, onPress }: { status: BackupStatus; onPress: () => void }) => {
  const { title, short } = backupTitles(status)
  const said = `${t('backup.label')}: ${title}`
  return (
    <button
      type="button"
      className="bar-button bar-status backup-status"
      title={said}
      aria-label={said}
      onClick={onPress}
    >
      <span className="backup-mark" data-overdue={status.overdue || undefined}>
        <Icon name={BACKUP_ICONS[backupStateOf(status)]} size={20} />
      </span>
      <span className="backup-short">{short}</span>
    </button>
  )
}
