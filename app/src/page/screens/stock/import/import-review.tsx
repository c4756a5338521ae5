import { type ReactNode, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { flushSync } from 'react-dom'
import {
  IMPORT_SORTS,
  type ImportChoice,
  type ImportRowView,
  type ImportState,
  isUnconfirmed,
} from '../../../../shared/opening-import.ts'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { FilterChips, FilterSort } from '../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePicked } from '../../../kit/lists/picked.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { useDeeds } from '../../../kit/reads/use-deeds.ts'
import { ImportFoot, summaryText } from './import-foot.tsx'
import { ImportRowDetail } from './import-row-detail.tsx'
import { rowLine, rowName, rowTag } from './import-words.ts'
import type { useOpeningImport } from './use-opening-import.ts'

const IMPORT_PAGE = 40
const BEFORE = ['all', 'toConfirm', 'matched', 'new', 'problems'] as const
const AFTER = ['all', 'imported', 'notImported'] as const

/** The filter of the rows. It is remembered for the same workbook. */
export const useImportFilter = (done: boolean) =>
  useListFilter('import.list', { narrows: { filter: done ? AFTER : BEFORE }, keeps: { sort: IMPORT_SORTS } })

interface ImportReviewProps {
  head: ReactNode
  state: ImportState
  filter: ReturnType<typeof useImportFilter>
  opening: ReturnType<typeof useOpeningImport>
}

/**
 * The rows of the workbook, and the product that is chosen for each. After a row that waited for a choice comes the next that
 * waits.
 */
export const ImportReview = ({ head, state, filter, opening }: ImportReviewProps) => {
  const { counts, failure } = state
  const done = state.phase === 'done'
  const list = useGrowingList(
    filter.asked,
    question => writerClient.openingImport({ type: 'importRows', ...question }),
    ({ row }) => String(row),
    IMPORT_PAGE,
  )
  /** An empty list of rows that wait means that all is done, not that the filter hides some. */
  const noneWaits = list.rows.length === 0 && filter.values.filter === 'toConfirm' && filter.asked.text === ''
  const { shown, picked, pick } = usePicked(list)
  const deeds = useDeeds(list, { onChanged: opening.again, focus: 'stays' })
  const place = useRef<HTMLDivElement>(null)
  const toChoices = () => {
    const choice = (which = '') => place.current?.querySelector<HTMLElement>(`.import-choices > button${which}`)
    ;(choice('[aria-pressed="true"]') ?? choice('[data-likeliest]') ?? choice())?.focus()
  }

  /** Where the row stood that was just settled; null once somebody has turned to another one by themselves. */
  const settled = useRef<{ row: number; at: number } | null>(null)
  const turnTo = (id: string) => {
    settled.current = null
    deeds.forget()
    pick(id)
  }
  const choose = (row: ImportRowView, choice: ImportChoice) =>
    deeds.run(async () => {
      const from = { row: row.row, at: list.rows.indexOf(row) }
      settled.current = isUnconfirmed(row) ? from : null
      const answer = await writerClient.openingImport({ type: 'chooseForRow', row: row.row, choice }).catch(error => {
        settled.current = null
        throw error
      })
      const waits = isUnconfirmed(answer.row)
      if (waits) settled.current = null
      // The row may still wait for its pack, while those of the others are known.
      const together = answer.alsoChosen + (waits ? 0 : 1)
      if (answer.alsoChosen === 0 || together === 1) return ''
      return t('import.chosenForAll', { count: formatCount(together), name: row.cells.name ?? '' })
    })

  const goOn = useEffectEvent((typing: boolean) => {
    if (!settled.current) return
    const { row, at } = settled.current
    settled.current = null
    // The next row that waits may have taken the place of the settled one.
    const waits = (one: ImportRowView) => one.row !== row && isUnconfirmed(one)
    const next = list.rows.slice(at).find(waits) ?? list.rows.find(waits)
    if (!next) return
    flushSync(() => pick(String(next.row)))
    if (!typing) toChoices()
  })
  useLayoutEffect(() => {
    if (deeds.busy) return
    // A person who is typing in the search by now stays there.
    const typing = document.activeElement?.matches('input, select') ?? false
    queueMicrotask(() => goOn(typing))
  }, [deeds.busy])

  return (
    <div className="one-side import-review" ref={place}>
      <div className="sides" ref={deeds.placeRef}>
        <section className="side-ground">
          {head}
          {done && failure && <ErrorLine>{t(`import.failure.${failure}`, { file: state.fileName ?? '' })}</ErrorLine>}
          <ListToolbar
            label={t('import.rows')}
            filter={filter}
            searchLabel={t('import.search')}
            searchPlaceholder={t('import.searchPlaceholder')}
            autoFocus
            order={<FilterSort filter={filter} of="sort" words="import.sort" />}
          >
            <FilterChips filter={filter} of="filter" label="import.filter" countOf={one => counts[one]} />
          </ListToolbar>
          <List
            label={t('import.rows')}
            className="import-rows"
            list={list}
            filter={noneWaits ? undefined : filter}
            empty={noneWaits ? { icon: 'check', text: summaryText(state) } : { icon: 'sheet', text: t('import.none') }}
            picked={picked}
            onPick={turnTo}
            onOpen={id => {
              flushSync(() => turnTo(id))
              toChoices()
            }}
          >
            {row => {
              const tag = rowTag(row, done)
              return (
                <>
                  <span className="figures">{formatCount(row.row)}</span>
                  <span className="two-lines">
                    <b className="cut">{rowName(row)}</b>
                    <span className="help cut">{rowLine(row)}</span>
                  </span>
                  <span className={`tag ${tag.look}`}>{tag.text}</span>
                </>
              )
            }}
          </List>
        </section>
        <aside className="side-paper">
          {shown ? (
            <ImportRowDetail
              key={shown.row}
              row={shown}
              done={done}
              busy={deeds.busy}
              problem={deeds.problemAt()}
              onChoose={choice => choose(shown, choice)}
            />
          ) : (
            !list.loading && <p className="empty-place">{t('import.pick')}</p>
          )}
        </aside>
      </div>
      <ImportFoot
        state={state}
        opening={opening}
        said={deeds.doneAt()}
        onShowNotImported={
          filter.values.filter === 'notImported' ? null : () => filter.choose({ filter: 'notImported' })
        }
      />
    </div>
  )
}
