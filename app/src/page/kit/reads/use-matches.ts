import { useLayoutEffect, useRef, useState } from 'react'
import { cycleIndex } from '../keys/cycle-index.ts'
import { NEXT_KEY_MS } from '../keys/rules/scans.ts'
import { useRead } from './use-read.ts'

export interface Matches<Match> {
  rows: readonly Match[]
  /** The place of the row that Enter picks. With each text that is the first one, until `mark` or `step` changes it. */
  marked: number
  mark: (place: number) => void
  /** Marks the next row, or the one before. */
  step: (down: boolean) => void
  /** The rows answer the text as it is now; until then they are those of the text before. */
  landed: boolean
  failed: boolean
  refresh: () => void
}

const NO_ROWS: readonly never[] = []

/** Searches as somebody types. */
export const useMatches = <Match>(text: string, find: (text: string) => Promise<readonly Match[]>): Matches<Match> => {
  const wanted = text.trim()
  const now = useRef(wanted)
  const [mark, setMark] = useState<{ rows: readonly Match[]; place: number } | null>(null)
  useLayoutEffect(() => {
    now.current = wanted
    setMark(null)
  }, [wanted])
  const read = useRead(async () => {
    // Of a barcode, only the whole one is searched for.
    if (/^\d+$/.test(wanted)) await new Promise(resolve => setTimeout(resolve, NEXT_KEY_MS))
    // The text has changed meanwhile: nobody needs an answer for the old one.
    const search = wanted !== '' && now.current === wanted
    return search ? find(wanted) : NO_ROWS
  }, wanted)

  const rows = (wanted !== '' && read.latest) || NO_ROWS
  const marked = mark?.rows === rows ? mark.place : 0
  return {
    rows,
    marked,
    mark: place => setMark({ rows, place }),
    step: down => setMark({ rows, place: cycleIndex(marked, rows.length, down) }),
    landed: wanted === '' || read.state !== 'reading',
    failed: wanted !== '' && read.state === 'failed',
    refresh: () => void read.refresh(),
  }
}
