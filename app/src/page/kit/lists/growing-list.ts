/**
 * A list that grows page by page:
 *
 *   const list = useGrowingList(filter.asked, q => writerClient.query({ type: 'patients', ...q }), row => row.patientId)
 *   <List list={list} filter={filter} …>{patient => patient.name}</List>
 *
 * Whenever `asked` changes the list is read anew. The rows before stay on the screen until the new ones are there, unless
 * `about` changed: the rows of one customer never stand under another's name. With `asked` null the list is empty.
 */
import type { ListPage } from '@corvessa/domain-core/rules'
import { useEffect, useEffectEvent, useState } from 'react'
import { errorCodeOf } from '../clients/writer-client.ts'
import { useReadsInTurn } from '../reads/in-turn.ts'
import { useTriedAgain } from '../reads/try-again.ts'

/** What each list query takes besides its filters. */
export interface PageAsked {
  limit: number
  after: string | null
}

interface Held<Row> extends ListPage<Row> {
  key: string
  about: string | null
  failure: string | null
  /** The number of the read that brought it. */
  read: number
}

export interface GrowingList<Row> {
  rows: readonly Row[]
  idOf: (row: Row) => string
  /** The filters that the rows answer, as JSON; null before there are any rows. */
  question: string | null
  /** What was searched for when these rows were found. */
  searched: string
  /** How many rows there are with these filters, shown or not. */
  total: number
  /** As in `ListPage`. */
  counting: boolean
  hasMore: boolean
  /** How many rows the next page brings. */
  moreCount: number
  /** There are no rows for these filters yet. */
  loading: boolean
  loadingMore: boolean
  failed: boolean
  /** The code of the failure. */
  failure: string | null
  /** The latest read has been answered, or has failed. */
  settled: boolean
  more: () => void
  /** Reads the rows that are shown again, after a change or a failure. */
  refresh: () => void
  /** Takes a row off the list at once. */
  drop: (id: string) => void
}

export const NO_PAGE: ListPage<never> = { rows: [], next: null, total: 0 }

/** The text among filters as JSON. */
export const searchedIn = (key: string | undefined): string => (key ? JSON.parse(key)?.text : null) ?? ''

const PAGE_SIZE = 30

export const useGrowingList = <Asked extends object, Row>(
  asked: Asked | null,
  read: (question: Asked & PageAsked) => Promise<ListPage<Row>>,
  idOf: (row: Row) => string,
  pageSize = PAGE_SIZE,
  about: string | null = null,
): GrowingList<Row> => {
  const key = JSON.stringify(asked)
  const [latest, setHeld] = useState<Held<Row> | null>(null)
  const held = latest?.about === about ? latest : null
  /** `rows`: how many rows the list showed when it was to be read again. */
  const [reading, setReading] = useState({ read: 0, key, rows: pageSize })
  const [loadingAfter, setLoadingAfter] = useState<string | null>(null)
  const current = held?.key === key ? held : null
  const inTurn = useReadsInTurn()

  const joined = (before: readonly Row[], further: readonly Row[]): Row[] => {
    const known = new Set(before.map(idOf))
    return [...before, ...further.filter(row => !known.has(idOf(row)))]
  }

  /** A query may answer fewer rows than it was asked for: it is asked until there are as many as were shown. */
  const readRows = useEffectEvent(async (wanted: number): Promise<ListPage<Row>> => {
    if (!asked) return NO_PAGE
    let page = await read({ ...asked, limit: wanted, after: null })
    while (page.next !== null && page.rows.length < wanted) {
      const further = await read({ ...asked, limit: wanted - page.rows.length, after: page.next })
      page = { ...further, rows: joined(page.rows, further.rows) }
    }
    return page
  })

  useEffect(() => {
    let newest = true
    const land = (landing: (before: Held<Row> | null) => ListPage<Row> & { failure: string | null }) => {
      if (!newest) return
      setHeld(before => ({ ...landing(before?.key === key ? before : null), key, about, read: reading.read }))
    }
    inTurn(() => readRows(reading.key === key ? reading.rows : pageSize)).then(
      page => land(() => ({ ...page, failure: null })),
      error => land(before => ({ ...(before ?? NO_PAGE), failure: errorCodeOf(error) })),
    )
    return () => {
      newest = false
    }
  }, [key, about, reading, pageSize, inTurn])

  const more = async () => {
    const after = current?.next ?? null
    if (!asked || after === null || after === loadingAfter) return
    const change = (changed: (list: Held<Row>) => Held<Row>) =>
      setHeld(list => (list?.key === key && list.next === after ? changed(list) : list))
    setLoadingAfter(after)
    try {
      const page = await read({ ...asked, limit: pageSize, after })
      change(list => ({ ...list, ...page, rows: joined(list.rows, page.rows), failure: null }))
    } catch (error) {
      change(list => ({ ...list, failure: errorCodeOf(error) }))
    }
    setLoadingAfter(now => (now === after ? null : now))
  }

  const settled = current?.read === reading.read
  const failed = current !== null && current.failure !== null
  const refresh = () => setReading({ read: reading.read + 1, key, rows: Math.max(pageSize, current?.rows.length ?? 0) })
  useTriedAgain(failed && settled, refresh)

  const rows = held?.rows ?? []
  const total = held?.total ?? 0
  return {
    rows,
    idOf,
    question: held?.key ?? null,
    searched: searchedIn(held?.key),
    total,
    counting: held?.counting ?? false,
    hasMore: current !== null && current.next !== null,
    moreCount: Math.max(0, Math.min(pageSize, total - rows.length)),
    loading: current === null,
    loadingMore: current !== null && current.next !== null && current.next === loadingAfter,
    failed,
    failure: current?.failure ?? null,
    settled,
    more: () => void more(),
    refresh,
    drop: id =>
      setHeld(list => {
        if (list?.key !== key || !list.rows.some(row => idOf(row) === id)) return list
        return { ...list, rows: list.rows.filter(row => idOf(row) !== id), total: Math.max(0, list.total - 1) }
      }),
  }
}
