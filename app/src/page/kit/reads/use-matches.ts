import { useLayoutEffect, useRef } from 'react'
import { useReadsInTurn } from './in-turn.ts'
import { useRead } from './use-read.ts'

/** Longer than a scanner takes from one key to the next: the beginnings of a barcode are no search. */
const DIGITS_WAIT_MS = 40

const NONE: readonly never[] = []

export interface Matches<Match> {
  rows: readonly Match[]
  /** They answer the text as it stands; those of the text before stay in sight until then. */
  landed: boolean
  failed: boolean
  refresh: () => void
}

/**
 * What a text finds as it is typed. It is asked for only once the last question is answered, for the text as it is then:
 * who types fast keeps nobody else waiting.
 */
export const useMatches = <Match>(text: string, find: (text: string) => Promise<readonly Match[]>): Matches<Match> => {
  const wanted = text.trim()
  const now = useRef(wanted)
  useLayoutEffect(() => {
    now.current = wanted
  })
  const inTurn = useReadsInTurn()
  const read = useRead(async () => {
    if (wanted === '') return NONE
    if (/^\d+$/.test(wanted)) await new Promise(resolve => setTimeout(resolve, DIGITS_WAIT_MS))
    // An answer for what no longer stands there is dropped in any case.
    return now.current === wanted ? inTurn(() => find(wanted)) : NONE
  }, wanted)
  return {
    rows: wanted === '' ? NONE : (read.latest ?? NONE),
    landed: wanted === '' || read.state !== 'reading',
    failed: wanted !== '' && read.state === 'failed',
    refresh: () => void read.refresh(),
  }
}
