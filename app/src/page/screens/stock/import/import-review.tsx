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
import { focusSearch } from '../../../kit/inputs/focus.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { DoneNotice, ErrorLine } from '../../../kit/inputs/notice.tsx'
import { FilterChips, FilterSort } from '../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePicked } from '../../../kit/lists/picked.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { useDeeds } from '../../../kit/reads/use-deeds.ts'
import { ImportFoot } from './import-foot.tsx'
import { ImportRowDetail } from './import-row-detail.tsx'
import { rowLine, rowName, rowTag } from './import-words.ts'
import type { useOpeningImport } from './use-opening-import.ts'

const IMPORT_PAGE = 40
const BEFORE = ['all', 'toConfirm', 'matched', 'new', 'problems'] as const
const AFTER = ['all', 'imported', 'notImported'] as const

interface ImportReviewProps {
  head: ReactNode
  state: ImportState
  opening: ReturnType<typeof useOpeningImport>
}

/** The workbook's rows, and what each shall be: one that waits for somebody leads to the next one that does. */
export const ImportReview = ({ head, state, opening }: ImportReviewProps) => {
  const { phase, counts, failure, result } = state
  const done = phase === 'done'
  const filter = useListFilter('import.list', {
    narrows: { filter: done ? AFTER : BEFORE },
    keeps: { sort: IMPORT_SORTS },
  })
  const list = useGrowingList(
    { ...filter.asked, phase },
    ({ phase: _, ...question }) => writerClient.openingImport({ type: 'importRows', ...question }),
    ({ row }) => String(row),
    IMPORT_PAGE,
  )
  const { shown, picked, pick } = usePicked(list)
  const deeds = useDeeds(list, { onChanged: opening.again, focus: 'stays' })
  const place = useRef<HTMLDivElement>(null)
  const toChoices = () => {
    const choices = place.current?.querySelectorAll<HTMLElement>('.import-choices > :enabled') ?? []
    const chosen = [...choices].find(choice => choice.ariaPressed === 'true')
    ;(chosen ?? choices[0])?.focus()
  }

  /** Where the row stood that was just settled. */
  const settled = useRef<{ row: number; at: number } | null>(null)
  const choose = (row: ImportRowView, choice: ImportChoice) =>
    deeds.run(async () => {
      const answer = await writerClient.openingImport({ type: 'chooseForRow', row: row.row, choice })
      if (isUnconfirmed(row) && !isUnconfirmed(answer.row))
        settled.current = { row: row.row, at: list.rows.indexOf(row) }
      if (answer.alsoChosen === 0) return ''
      return t('import.chosenForAll', { count: formatCount(answer.alsoChosen + 1), name: row.cells.name ?? '' })
    })

  const goOn = useEffectEvent(() => {
    const { row, at } = settled.current ?? {}
    settled.current = null
    // What waits may stand where the settled one stood, which the list lacks by now.
    const waits = (one: ImportRowView) => one.row !== row && isUnconfirmed(one)
    const next = list.rows.slice(at).find(waits) ?? list.rows.find(waits)
    if (!next) return
    flushSync(() => pick(String(next.row)))
    toChoices()
  })
  useLayoutEffect(() => {
    if (!deeds.busy && settled.current) queueMicrotask(goOn)
  }, [deeds.busy])

  // The button that began the import has gone with it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the next phase is the reason
  useLayoutEffect(() => {
    if (place.current && document.activeElement === document.body) focusSearch(place.current)
  }, [phase])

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
            filter={filter}
            empty={{ icon: 'sheet', text: t('import.none') }}
            picked={picked}
            onPick={id => {
              deeds.forget()
              pick(id)
            }}
            onOpen={id => {
              flushSync(() => pick(id))
              toChoices()
            }}
          >
            {row => {
              const tag = rowTag(row, done)
              return (
                <>
                  <span className="figures">{formatCount(row.row)}</span>
                  <span className="two-lines">
                    <b>{rowName(row)}</b>
                    <span className="help">{rowLine(row)}</span>
                  </span>
                  <span className={`tag ${tag.look}`}>{tag.text}</span>
                </>
              )
            }}
          </List>
          {done && result && !list.loading && (
            <ImportOutcome
              state={state}
              result={result}
              onShowNotImported={
                filter.values.filter === 'notImported' ? null : () => filter.choose({ filter: 'notImported' })
              }
            />
          )}
        </section>
        <aside className="side-paper">
          {shown ? (
            <ImportRowDetail
              key={shown.row}
              row={shown}
              done={done}
              mayChoose={phase === 'review'}
              busy={deeds.busy}
              problem={deeds.problemAt()}
              onChoose={choice => choose(shown, choice)}
            />
          ) : (
            !list.loading && <p className="empty-place">{t('import.pick')}</p>
          )}
        </aside>
      </div>
      <ImportFoot state={state} opening={opening} said={deeds.doneAt()} />
    </div>
  )
}

interface ImportOutcomeProps {
  state: ImportState
  result: NonNullable<ImportState['result']>
  onShowNotImported: (() => void) | null
}

/** What came of it; where nothing was imported, that is no success. */
const ImportOutcome = ({ state: { counts }, result, onShowNotImported }: ImportOutcomeProps) => {
  const imported = t('import.done', {
    rows: formatCount(counts.imported),
    products: formatCount(result.products),
    added: formatCount(result.newProducts),
  })
  const left = counts.notImported
  const leftText =
    left === 1 ? t('import.doneNotImportedOne') : t('import.doneNotImported', { count: formatCount(left) })
  const text = left === 0 ? imported : `${imported} ${leftText}`
  const show = left > 0 && onShowNotImported && (
    <button type="button" className="button" onClick={onShowNotImported}>
      {t('import.showNotImported')}
    </button>
  )
  if (counts.imported > 0) return <DoneNotice text={text}>{show}</DoneNotice>
  return (
    <div className="to-decide" role="status">
      <p>
        <Icon name="alert" />
        {text}
        {show}
      </p>
    </div>
  )
}
