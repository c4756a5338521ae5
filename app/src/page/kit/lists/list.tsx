import { type ReactNode, useRef } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { Icon, type IconName } from '../inputs/icon.tsx'
import { useHoldUntilReady, useKeyHold } from '../keys/use-key-hold.ts'
import { useWindowKeys } from '../keys/use-window-keys.ts'
import type { GrowingList } from './growing-list.ts'
import type { ListFilter } from './list-filter.ts'
import { ListMore, ListPager } from './list-foot.tsx'
import type { PagedList } from './paged-list.ts'

interface ListProps<Row> {
  label: string
  /** Says the columns of its rows, in --columns. */
  className: string
  list: GrowingList<Row> | PagedList<Row>
  /** Left out where nothing narrows the list. */
  filter?: ListFilter
  /** What is said in place of the rows when there are none at all. */
  empty: { icon: IconName; text: string }
  /** The names of its columns, where the cells don't speak for themselves. */
  columns?: readonly string[]
  /** The cells of a row. */
  children: (row: Row) => ReactNode
  /** With it, rows can be picked, by the arrow keys too. */
  onPick?: (id: string) => void
  picked?: string | null
  /** What Enter does with a row: the one that has the focus, or the first one found for what stands in the search. */
  onOpen?: (id: string) => void
}

/** The rows of a list and how much of it they are; or, in their place, why there are none. */
export const List = <Row,>(props: ListProps<Row>) => {
  const { label, className, list, filter, empty, columns, children, onPick, picked, onOpen } = props
  const rows = useRef<HTMLDivElement>(null)
  const { idOf } = list
  const first = list.rows[0] && idOf(list.rows[0])

  const keyHold = useKeyHold({ toHandlers: true, escapeGoesThrough: true })
  const holdUntilRead = useHoldUntilReady(keyHold, list.settled)

  /** From elsewhere on the screen an arrow key leads to the row that is picked already. */
  const onKey = (event: KeyboardEvent) => {
    const { key, target } = event
    if ((key !== 'ArrowDown' && key !== 'ArrowUp') || event.defaultPrevented) return
    if (target instanceof Element && target.matches('select, textarea, [type="radio"]')) return
    event.preventDefault()
    // It is meant for the rows to what was typed, not for those before.
    if (holdUntilRead(key)) return
    const ids = list.rows.map(idOf)
    const inside = target instanceof Node && rows.current?.contains(target)
    const next = inside || !picked ? arrowPick(key, ids, picked ?? null) : picked
    if (next === null) return
    onPick?.(next)
    rows.current?.querySelectorAll<HTMLElement>('.row')[ids.indexOf(next)]?.focus()
  }
  useWindowKeys(onKey, { active: onPick !== undefined })

  useWindowKeys(
    event => {
      const { key, target } = event
      if (key !== 'Enter' || event.defaultPrevented || !(target instanceof Element)) return
      const row = rows.current?.contains(target) ? target.closest('.row') : null
      if (!row && !target.matches('search [type="search"]')) return
      event.preventDefault()
      if (holdUntilRead(key)) return
      const place = row ? [...(rows.current?.querySelectorAll('.row') ?? [])].indexOf(row) : 0
      const found = list.rows[place]
      if (found) onOpen?.(idOf(found))
    },
    { active: onOpen !== undefined },
  )

  return (
    <div className={`list ${className}`} aria-busy={list.loading}>
      {columns && list.rows.length > 0 && (
        <div className="row list-columns">
          {columns.map(column => (
            <span key={column}>{column}</span>
          ))}
        </div>
      )}
      {list.rows.length > 0 && (
        // Rows that can't be picked scroll by keyboard all the same.
        // biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see
        <div ref={rows} className="rows" role="group" aria-label={label} tabIndex={onPick ? undefined : 0}>
          {list.rows.map(row => {
            const id = idOf(row)
            if (!onPick) {
              return (
                <div key={id} className="row">
                  {children(row)}
                </div>
              )
            }
            return (
              // The rows are one stop for Tab: the arrows lead from one to the next.
              <button
                key={id}
                type="button"
                className="row"
                tabIndex={id === (picked ?? first) ? 0 : -1}
                aria-pressed={id === picked}
                onClick={() => onPick(id)}
              >
                {children(row)}
              </button>
            )
          })}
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

/** The row that an arrow key leads to: it stops at both ends, and begins at the top when none is picked. */
const arrowPick = (key: 'ArrowDown' | 'ArrowUp', ids: readonly string[], picked: string | null): string | null => {
  const at = picked === null ? -1 : ids.indexOf(picked)
  const next = at < 0 ? 0 : at + (key === 'ArrowDown' ? 1 : -1)
  return ids[Math.min(Math.max(next, 0), ids.length - 1)] ?? null
}

const Foot = <Row,>({ label, list }: Pick<ListProps<Row>, 'label' | 'list'>) =>
  'more' in list ? <ListMore list={list} /> : <ListPager label={t('list.pages', { list: label })} list={list} />

const NoRows = ({ loading, filter, empty }: { loading: boolean } & Pick<ListProps<unknown>, 'filter' | 'empty'>) => {
  if (loading) return <p className="empty-place list-reading">{t('list.reading')}</p>
  return (
    <div className="empty-place" role="status">
      <span className="badge-round">
        <Icon name={filter?.filtered ? 'search' : empty.icon} size={24} />
      </span>
      <p>{filter?.filtered ? t('list.noMatches') : empty.text}</p>
      {filter?.filtered && (
        <button type="button" className="button" onClick={filter.clear}>
          {t('list.clearAll')}
        </button>
      )}
    </div>
  )
}
