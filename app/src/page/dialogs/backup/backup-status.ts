import { useState } from 'react'
import { type BackupStatus, NOT_REGISTERED } from '../../../shared/backups.ts'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { usePoll } from '../../kit/reads/use-poll.ts'

const BACKUP_POLL_MS = 5000

/** `again` reads at once, after something was done about it. */
export const useBackupStatus = (): { status: BackupStatus; again: () => void } => {
  const [status, setStatus] = useState(NOT_REGISTERED)
  const [asked, setAsked] = useState(0)
  usePoll(writerClient.backup, setStatus, BACKUP_POLL_MS, { key: String(asked) })
  return { status, again: () => setAsked(times => times + 1) }
}
