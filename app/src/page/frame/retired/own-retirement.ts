import { useState } from 'react'
import type { OwnRetirement } from '../../../shared/retirements.ts'
import { t } from '../../../shared/texts/index.ts'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../kit/formats/country.ts'
import { formatDayAt } from '../../kit/formats/days.ts'
import { usePoll } from '../../kit/reads/use-poll.ts'

const RETIREMENT_POLL_MS = 5000

/**
 * Whether this PC itself was retired: null when it wasn't, undefined until that is known. While it can't be read the PC
 * sells: the writer refuses what it must.
 */
export const useOwnRetirement = (): OwnRetirement | null | undefined => {
  const [retirement, setRetirement] = useState<OwnRetirement | null>()
  const read = () => writerClient.ownRetirement().catch(() => null)
  usePoll(read, setRetirement, retirement ? null : RETIREMENT_POLL_MS)
  return retirement
}

export const retirementSentence = ({ reason, at }: OwnRetirement): string =>
  t(`retired.screen.${reason}`, { date: formatDayAt(at, TIME_ZONE) })
