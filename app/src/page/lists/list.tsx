import { type ReactNode, useRef } from 'react'
import { t } from '../../shared/texts/index.ts'
import { formatCount } from '../formats/days.ts'
import { Icon, type IconName } from '../inputs/icon.tsx'
import { ErrorLine } from '../inputs/notice.tsx'
import { useWindowKeys } from '../keys/use-window-keys.ts'
import type { GrowingList } from './growing-list.ts'
import type { ListFilter } from './list-filter.ts'

interface ListProps<Row> {
  label: string
  /** Says the columns of its rows, in --columns. */
  className: string
  list: GrowingList<Row>
  filter: ListFilter
  /** What is said in place of the rows when there are none at all. */
  empty: { icon: IconName; text: string }
  /** The cells of a row. */
  children: (row: Row) => ReactNode
  /** With it, rows can be picked, by the arrow keys too. */
  onPick?: (id: string) => void
  picked?: string | null
}

/** The rows of a list and how much of it they are; or, in their place, why there are none. */
export const List = <Row,>({ label, className, list, filter, empty, children, onPick, picked }: ListProps<Row>) => {
  const rows = useRef<HTMLDivElement>(null)
  const { idOf } = list
  const first = list.rows[0] && idOf(list.rows[0])

  /** From elsewhere on the screen an arrow key leads to the row that is picked already. */
  const onKey = (event: KeyboardEvent) => {
    if (event.defaultPrevented || event.target instanceof HTMLSelectElement) return
    const inside = event.target instanceof Node && rows.current?.contains(event.target)
    const led = arrowPick(event.key, list.rows.map(idOf), picked ?? null)
    const next = led !== null && !inside ? (picked ?? led) : led
    if (next === null) return
    event.preventDefault()
    onPick?.(next)
    rows.current?.querySelectorAll<HTMLElement>('.row')[list.rows.findIndex(row => idOf(row) === next)]?.focus()
  }
  useWindowKeys(onKey, { active: onPick !== undefined })

  return (
    <div className={`list ${className}`} aria-busy={list.loading}>
      {list.rows.length > 0 && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see
        <div ref={rows} className="rows" role="group" aria-label={label}>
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
      {list.rows.length > 0 || list.failed ? (
        <ListFoot list={list} />
      ) : (
        <NoRows loading={list.loading} filter={filter} empty={empty} />
      )}
    </div>
  )
}

/** The row that an arrow key leads to: it stops at both ends, and begins at the top when none is picked. */
export const arrowPick = (key: string, ids: readonly string[], picked: string | null): string | null => {
  if (key !== 'ArrowDown' && key !== 'ArrowUp') return null
  const at = picked === null ? -1 : ids.indexOf(picked)
  const next = at < 0 ? 0 : at + (key === 'ArrowDown' ? 1 : -1)
  return ids[Math.min(Math.max(next, 0), ids.length - 1)] ?? null
}

/** How much of the list is shown, and the rest of it; or that it could not be read. */
const ListFoot = <Row,>({ list }: { list: GrowingList<Row> }) => (
  <div className="list-foot">
    {list.failed ? (
      <ErrorLine>{t('list.failed')}</ErrorLine>
    ) : (
      <span role="status">
        {t('list.showing', { shown: formatCount(list.rows.length), total: formatCount(list.total) })}
      </span>
    )}
    {list.failed && (
      <button type="button" className="button" disabled={!list.settled} onClick={list.refresh}>
        {t('list.retry')}
      </button>
    )}
    {list.hasMore && !list.failed && (
      <button type="button" className="button button-quiet" disabled={list.loadingMore} onClick={list.more}>
        {t('list.more', { count: formatCount(list.moreCount) })}
      </button>
    )}
  </div>
)

const NoRows = ({ loading, filter, empty }: { loading: boolean } & Pick<ListProps<unknown>, 'filter' | 'empty'>) => {
  if (loading) return <p className="empty-place list-reading">{t('list.reading')}</p>
  return (
    <div className="empty-place" role="status">
      <span className="badge-round">
        <Icon name={filter.filtered ? 'search' : empty.icon} size={24} />
      </span>
      <p>{filter.filtered ? t('list.noMatches') : empty.text}</p>
      {filter.filtered && (
        <button type="button" className="button" onClick={filter.clear}>
          {t('list.clearAll')}
        </button>
      )}
    </div>
  )
}
