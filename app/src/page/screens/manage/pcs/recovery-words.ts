/** Sentences on how bringing records back is going, or ended. */
import type { RecoveryStatus } from '../../../../shared/backups.ts'
import { t } from '../../../../shared/texts/index.ts'
import { formatCount } from '../../../kit/formats/days.ts'

/**
 * What the page shows as one line. `done` is set for a good outcome, and is left out otherwise
 * instead of being false.
 */
export interface RecoveryNotice {
  text: string
  done?: true
}

type Done = Extract<RecoveryStatus, { state: 'done' }>

/**
 * A phrase to be put into other sentences as `from`. The PC counts only for a drive, and a drive
 * whose PC is null gets the general wording.
 */
const sourceText = ({ source, pc }: Done): string => {
  if (source === 'backup') return t('recovery.from.backup')
  return pc === null
    ? t('recovery.from.disk')
    : t('recovery.from.pcDisk', { name: t('settings.mainPc.pc', { name: pc }) })
}

/**
 * One change has a sentence of its own. What was already here is added as a second sentence: added
 * 3 and held 2 give “3 changes brought back …” and “2 were already here.”
 */
const addedText = (status: Done): string => {
  const { added, held } = status
  const from = sourceText(status)
  const text = added === 1 ? t('recovery.addedOne', { from }) : t('recovery.added', { count: formatCount(added), from })
  return held > 0 ? `${text} ${t('recovery.held', { count: formatCount(held) })}` : text
}

/**
 * The order is fixed: what couldn't be read, what was brought back, what is from unknown PCs, what
 * was refused. A status that is neither refused nor done gives an empty list.
 */
export const recoveryNotices = (status: RecoveryStatus): RecoveryNotice[] => {
  if (status.state === 'refused') {
    const { source, reason } = status
    // Just the unreadable drive has a text apart. Any other refusal builds its key from the
    // reason, so a new reason needs a text under `recovery.refused.` too.
    const isBadDisk = source === 'disk' && reason === 'unreadable'
    return [{ text: t(isBadDisk ? 'recovery.refused.unreadableDisk' : `recovery.refused.${reason}`) }]
  }
  if (status.state !== 'done') return []
  const { source, partly, added, held, unknown, refused } = status
  const from = sourceText(status)
  const notices: RecoveryNotice[] = []
  if (partly)
    notices.push({ text: source === 'disk' ? t('recovery.partlyDisk', { from }) : t('recovery.partlyBackup') })
  if (added > 0) notices.push({ text: addedText(status), done: true })
  // "All" only where nothing was left out.
  else if (!partly && unknown === 0 && refused === 0) {
    // A count of 1,200 held and nothing else gets this line. With 5 held and a backup read in
    // part, the notice about the unread part stands alone.
    notices.push({ text: t('recovery.nothingNew', { from, count: formatCount(held) }), done: true })
  }
  if (unknown > 0) {
    notices.push({
      text: unknown === 1 ? t('recovery.unknownOne') : t('recovery.unknown', { count: formatCount(unknown) }),
    })
  }
  if (refused > 0) {
    notices.push({
      text: refused === 1 ? t('recovery.keptOutOne') : t('recovery.keptOut', { count: formatCount(refused) }),
    })
  }
  return notices
}

export const recoveryProgressText = ({ read, total }: Extract<RecoveryStatus, { state: 'reading' }>): string =>
  total === null
    ? t('recovery.progressNoTotal', { read: formatCount(read) })
    : t('recovery.progress', { read: formatCount(read), total: formatCount(total) })
