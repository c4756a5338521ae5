/*
 * Offers to bring back records from a backup or a disk, and shows how far that has come.
 * `useRecovery` polls the writer for the status, and `RecoverySection` draws it and sends the
 * requests. The work is the writer's, so this side holds only the last status and whether a
 * request is being sent or has failed.
 */
import { useState } from 'react'
import { RECOVERY_IDLE, type RecoverySource, type RecoveryStatus } from '../../../../shared/backups.ts'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { WarningLine } from '../../../kit/inputs/notice.tsx'
import { usePoll } from '../../../kit/reads/use-poll.ts'
import { recoveryNotices, recoveryProgressText } from './recovery-words.ts'

/**
 * Quick enough for the progress bar to move while a recovery runs. Otherwise the status is asked
 * for only every ten seconds.
 */
const READING_POLL_MS = 500
const IDLE_POLL_MS = 10_000

/**
 * `as const` keeps the exact strings, so `source` fits `RecoverySource` and the words can be
 * checked as text keys.
 */
const SOURCES = [
  { source: 'backup', name: 'recovery.backup', what: 'recovery.backupWhat', go: 'recovery.backupGo' },
  { source: 'disk', name: 'recovery.disk', what: 'recovery.diskWhat', go: 'recovery.diskGo' },
] as const

/**
 * Keeps reading how far the recovery of records has come. While the writer doesn't answer, its last answer stays. Another `key`
 * reads at once.
 */
export const useRecovery = (key: string): RecoveryStatus => {
  const [status, setStatus] = useState(RECOVERY_IDLE)
  // The gap follows the last status, so polling speeds up by itself once a recovery is reading and
  // slows down when it ends.
  usePoll(writerClient.recovery, setStatus, status.state === 'reading' ? READING_POLL_MS : IDLE_POLL_MS, { key })
  return status
}

interface RecoverySectionProps {
  status: RecoveryStatus
  /** Called after a recovery was asked for, since the status may have changed. */
  onAsked: () => void
}

/** Brings back records that a PC has never sent. The writer goes on reading them when somebody leaves the screen. */
export const RecoverySection = ({ status, onAsked }: RecoverySectionProps) => {
  const [ask, setAsk] = useState<'running' | 'failed' | null>(null)
  // Covers both the moment before the writer has taken the request and a recovery already under
  // way, which may have been started before this screen was opened.
  const busy = ask === 'running' || status.state === 'reading'

  const recover = async (source: RecoverySource) => {
    // The buttons are only `aria-disabled` and can still be clicked, so a second request is
    // stopped here.
    if (busy) return
    setAsk('running')
    // Both outcomes are turned into a value, so a refused request ends "running" and shows the
    // warning instead of leaving the buttons busy.
    setAsk(
      await writerClient.recover(source).then(
        () => null,
        () => 'failed' as const,
      ),
    )
    // Called after a failure too, since the status may have changed all the same.
    onAsked()
  }

  return (
    <section className="setting" aria-label={t('recovery.title')}>
      <header>
        <h2>{t('recovery.title')}</h2>
      </header>
      <div className="pcs-part">
        <p className="help">{t('recovery.intro')}</p>
        {status.state === 'reading' && <Progress status={status} />}
        {ask === 'failed' && <WarningLine>{t('recovery.notNow')}</WarningLine>}
        <div className="pcs-notices" role="status">
          {recoveryNotices(status).map(({ text, done }) => (
            <p key={text} className={done ? 'done' : 'warning'}>
              <Icon name={done ? 'check' : 'alert'} size={16} />
              {text}
            </p>
          ))}
        </div>
        <ul className="list pcs-rows">
          {SOURCES.map(({ source, name, what, go }) => (
            <li key={source} className="row">
              <div>
                <b>{t(name)}</b>
                <span className="choice-facts">{t(what)}</span>
              </div>
              <button type="button" className="button" aria-disabled={busy} onClick={() => void recover(source)}>
                {t(go)}
              </button>
            </li>
          ))}
        </ul>
      </div>
    </section>
  )
}

/**
 * Draws the bar with `read` out of `total`, so 1200 of 5000 fills 24 percent. While the total is
 * null, the value is left out as well, which makes the browser show a bar without a known end.
 */
const Progress = ({ status }: { status: Extract<RecoveryStatus, { state: 'reading' }> }) => {
  const { source, read, total } = status
  const text = recoveryProgressText(status)
  return (
    <div className="pcs-reading">
      <p role="status">
        <b>{t(source === 'backup' ? 'recovery.readingBackup' : 'recovery.readingDisk')}</b> {text}
      </p>
      <progress aria-label={text} max={total ?? undefined} value={total === null ? undefined : read} />
      <p className="help">{t('recovery.sellingGoesOn')}</p>
    </div>
  )
}
