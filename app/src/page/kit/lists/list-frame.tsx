/** What a list and a table share: how rows are reached by keyboard, how many there are, and why there are none. */
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { Icon, type IconName } from '../inputs/icon.tsx'
import { useHoldUntilReady, useKeyHold } from '../keys/use-key-hold.ts'
import { useWindowKeys } from '../keys/use-window-keys.ts'
import { ClearFilters } from './clear-filters.tsx'
import type { GrowingList } from './growing-list.ts'
import type { ListFilter } from './list-filter.ts'
import { isTypedInto, ListMore, ListPager } from './list-foot.tsx'
import type { PagedList } from './paged-list.ts'

export interface RowsProps<Row> {
  /** The list's name. */
  label: string
  className?: string
  list: GrowingList<Row> | PagedList<Row>
  /** Left out where nothing narrows the list. */
  filter?: ListFilter
  /** What is said in place of the rows when there are none at all. */
  empty: { icon: IconName; text: string }
  /** With it, rows can be picked, by the arrow keys too. */
  onPick?: (id: string) => void
  picked?: string | null
  /** What Enter does with a row: the one that has the focus, or the first one found for what stands in the search. */
  onOpen?: (id: string) => void
}

interface ListFrameProps<Row> extends RowsProps<Row> {
  /** Above the rows, and in sight while they scroll. */
  above?: ReactNode
  /** The rows; each that can be picked has the button of `pickButton`. */
  children: ReactNode
}

export const ListFrame = <Row,>(props: ListFrameProps<Row>) => {
  const { label, className = '', list, filter, empty, onPick, above, children } = props
  const rows = useRef<HTMLDivElement>(null)
  useRowKeys(rows, props)

  // Whoever asks something else, or turns the page, reads from the top.
  // biome-ignore lint/correctness/useExhaustiveDependencies: other rows are the reason
  useLayoutEffect(() => {
    if (rows.current) toFirstRow(rows.current)
  }, [list.question])

  return (
    <div className={`list ${className}`} aria-busy={list.loading}>
      {list.rows.length > 0 && above}
      {list.rows.length > 0 && (
        // Rows that can't be picked scroll by keyboard all the same.
        // biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see
        <div ref={rows} className="rows" role="group" aria-label={label} tabIndex={onPick ? undefined : 0}>
          {children}
        </div>
      )}
      {list.rows.length > 0 || list.failed || ('previous' in list && list.previous) ? (
        <Foot label={label} list={list} />
      ) : (
        <NoRows loading={list.loading} filter={filter} empty={empty} />
      )}
    </div>
  )
}

/** A row's button. The rows are one stop for Tab: the arrows lead from one to the next. */
export const pickButton = <Row,>({ list, picked = null, onPick }: RowsProps<Row>, row: Row) => {
  const id = list.idOf(row)
  const first = list.rows[0] && list.idOf(list.rows[0])
  return {
    type: 'button',
    'data-row': id,
    tabIndex: id === (picked ?? first) ? 0 : -1,
    'aria-pressed': id === picked,
    onClick: () => onPick?.(id),
  } as const
}

const useRowKeys = <Row,>(rows: { current: HTMLElement | null }, { list, onPick, picked, onOpen }: RowsProps<Row>) => {
  const ids = list.rows.map(list.idOf)
  const keyHold = useKeyHold({ escapeGoesThrough: true })
  const holdUntilRead = useHoldUntilReady(keyHold, list.settled)

  /** From elsewhere on the screen an arrow key leads to the row that is picked already; but not from what is being typed. */
  const onArrow = (event: KeyboardEvent) => {
    const { key, target } = event
    if ((key !== 'ArrowDown' && key !== 'ArrowUp') || event.defaultPrevented) return
    if (isTypedInto(target)) return
    event.preventDefault()
    // It is meant for the rows to what was typed, not for those before.
    if (holdUntilRead(key)) return
    const inside = target instanceof Node && rows.current?.contains(target)
    const next = inside || !picked ? arrowPick(key, ids, picked ?? null) : picked
    if (next === null) return
    onPick?.(next)
    rows.current?.querySelector<HTMLElement>(`[data-row="${CSS.escape(next)}"]`)?.focus()
  }
  useWindowKeys(onArrow, { active: onPick !== undefined })

  useWindowKeys(
    event => {
      const { key, target } = event
      if (key !== 'Enter' || event.defaultPrevented || !(target instanceof HTMLElement)) return
      const focused = rows.current?.contains(target) ? target.dataset.row : undefined
      if (focused === undefined && !target.matches('search [type="search"]')) return
      event.preventDefault()
      if (holdUntilRead(key)) return
      const found = focused ?? ids[0]
      if (found !== undefined) onOpen?.(found)
    },
    { active: onOpen !== undefined },
  )
}

/** The row that an arrow key leads to: it stops at both ends, and begins at the top when none is picked. */
const arrowPick = (key: 'ArrowDown' | 'ArrowUp', ids: readonly string[], picked: string | null): string | null => {
  const at = picked === null ? -1 : ids.indexOf(picked)
  const next = at < 0 ? 0 : at + (key === 'ArrowDown' ? 1 : -1)
  return ids[Math.min(Math.max(next, 0), ids.length - 1)] ?? null
}

/** Where the whole side scrolls, as in a low window, the list itself may begin above it. */
const toFirstRow = (rows: HTMLElement) => {
  rows.scrollTop = 0
  const side = rows.closest('.side-ground')
  if (side && rows.getBoundingClientRect().top < side.getBoundingClientRect().top) {
    rows.parentElement?.scrollIntoView()
  }
}

const Foot = <Row,>({ label, list }: Pick<RowsProps<Row>, 'label' | 'list'>) =>
  'more' in list ? <ListMore list={list} /> : <ListPager label={t('list.pages', { list: label })} list={list} />

const NoRows = ({ loading, filter, empty }: { loading: boolean } & Pick<RowsProps<unknown>, 'filter' | 'empty'>) => {
  if (loading) return <p className="empty-place list-reading">{t('list.reading')}</p>
  return (
    <div className="empty-place" role="status">
      <span className="badge-round">
        <Icon name={filter?.filtered ? 'search' : empty.icon} size={24} />
      </span>
      <p>{filter?.filtered ? t('list.noMatches') : empty.text}</p>
      {filter?.filtered && (
        <ClearFilters filter={filter} className="button">
          {t('list.clearAll')}
        </ClearFilters>
      )}
    </div>
  )
}
