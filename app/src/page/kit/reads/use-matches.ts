import { useLayoutEffect, useRef } from 'react'
import { NEXT_KEY_MS } from '../keys/scans.ts'
import { useRead } from './use-read.ts'

interface Found<Match> {
  of: string
  rows: readonly Match[]
}

export interface Matches<Match> extends Found<Match> {
  /** The rows answer the text as it is now; until then they are those of the text before. */
  landed: boolean
  failed: boolean
  refresh: () => void
}

/** Searches as somebody types. */
export const useMatches = <Match>(text: string, find: (text: string) => Promise<readonly Match[]>): Matches<Match> => {
  const wanted = text.trim()
  const now = useRef(wanted)
  useLayoutEffect(() => {
    now.current = wanted
  })
  const read = useRead(async (): Promise<Found<Match>> => {
    // Of a barcode, only the whole one is searched for.
    if (/^\d+$/.test(wanted)) await new Promise(resolve => setTimeout(resolve, NEXT_KEY_MS))
    // The text has changed meanwhile: nobody needs an answer for the old one.
    const search = wanted !== '' && now.current === wanted
    return { of: wanted, rows: search ? await find(wanted) : [] }
  }, wanted)

  const found = wanted === '' ? null : read.latest
  return {
    of: found?.of ?? '',
    rows: found?.rows ?? [],
    landed: wanted === '' || read.state !== 'reading',
    failed: wanted !== '' && read.state === 'failed',
    refresh: () => void read.refresh(),
  }
}
