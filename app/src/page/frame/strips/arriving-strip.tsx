import { useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import type { ArrivingView } from '../../../shared/writer-requests.ts'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { formatCount } from '../../kit/formats/days.ts'
import { usePoll } from '../../kit/reads/use-poll.ts'
import { StatusStrip } from './status-strip.tsx'
import { useHeld } from './use-held.ts'

const ARRIVING_POLL_MS = 10_000

/** Warns on a new PC that people sell there before all records have come. */
export const ArrivingStrip = ({ hold }: { hold: boolean }) => {
  const [latest, setLatest] = useState<ArrivingView | null>()
  const arriving = useHeld(latest, hold)
  usePoll(writerClient.arriving, setLatest, latest === null ? null : ARRIVING_POLL_MS, { onlySeen: true })
  if (!arriving) return null
  const counts = { held: formatCount(arriving.held), all: formatCount(arriving.of) }
  return <StatusStrip icon="download" look="warning" title={t('arriving.title')} text={t('arriving.what', counts)} />
}
