import { useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { formatCount } from '../../kit/formats/days.ts'
import { SUPPORT_NUMBER } from '../../kit/formats/support-number.ts'
import { usePoll } from '../../kit/reads/use-poll.ts'
import { StatusStrip } from './status-strip.tsx'
import { useHeld } from './use-held.ts'

const HELD_ENTRIES_POLL_MS = 10_000

/** Warns of records that are too large to be sent: until that is mended they exist on this PC alone. */
export const HeldEntriesStrip = ({ hold }: { hold: boolean }) => {
  const [latest, setCount] = useState(0)
  const count = useHeld(latest, hold)
  usePoll(writerClient.heldEntries, held => setCount(held.count), HELD_ENTRIES_POLL_MS, { onlySeen: true })
  if (count <= 0) return null
  return (
    <StatusStrip
      icon="alert"
      look="alert"
      title={count === 1 ? t('heldEntries.titleOne') : t('heldEntries.title', { count: formatCount(count) })}
      text={t('heldEntries.what', { number: SUPPORT_NUMBER })}
    />
  )
}
