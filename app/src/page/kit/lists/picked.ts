import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { GrowingList } from './growing-list.ts'
import type { PagedList } from './paged-list.ts'

interface Held<Row> {
  id: string
  row: Row | undefined
  /** Which question it was shown under, though the list may lack it. */
  among: string | null
  /** The list was being read when it was shown: it stays with what comes of that. */
  awaits: boolean
}

interface PickedOptions<Row> {
  /** With it, what was picked stays shown when the list no longer has it, and is read by itself whenever the list is. */
  readOne?: (id: string) => Promise<Row | null>
  /** Nothing is shown until somebody picks. */
  noneAtFirst?: boolean
}

/**
 * The row that a screen shows beside its list: the one that was picked, as the list has it by now, else the first one.
 * `show` is for what was just saved: it stays shown though the list lacks it, until something else is asked for.
 */
export const usePicked = <Row>(
  list: GrowingList<Row> | PagedList<Row>,
  { readOne, noneAtFirst = false }: PickedOptions<Row> = {},
) => {
  const { rows, idOf, question, settled } = list
  const [held, hold] = useState<Held<Row> | null>(null)
  const rowOf = (id: string | undefined) => rows.find(row => idOf(row) === id)
  const listed = rowOf(held?.id)
  const kept = held && (readOne || held.awaits || held.among === question) ? held.row : undefined
  const shown = listed ?? kept ?? (noneAtFirst ? undefined : rows[0]) ?? null

  // Who shows a row has often waited for it, and knows the list as it was before.
  const latest = useRef({ question, settled })
  useLayoutEffect(() => {
    latest.current = { question, settled }
  })

  const readAgain = useEffectEvent(async () => {
    hold(now => (now?.awaits ? { ...now, among: question, awaits: false } : now))
    if (!held || listed || !readOne) return
    const now = await readOne(held.id).catch(() => null)
    if (now) hold(then => (then?.id === held.id ? { ...then, row: now } : then))
  })
  useEffect(() => {
    if (settled) void readAgain()
  }, [settled])

  return {
    shown,
    /** For the list's own `picked`: null where the row that is shown isn't among its rows. */
    picked: shown && rows.includes(shown) ? idOf(shown) : null,
    /** Whatever the list shows once it has been read, it is this row that is shown. */
    stays: kept !== undefined && (readOne !== undefined || held?.awaits === true),
    pick: (id: string) => hold({ id, row: rowOf(id), among: null, awaits: false }),
    /** Nothing is picked any more. */
    leave: () => hold(null),
    show: (row: Row) => hold({ id: idOf(row), row, among: latest.current.question, awaits: !latest.current.settled }),
    /** The row as it is by now, unless another one was picked meanwhile. */
    renew: (row: Row) => hold(now => (now?.id === idOf(row) ? { ...now, row } : now)),
  }
}
