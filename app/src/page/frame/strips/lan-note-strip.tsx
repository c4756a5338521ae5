import { useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { callLan } from '../../kit/clients/device-client.ts'
import { usePoll } from '../../kit/reads/use-poll.ts'
import { StatusStrip } from './status-strip.tsx'
import { useHeld } from './use-held.ts'

const LAN_NOTE_POLL_MS = 5000

interface LanNoteStripProps {
  hold: boolean
  /** Opens the screen where it can be mended. Left out for people who may not. */
  onShow?: (() => void) | undefined
}

/** Warns that Windows' firewall keeps this PC from the pharmacy's others. */
export const LanNoteStrip = ({ hold, onShow }: LanNoteStripProps) => {
  const [latest, setNotReaching] = useState(false)
  const notReaching = useHeld(latest, hold)
  usePoll(
    () => callLan({ kind: 'lanListening' }),
    answer => {
      if (answer.ok && 'notReaching' in answer) setNotReaching(answer.notReaching)
    },
    LAN_NOTE_POLL_MS,
    { onlySeen: true },
  )
  if (!notReaching) return null
  return (
    <StatusStrip icon="wifi" title={t('lanNote.title')} text={t('lanNote.what')}>
      {onShow && (
        <button type="button" className="button" onClick={onShow}>
          {t('lanNote.show')}
        </button>
      )}
    </StatusStrip>
  )
}
