import { useState } from 'react'
import type { BackupStatus } from '../../../shared/backups.ts'
import { t } from '../../../shared/texts/index.ts'
import { errorCodeOf, writerClient } from '../../kit/clients/writer-client.ts'
import { formatCount } from '../../kit/formats/days.ts'
import { errorMessage } from '../../kit/formats/labels.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import { offersConnect } from './backup-words.ts'
import { type Said, tryToConnect } from './try-to-connect.ts'

/** Saves a backup as a file, and answers what to say. Null when the person chose no place for it. */
const exportBackup = async (): Promise<Said | null> => {
  try {
    const answer = await writerClient.backupExport()
    if (answer.saved) {
      const [sales, count] = [formatCount(answer.sales), formatCount(answer.entries)]
      return { text: t('backup.exported', { sales, count }), failed: false }
    }
    return answer.unchecked ? { text: t('backup.unchecked'), failed: true } : null
  } catch (error) {
    return { text: errorMessage(errorCodeOf(error), 'backup.exportFailed'), failed: true }
  }
}

/**
 * Buttons that try the backup again or save one as a file, and the text that says how that went. `onChanged` is called after
 * each try.
 */
export const useBackupActions = (status: BackupStatus, onChanged: () => void, look: 'plain' | 'nextStep') => {
  const [busy, setBusy] = useState(false)
  const [said, say] = useState<Said | null>(null)

  const act = async (meanwhile: Said | null, work: () => Promise<Said | null>) => {
    if (busy) return
    setBusy(true)
    say(meanwhile)
    say(await work())
    setBusy(false)
    onChanged()
  }

  const connects = offersConnect(status)
  // A disabled button would lose the focus, and somebody may want to press it again by keyboard.
  const button = (go: boolean) => ({
    type: 'button' as const,
    className: go && look === 'nextStep' ? 'button button-go' : 'button',
    'aria-disabled': busy,
  })
  return {
    said: said?.text ?? null,
    failed: said?.failed ?? false,
    buttons: (
      <>
        <button {...button(!connects)} onClick={() => void act(null, exportBackup)}>
          <Icon name="download" />
          {t('backup.export')}
        </button>
        {connects && (
          <button
            {...button(true)}
            onClick={() =>
              void act({ text: t('backup.connecting'), failed: false }, () => tryToConnect(writerClient.backupConnect))
            }
          >
            {t('backup.tryConnect')}
          </button>
        )}
      </>
    ),
  }
}
