/** Below a list's rows: how many there are, and the button or keys for more; or that the list could not be read. */
import { type ReactNode, useEffect, useEffectEvent } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { formatCount } from '../formats/days.ts'
import { focusSearchAfterwards } from '../inputs/focus.ts'
import { Icon } from '../inputs/icon.tsx'
import { KeyCap } from '../inputs/key-cap.tsx'
import { ErrorLine } from '../inputs/notice.tsx'
import { useWindowKeys } from '../keys/use-window-keys.ts'
import { tryAgain } from '../reads/try-again.ts'
import type { GrowingList } from './growing-list.ts'
import type { PagedList } from './paged-list.ts'

export const ListMore = <Row,>({ list }: { list: GrowingList<Row> }) => (
  <div className="list-foot">
    <HowMany list={list}>
      {list.counting
        ? t('list.rangeUncounted', { first: '1', last: formatCount(list.rows.length) })
        : t('list.showing', { shown: formatCount(list.rows.length), total: formatCount(list.total) })}
    </HowMany>
    {list.hasMore && !list.failed && (
      <button
        ref={focusSearchAfterwards}
        type="button"
        className="button button-quiet"
        aria-disabled={list.loadingMore}
        onClick={list.more}
      >
        {t('list.more', { count: formatCount(list.moreCount) })}
      </button>
    )}
  </div>
)

/**
 * Whether arrow and page keys belong to the box with the focus, as one for a day, a number or a choice. From a search they
 * lead through the rows.
 */
export const isTypedInto = (target: EventTarget | null): boolean =>
  target instanceof Element && target.matches('input:not(search [type="search"]), select, textarea')

/** PgUp and PgDn turn the pages, wherever the focus is but in such a box. */
export const ListPager = <Row,>({ label, list }: { label: string; list: PagedList<Row> }) => {
  const { rows, firstRow, total, counting, previous, next } = list
  const range = { first: formatCount(firstRow), last: formatCount(firstRow + rows.length - 1) }
  useWindowKeys(event => {
    const turn = { PageUp: previous, PageDown: next }[event.key]
    if (!turn || isTypedInto(event.target)) return
    event.preventDefault()
    turn()
  })

  return (
    <nav className="list-foot" aria-label={label}>
      <HowMany list={list}>
        {rows.length > 0 &&
          (counting ? t('list.rangeUncounted', range) : t('list.range', { ...range, total: formatCount(total) }))}
      </HowMany>
      {(rows.length > 0 || previous) && (
        <>
          <button type="button" className="button" aria-disabled={!previous} onClick={() => previous?.()}>
            <Icon name="chevronLeft" size={16} />
            {t('list.previous')}
            <KeyCap>{t('list.keyPrevious')}</KeyCap>
          </button>
          <button type="button" className="button" aria-disabled={!next} onClick={() => next?.()}>
            {t('list.next')}
            <KeyCap>{t('list.keyNext')}</KeyCap>
            <Icon name="chevronRight" size={16} />
          </button>
        </>
      )}
    </nav>
  )
}

type Counted = Pick<GrowingList<never>, 'failed' | 'failure' | 'settled' | 'counting' | 'refresh'>

const READ_AGAIN_MS = 1000

/** Reads the list again and again until its rows are counted. */
const useCounted = ({ counting, settled, failed, refresh }: Counted): void => {
  const readAgain = useEffectEvent(refresh)
  const waits = counting && settled && !failed
  useEffect(() => {
    if (!waits) return
    const timer = setTimeout(() => readAgain(), READ_AGAIN_MS)
    return () => clearTimeout(timer)
  }, [waits])
}

interface HowManyProps {
  list: Counted
  children: ReactNode
}

const HowMany = ({ list, children }: HowManyProps) => {
  useCounted(list)
  if (!list.failed) {
    return (
      <span role="status" aria-busy={!list.settled}>
        {children}
      </span>
    )
  }
  return (
    <>
      <ErrorLine>{t(list.failure === 'notPermitted' ? 'error.notPermitted' : 'list.failed')}</ErrorLine>
      <button type="button" className="button" disabled={!list.settled} onClick={tryAgain}>
        {t('list.retry')}
      </button>
    </>
  )
}
