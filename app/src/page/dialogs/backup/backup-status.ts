import { useState } from 'react'
import { type BackupStatus, NOT_REGISTERED } from '../../../shared/backups.ts'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { usePoll } from '../../kit/reads/use-poll.ts'

const BACKUP_POLL_MS = 5000

/** Keeps reading the state of the online backup. `again` reads it at once, after a person has tried to mend it. */
export const useBackupStatus = (): { status: BackupStatus; again: () => void } => {
  const [status, setStatus] = useState(NOT_REGISTERED)
  const [asked, setAsked] = useState(0)
  usePoll(writerClient.backup, setStatus, BACKUP_POLL_MS, { key: String(asked) })
  return { status, again: () => setAsked(times => times + 1) }
}
