import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { GrowingList } from './growing-list.ts'
import type { PagedList } from './paged-list.ts'

interface Held<Row> {
  id: string
  row: Row | undefined
  /** What had been searched for. */
  searched: string
  /** The filters under which `show` was called. */
  among: string | null
  /** `show` was called while the list was being read: the row stays when the list has come without it. */
  awaits: boolean
}

interface PickedOptions<Row> {
  /** Reads one row. With it, a picked row that has left the list stays shown, and is read anew whenever the list is. */
  readOne?: (id: string) => Promise<Row | null>
  /** Shows nothing until a row is picked. */
  noneAtFirst?: boolean
  /** Who searches for another name means that one: a picked row that isn't found is no longer shown. */
  searchPicks?: boolean
}

/**
 * The row that a screen shows beside its list:
 *
 *   const { shown, picked, pick, show } = usePicked(list)
 *   <List list={list} picked={picked} onPick={pick} …/>
 *   {shown && <PatientDetail patient={shown} />}
 *
 * It is the picked row as the list has it now, else the first one. `show(row)` is for a row that was just saved: it stays
 * shown, even if the filters hide it, until they are changed.
 */
export const usePicked = <Row>(
  list: GrowingList<Row> | PagedList<Row>,
  { readOne, noneAtFirst = false, searchPicks = false }: PickedOptions<Row> = {},
) => {
  const { rows, idOf, question, searched, settled } = list
  const [held, hold] = useState<Held<Row> | null>(null)
  const rowOf = (id: string | undefined) => rows.find(row => idOf(row) === id)
  const listed = rowOf(held?.id)
  const isMeant = !searchPicks || searched === '' || searched === held?.searched
  const kept = held && isMeant && (readOne || held.awaits || held.among === question) ? held.row : undefined
  const shown = listed ?? kept ?? (noneAtFirst ? undefined : rows[0]) ?? null

  // `show` is often called after waiting for an answer, by code that holds an older list.
  const latest = useRef({ question, searched, settled })
  useLayoutEffect(() => {
    latest.current = { question, searched, settled }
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
    /** For the list's `picked`: null when the shown row isn't in the list. */
    picked: shown && rows.includes(shown) ? idOf(shown) : null,
    /** The shown row will stay, whatever rows the list has once it is read. */
    stays: kept !== undefined && (readOne !== undefined || held?.awaits === true),
    pick: (id: string) => hold({ id, row: rowOf(id), searched, among: null, awaits: false }),
    /** Picks nothing. */
    leave: () => hold(null),
    show: (row: Row) => {
      const { question: among, searched, settled } = latest.current
      hold({ id: idOf(row), row, searched, among, awaits: !settled })
    },
    /** Replaces the shown row by a newer version of itself. Does nothing when another row was picked meanwhile. */
    renew: (row: Row) => hold(now => (now?.id === idOf(row) ? { ...now, row } : now)),
  }
}
