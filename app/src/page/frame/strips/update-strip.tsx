import { useState } from 'react'
import { type PlainMessageKey, t } from '../../../shared/texts/index.ts'
import type { NotNow, UpdateView } from '../../../shared/updates.ts'
import { errorCodeOf, writerClient } from '../../kit/clients/writer-client.ts'
import { usePoll } from '../../kit/reads/use-poll.ts'
import { StatusStrip } from './status-strip.tsx'
import { useHeld } from './use-held.ts'

const UPDATE_POLL_MS = 10_000
/** By then the program is closing, or the writer knows why not. */
const RESTART_READ_AFTER_MS = 1500

const UPDATE_WAIT_KEYS: Record<NotNow | 'failed', PlainMessageKey> = {
  tillOpen: 'update.wait.tillOpen',
  writing: 'update.wait.writing',
  merging: 'update.wait.merging',
  recovering: 'update.wait.recovering',
  importing: 'update.wait.importing',
  signedIn: 'update.wait.signedIn',
  backup: 'update.wait.backup',
  failed: 'update.wait.failed',
}

/** While the writer closes for the update it answers nothing else. */
const readUpdate = (): Promise<UpdateView | 'closing'> =>
  writerClient.update().catch(error => {
    if (errorCodeOf(error) === 'updating') return 'closing'
    throw error
  })

interface UpdateStripProps {
  hold?: boolean
  /** Any text that changes with the till: whether the update can be installed now depends on it. */
  till?: string
}

/** A new version of the program waits, or is being installed. */
export const UpdateStrip = ({ hold = false, till = '' }: UpdateStripProps) => {
  const [latest, setLatest] = useState<UpdateView>({ state: 'none' })
  const [asks, setAsks] = useState(0)
  const [asked, setAsked] = useState(false)
  const update = useHeld(latest, hold)

  usePoll(
    readUpdate,
    read => {
      if (read === 'closing') {
        setLatest(before => (before.state === 'none' ? before : { state: 'restarting', version: before.version }))
        return
      }
      setLatest(read)
      setAsked(false)
    },
    UPDATE_POLL_MS,
    { key: `${till} ${asks}`, firstAfterMs: asked ? RESTART_READ_AFTER_MS : 0 },
  )

  /** Answers to earlier questions don't know of the restart: reading begins anew. */
  const restart = () => {
    setAsked(true)
    setAsks(asks + 1)
    writerClient.updateNow().catch(() => {})
  }

  if (update.state === 'none') return null
  if (update.state === 'restarting') {
    return <StatusStrip icon="download" title={t('update.restartingTitle')} text={t('update.restartingBody')} />
  }
  return (
    <StatusStrip
      icon="download"
      look={(update.notNow === 'backup' || update.notNow === 'failed') && !asked ? 'warning' : 'calm'}
      title={t('update.readyTitle')}
      text={asked ? t('update.restartingNow') : readyText(update)}
    >
      {!update.tillOpen && (
        <button type="button" className="button" disabled={asked} aria-busy={asked} onClick={restart}>
          {t('update.restart')}
        </button>
      )}
    </StatusStrip>
  )
}

const readyText = ({ notNow, tillOpen }: Extract<UpdateView, { state: 'ready' }>): string => {
  const stillSo = notNow !== 'tillOpen' || tillOpen // the till may have been closed since
  if (notNow && stillSo) return t(UPDATE_WAIT_KEYS[notNow])
  return tillOpen ? t('update.tillOpen') : t('update.tillClosed')
}
