import { useId, useLayoutEffect, useRef, useState } from 'react'
import type { BackupStatus } from '../../../shared/backups.ts'
import { t } from '../../../shared/texts/index.ts'
import { ModalDialog } from '../../kit/inputs/dialogs.tsx'
import { Icon } from '../../kit/inputs/icon.tsx'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import { useSeveralPcs } from '../../kit/reads/pcs-list.ts'
import { useBackupActions } from './backup-actions.tsx'
import { BACKUP_ICONS } from './backup-status-button.tsx'
import { backupCountText, backupStateOf, backupTitles, lastBackedUpLine, lastCheckedText } from './backup-words.ts'
import './backup.css'

interface BackupDrawerProps {
  status: BackupStatus
  /** An Owner or a manager. */
  mayAct: boolean
  /** Left out for people who may not read what was recorded since the last backup. */
  onSeeSince?: (() => void) | undefined
  /** Called when the state of the backup may have changed. */
  onChanged: () => void
  onClose: () => void
}

/** Shows how far this PC's records are backed up online. An Owner or a manager can try again, or save a backup as a file. */
export const BackupDrawer = ({ status, mayAct, onSeeSince, onChanged, onClose }: BackupDrawerProps) => {
  const id = useId()
  const close = useRef<HTMLButtonElement>(null)
  const severalPcs = useSeveralPcs('backup')
  const { said, failed, buttons } = useBackupActions(status, onChanged, 'nextStep')
  const state = backupStateOf(status)
  const [openedDone] = useState(state === 'done')

  // Once everything is backed up the button "Try to connect" disappears. It may have had the focus.
  useLayoutEffect(() => {
    if (document.activeElement === document.body) close.current?.focus()
  })

  const intro = () => {
    if (state === 'done') return t('backup.doneHint')
    if (status.retired) return t('backup.retiredHint')
    if (!mayAct) return t('backup.askOwner')
    if (state === 'overdue') return t('backup.overdueHint')
    return t(severalPcs ? 'backup.waitingHint' : 'backup.waitingHintAlone')
  }

  return (
    <ModalDialog
      className={openedDone ? 'dialog backup' : 'dialog backup backup-waits'}
      labelledBy={`${id}-title`}
      describedBy={`${id}-intro`}
      initialFocus={close}
      onKey={event => {
        if (event.key === 'Escape') onClose()
      }}
      onBackdropClick={onClose}
    >
      <header className="dialog-head">
        <span className={state === 'overdue' ? 'badge-round badge-warn' : 'badge-round'}>
          <Icon name={BACKUP_ICONS[state]} size={24} />
        </span>
        <h2 id={`${id}-title`}>{backupTitles(status).title}</h2>
        <p id={`${id}-intro`}>{intro()}</p>
      </header>
      <div className="backup-facts">
        <p>{lastBackedUpLine(status)}</p>
        <p>{backupCountText(status)}</p>
        {onSeeSince && (
          <button type="button" className="button button-quiet" onClick={onSeeSince}>
            <Icon name="history" />
            {t('backup.seeSince')}
          </button>
        )}
        <p className={mayAct ? 'backup-checked' : undefined}>{lastCheckedText(status)}</p>
      </div>
      {mayAct && (
        <p className={failed ? 'backup-said warning' : 'backup-said'} role="status">
          {said}
        </p>
      )}
      <footer className="dialog-actions">
        <button ref={close} type="button" className="button" onClick={onClose}>
          {t('backup.close')}
          <KeyCap>Esc</KeyCap>
        </button>
        {mayAct && buttons}
      </footer>
    </ModalDialog>
  )
}
