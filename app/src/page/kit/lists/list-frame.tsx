/** What `List` and `Table` share: reaching rows by keyboard, the count below, and the reason when there are no rows. */
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { Icon, type IconName } from '../inputs/icon.tsx'
import { marked, marks } from '../keys/marks.ts'
import { useHoldUntilReady, useKeyHold } from '../keys/use-key-hold.ts'
import { useWindowKeys } from '../keys/use-window-keys.ts'
import { ClearFilters } from './clear-filters.tsx'
import type { GrowingList } from './growing-list.ts'
import type { ListFilter } from './list-filter.ts'
import { isTypedInto, ListMore, ListPager } from './list-foot.tsx'
import type { PagedList } from './paged-list.ts'

export interface RowsProps<Row> {
  /** The name of the list. */
  label: string
  className?: string
  list: GrowingList<Row> | PagedList<Row>
  /** Left out where the list can't be narrowed. */
  filter?: ListFilter
  /** Shown when there are no rows and no filter hides any. */
  empty: { icon: IconName; text: string }
  /**
   * Makes rows pickable, by press and by arrow keys. Enter picks the first one after something else was searched for: who types a
   * name and Enter means that name.
   */
  onPick?: (id: string) => void
  picked?: string | null
  /** Called on Enter, for the row with the focus, or from the search for the first row. */
  onOpen?: (id: string) => void
}

interface ListFrameProps<Row> extends RowsProps<Row> {
  /** Stands above the rows, and stays in sight while they scroll. */
  above?: ReactNode
  /** The rows. Each pickable one has a button with the props of `pickButton`. */
  children: ReactNode
}

export const ListFrame = <Row,>(props: ListFrameProps<Row>) => {
  const { label, className = '', list, filter, empty, onPick, above, children } = props
  const place = useRef<HTMLDivElement>(null)
  const rows = useRef<HTMLDivElement>(null)
  useRowKeys(place, rows, props)

  // With other filters, or on another page, people read from the top.
  // biome-ignore lint/correctness/useExhaustiveDependencies: other rows are the reason
  useLayoutEffect(() => {
    if (rows.current) toFirstRow(rows.current)
  }, [list.question])

  return (
    <div ref={place} className={`list ${className}`} aria-busy={list.loading}>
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

/** The props of a row's button. Tab stops at one row only: the arrow keys lead to the others. */
export const pickButton = <Row,>({ list, picked = null, onPick }: RowsProps<Row>, row: Row) => {
  const id = list.idOf(row)
  const first = list.rows[0] && list.idOf(list.rows[0])
  return {
    type: 'button',
    ...marks({ row: id }),
    tabIndex: id === (picked ?? first) ? 0 : -1,
    'aria-pressed': id === picked,
    onClick: () => onPick?.(id),
  } as const
}

const useRowKeys = <Row,>(
  place: { current: HTMLElement | null },
  rows: { current: HTMLElement | null },
  { list, onPick, picked = null, onOpen }: RowsProps<Row>,
) => {
  const ids = list.rows.map(list.idOf)
  const keyHold = useKeyHold({ escapeGoesThrough: true })
  const holdUntilRead = useHoldUntilReady(keyHold, list.settled)

  /** With the focus outside the rows, an arrow key leads to the picked row first. */
  const onArrow = (event: KeyboardEvent) => {
    const { key, target } = event
    if ((key !== 'ArrowDown' && key !== 'ArrowUp') || event.defaultPrevented) return
    if (isTypedInto(target)) return
    event.preventDefault()
    // The key is meant for the rows that answer what was just typed.
    if (holdUntilRead(key)) return
    const inside = target instanceof Node && rows.current?.contains(target)
    const next = inside || !picked ? arrowPick(key, ids, picked) : picked
    if (next === null) return
    onPick?.(next)
    rows.current?.querySelector<HTMLElement>(marked('row', next))?.focus()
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
      // What is typed there next, once the person is back, looks for another row.
      if (target instanceof HTMLInputElement) target.select()
      if (found !== undefined) onOpen?.(found)
    },
    { active: onOpen !== undefined },
  )

  /** What was searched for when the picked row was picked. */
  const pickedFor = useRef(list.question)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another row is the reason
  useLayoutEffect(() => {
    pickedFor.current = list.question
  }, [picked])

  const onEnterInSearch = (event: KeyboardEvent) => {
    const { key, target } = event
    if (key !== 'Enter' || event.defaultPrevented || !(target instanceof HTMLInputElement)) return
    // Another list of the screen may have a search of its own.
    const isOurs = target.matches('search [type="search"]') && target.closest('section')?.contains(place.current)
    if (!isOurs || target.value === '' || holdUntilRead(key)) return
    const [first] = ids
    if ((picked === null || pickedFor.current !== list.question) && first !== undefined) onPick?.(first)
  }
  useWindowKeys(onEnterInSearch, { active: onPick !== undefined && onOpen === undefined })
}

/** The row that an arrow key leads to: no further than the ends, and to the first when none is picked. */
const arrowPick = (key: 'ArrowDown' | 'ArrowUp', ids: readonly string[], picked: string | null): string | null => {
  const at = picked === null ? -1 : ids.indexOf(picked)
  const next = at < 0 ? 0 : at + (key === 'ArrowDown' ? 1 : -1)
  return ids[Math.min(Math.max(next, 0), ids.length - 1)] ?? null
}

/**
 * In a low window the whole side of the screen scrolls, not the rows: then the top of the list is brought back into sight
 * too.
 */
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
