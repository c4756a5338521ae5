/** The list of the pharmacy's returns, from all PCs. */
import { RETURN_FILTERS, RETURN_SORTS } from '@corvessa/domain-core/rules'
import type { ReactNode } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../kit/clients/writer-client.ts'
import { LocalMoney } from '../../kit/formats/local-money.tsx'
import { FilterChips, FilterDays, FilterSort } from '../../kit/lists/filters.tsx'
import { useGrowingList } from '../../kit/lists/growing-list.ts'
import { List } from '../../kit/lists/list.tsx'
import { useListFilter } from '../../kit/lists/list-filter.ts'
import { ListToolbar } from '../../kit/lists/toolbar.tsx'
import { returnWhen } from './return-words.ts'
import './return-lists.css'

/**
 * One row as the query 'returns' gives it, so the type follows the query and isn't kept by hand.
 */
export type MadeReturn = RowOf<'returns'>

/** Reads the returns. The filter is remembered under `name`. */
export const useMadeReturns = (name: string) => {
  // `filter` and `sort` are the names that the chips and the sort of the list below point to with
  // `of`. They also become fields of the query, so renaming one here means renaming it in all
  // these places.
  const filter = useListFilter(name, {
    narrows: { filter: RETURN_FILTERS },
    keeps: { sort: RETURN_SORTS },
    days: 'any',
  })
  // A row's identity is its `returnId`, the same id that is handed to `onPick` and `onOpen`. The
  // return number is only for people to read.
  const list = useGrowingList(
    filter.asked,
    question => writerClient.query({ type: 'returns', ...question }),
    made => made.returnId,
  )
  // The two belong together: the rows answer what this filter asks. Handing the list on with
  // another filter would make the toolbar speak of other rows than those shown.
  return { filter, list }
}

interface MadeReturnsListProps {
  /**
   * The screen calls the hook and passes its result in, so it can use the same rows itself,
   * outside the list.
   */
  returns: ReturnType<typeof useMadeReturns>
  /** Leads to the screen's other list. */
  views: ReactNode
  /**
   * The `returnId` of the marked row, or null when none is marked. The screen holds it, not this
   * list.
   */
  picked: string | null
  onPick: (returnId: string) => void
  /**
   * May be left out by a screen in which a return can be picked but not opened.
   */
  onOpen?: (returnId: string) => void
}

/**
 * Has no state of its own: rows and filter come from useMadeReturns, the pick from the screen.
 * Each row shows the return's number, the receipt it belongs to with the time, its tags and its
 * total.
 */
export const MadeReturnsList = ({ returns: { filter, list }, views, picked, onPick, onOpen }: MadeReturnsListProps) => (
  <>
    <ListToolbar
      label={t('returns.madeList')}
      filter={filter}
      searchLabel={t('returns.searchMade')}
      searchPlaceholder={t('returns.searchMadePlaceholder')}
      autoFocus
      before={views}
      order={<FilterSort filter={filter} of="sort" words="returns.sort" />}
    >
      <FilterChips filter={filter} of="filter" label="returns.madeFilter" />
      <FilterDays filter={filter} />
    </ListToolbar>
    <List
      label={t('returns.madeList')}
      className="returns-list"
      list={list}
      filter={filter}
      empty={{ icon: 'undo', text: t('returns.noReturns') }}
      {...{ picked, onPick, onOpen }}
    >
      {made => (
        <>
          <b>{made.returnNumber}</b>
          <span className="help">
            {t('returns.madeMeta', { receiptNumber: made.receiptNumber, when: returnWhen(made.at) })}
          </span>
          <span className="tags">
            <ReturnTags made={made} />
          </span>
          <LocalMoney>{made.total}</LocalMoney>
        </>
      )}
    </List>
  </>
)

/**
 * Credit and written-off goods are independent of each other and of the matching, while `matching`
 * adds one tag at most. A return with a credit of 5, nothing written off and a matching of
 * 'waiting' shows two tags: credit, then waiting. Any other value of `matching` than these three
 * adds none.
 */
const ReturnTags = ({ made: { credit, writtenOff, matching } }: { made: MadeReturn }) => (
  <>
    {credit > 0 && <span className="tag">{t('returns.creditTag')}</span>}
    {writtenOff > 0 && <span className="tag">{t('returns.writtenOffTag')}</span>}
    {matching === 'waiting' && <span className="tag tag-warn">{t('returns.waitingTag')}</span>}
    {matching === 'noMatch' && <span className="tag tag-bad">{t('returns.noMatchTag')}</span>}
    {matching === 'mismatch' && <span className="tag tag-bad">{t('returns.mismatchTag')}</span>}
  </>
)
