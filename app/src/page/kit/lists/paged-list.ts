/**
 * A list that shows one page at a time, used as `useGrowingList` is. With other filters it begins at the first page. The
 * page before stays on the screen until the next one is there.
 */
import type { ListPage } from '@corvessa/domain-core/rules'
import { useEffect, useEffectEvent, useState } from 'react'
import { errorCodeOf } from '../clients/writer-client.ts'
import { useReadsInTurn } from '../reads/in-turn.ts'
import { useTriedAgain } from '../reads/try-again.ts'
import { NO_PAGE, type PageAsked, searchedIn } from './growing-list.ts'

interface Answer<Row> {
  /** The filters and the page, as JSON. */
  key: string
  index: number
  attempt: number
  page: ListPage<Row>
  failure: string | null
}

export interface PagedList<Row> {
  rows: readonly Row[]
  idOf: (row: Row) => string
  /** The filters and the page that the rows answer, as JSON; null before there are any rows. */
  question: string | null
  /** What was searched for when these rows were found. */
  searched: string
  total: number
  /** As in `ListPage`. */
  counting: boolean
  /** The number of the first row shown, from 1. */
  firstRow: number
  loading: boolean
  settled: boolean
  failed: boolean
  /** The code of the failure. */
  failure: string | null
  /** Null on the first page; `next` is null on the last. */
  previous: (() => void) | null
  next: (() => void) | null
  /** Reads the list again from its first page, after a change that moved rows from page to page. */
  restart: () => void
  /** Reads the page again, after a change or a failure. */
  refresh: () => void
}

const PAGE_SIZE = 25

export const usePagedList = <Asked extends object, Row>(
  asked: Asked,
  read: (question: Asked & PageAsked) => Promise<ListPage<Row>>,
  idOf: (row: Row) => string,
  pageSize = PAGE_SIZE,
): PagedList<Row> => {
  const key = JSON.stringify(asked)
  const firstPage = { key, tokens: [null], attempt: 0 }
  /** The tokens that the pages up to the one shown are asked for with. */
  const [place, setPlace] = useState<{ key: string; tokens: readonly (string | null)[]; attempt: number }>(firstPage)
  const [answer, setAnswer] = useState<Answer<Row> | null>(null)
  // Also for filters that the list had before: it begins at the first page.
  if (place.key !== key) setPlace(firstPage)
  const { tokens, attempt } = place.key === key ? place : firstPage
  const index = tokens.length - 1
  const after = tokens[index] ?? null

  const inTurn = useReadsInTurn()
  const readPage = useEffectEvent(() => read({ ...asked, limit: pageSize, after }))

  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them is a reason to read anew
  useEffect(() => {
    let newest = true
    const land = (page: ListPage<Row> | null, failure: string | null) => {
      if (!newest) return
      setAnswer(before => ({ key, index, attempt, page: page ?? before?.page ?? NO_PAGE, failure }))
    }
    inTurn(readPage).then(
      page => land(page, null),
      error => land(null, errorCodeOf(error)),
    )
    return () => {
      newest = false
    }
  }, [key, index, after, attempt, inTurn])

  const current = answer?.key === key && answer.index === index && answer.attempt === attempt ? answer : null
  const { rows, total, counting = false } = answer?.page ?? NO_PAGE
  const next = current && current.failure === null ? current.page.next : null
  const failed = current !== null && current.failure !== null
  const refresh = () => setPlace({ key, tokens, attempt: attempt + 1 })
  useTriedAgain(failed, refresh)
  const goTo = (to: readonly (string | null)[]) => () => setPlace({ key, tokens: to, attempt })
  return {
    rows,
    idOf,
    question: answer && `${answer.index} ${answer.key}`,
    searched: searchedIn(answer?.key),
    total,
    counting,
    firstRow: (answer?.index ?? 0) * pageSize + 1,
    loading: current === null,
    settled: current !== null,
    failed,
    failure: current?.failure ?? null,
    previous: index > 0 ? goTo(tokens.slice(0, -1)) : null,
    next: next === null ? null : goTo([...tokens, next]),
    restart: () => setPlace({ key, tokens: [null], attempt: attempt + 1 }),
    refresh,
  }
}
