/*
 * Shows the exceptions that match the filters in a list, with the details of one of them beside
 * it. The filter values and the day make up the question of the growing list, its rows feed the
 * picked exception, and that one is drawn by ExceptionDetail. Marking an exception as seen goes to
 * the writer first; only then is the row dropped or kept, and pick and focus move on. While a
 * reference is being typed, typesReference holds the shown exception in place and refuses both
 * marking and picking another.
 */
import {
  EXCEPTION_CATEGORIES,
  EXCEPTION_LIST,
  EXCEPTION_SORTS,
  type ExceptionCategory,
  type ExceptionKind,
} from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../../../shared/texts/index.ts'
import { type AnswerOf, errorCodeOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { useToday } from '../../../kit/formats/clock.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { marked } from '../../../kit/keys/marks.ts'
import { FilterChips, FilterDays, FilterSelect, FilterSort } from '../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePicked } from '../../../kit/lists/picked.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { useDeeds } from '../../../kit/reads/use-deeds.ts'
import type { ScreenProps } from '../../screen-props.ts'
import { useOversight, whenText } from '../oversight.ts'
import { ExceptionDetail } from './exception-detail.tsx'
import { type Exception, exceptionText, lateMomoCount, lateMomoText } from './exception-words.ts'
import './exceptions.css'

/**
 * The query knows this filter as an optional boolean: "unseen" is sent as seen: false, "seen" as
 * seen: true, and "all" leaves the field out. The same words end the text keys of the empty list,
 * so a new value needs a text under exceptions.none too.
 */
const SEEN = ['unseen', 'seen', 'all'] as const

/** The values of the filter: a whole category, or one kind of exception in it. */
const KINDS = EXCEPTION_CATEGORIES.flatMap(category => {
  // Whole categories and single kinds share one filter, so each value carries a prefix that says
  // which of the two it is. The list's question splits it at the colon again; the two places must
  // agree on the prefixes.
  const group = t(`exceptions.category.${category}`)
  return [
    { value: `category:${category}`, label: t('exceptions.wholeGroup', { group }), group },
    ...EXCEPTION_LIST[category].map(kind => ({
      value: `kind:${kind}`,
      label: t(`exceptions.kindName.${kind}`),
      group,
    })),
  ]
})

/**
 * Handed to usePicked only while a reference is being typed, so that the shown exception can be
 * read by its id after the list has lost it.
 */
const readOne = (entryId: string): Promise<AnswerOf<'exception'>> => writerClient.query({ type: 'exception', entryId })

/** The exceptions that an owner should look at, one after the other. */
export const ExceptionsScreen = ({ session, counts, onGoTo, onChanged }: ScreenProps) => {
  const oversight = useOversight()
  const { pcOf, showPcs, people, pcs } = oversight
  // The kinds are known from the start, but people and pcs are null as long as there is no answer
  // for them, so anyOf gets null at first.
  const filter = useListFilter('oversight.exceptions', {
    narrows: { kind: { anyOf: KINDS }, staffMemberId: { anyOf: people }, deviceId: { anyOf: pcs } },
    keeps: { seen: SEEN, sort: EXCEPTION_SORTS },
    days: 'any',
  })
  const today = useToday(TIME_ZONE)
  const list = useGrowingList(
    // With the day in the question, the list is read anew each day.
    { ...filter.asked, today },
    ({ today: _, kind = '', seen, ...question }) => {
      // "kind:x" gives by = "kind" and chosen = "x", so only the field kind is sent. With nothing
      // chosen, kind splits into a single part that is neither prefix, and both fields stay out.
      // The casts below hold because KINDS builds its values from the same rules lists. The day is
      // taken out above, as it only serves to change the question.
      const [by, chosen] = kind.split(':')
      return writerClient.query({
        type: 'exceptions',
        ...question,
        ...(seen !== 'all' && { seen: seen === 'seen' }),
        ...(by === 'category' && { category: chosen as ExceptionCategory }),
        ...(by === 'kind' && { kind: chosen as ExceptionKind }),
      })
    },
    exception => exception.entryId,
  )
  // Set by ExceptionDetail through onTyping. It is kept up here because the rows and markSeen,
  // which could both take the shown exception away, have to know of it as well.
  const [typesReference, setTypesReference] = useState(false)
  // An exception that has left the list can't be marked as seen, so it isn't shown any longer. One with a reference being
  // typed stays.
  const { shown, picked, pick, leave } = usePicked(list, typesReference ? { readOne } : {})
  const deeds = useDeeds(list, {
    otherProblem: 'exceptions.other',
    onChanged: () => onChanged(),
    focus: 'stays',
  })

  // Finds the row in the page itself, so the row must have been drawn before this is called. When
  // there is no such row, the focus stays where it is.
  const focusRow = (entryId: string) => {
    const row = document.querySelector<HTMLElement>(`.exceptions-list ${marked('row', entryId)}`)
    row?.focus()
  }

  /** Marks an exception as seen. Answers "gone" when there is nothing to mark: records of another PC may have settled it. */
  const mark = (entryId: string): Promise<'seen' | 'gone'> =>
    writerClient.execute({ type: 'markExceptionSeen', entryId }).then(
      () => 'seen',
      error => {
        // Only this one code counts as an answer. Any other error is thrown on to deeds.run, and
        // the list stays as it was.
        if (errorCodeOf(error) === 'unknownException') return 'gone'
        throw error
      },
    )

  /** What was typed would go with the exception that is shown. */
  const refuseToLeave = () => deeds.refuse(t('exceptions.momo.notAdded'))

  const markSeen = ({ entryId }: Exception) => {
    if (typesReference) return refuseToLeave()
    // The place is looked up before the write, because it is the only way to find the neighbours
    // once the exception is to leave.
    const at = list.rows.findIndex(row => row.entryId === entryId)
    deeds.run(async () => {
      // The write is awaited before anything changes on the screen. The row leaves when there was
      // nothing left to mark, or when the filter shows unseen ones only; under "seen" and "all" it
      // stays and is picked again.
      const leaves = (await mark(entryId)) === 'gone' || filter.values.seen === 'unseen'
      // Of rows A, B and C, when B leaves the next is C, and when C leaves it is B. When the only
      // row leaves there is no next, and leave() is called instead of pick. This has to be worked
      // out before list.drop, while the places still hold.
      const next = leaves ? (list.rows[at + 1] ?? list.rows[at - 1]) : list.rows[at]
      // Drawn at once, so that keys typed meanwhile find the next exception.
      flushSync(() => {
        if (leaves) list.drop(entryId)
        if (next) pick(next.entryId)
        else leave()
      })
      // Comes after flushSync, since focusRow can only find a row that is already in the page.
      if (next) focusRow(next.entryId)
      return ''
    })
  }

  return (
    <div className="sides" ref={deeds.placeRef}>
      <section className="side-ground">
        <header>
          <h1>{t('nav.screen.exceptions')}</h1>
          <p className="intro">{t('oversight.exceptionsIntro')}</p>
        </header>
        <ListToolbar
          label={t('nav.screen.exceptions')}
          filter={filter}
          searchLabel={t('exceptions.search')}
          searchPlaceholder={t('exceptions.searchPlaceholder')}
          autoFocus
          order={<FilterSort filter={filter} of="sort" words="exceptions.sort" />}
        >
          <FilterChips
            filter={filter}
            of="seen"
            label="exceptions.filter"
            words="exceptions.seen"
            countOf={seen => (seen === 'unseen' ? counts.unseen : undefined)}
          />
          <FilterSelect filter={filter} of="kind" label="exceptions.kindFilter" any="exceptions.allKinds" />
          <FilterSelect filter={filter} of="staffMemberId" label="exceptions.staff" any="activity.anyone" />
          {(showPcs || filter.values.deviceId !== '') && (
            <FilterSelect filter={filter} of="deviceId" label="activity.device" any="activity.anyDevice" />
          )}
          <FilterDays filter={filter} />
        </ListToolbar>
        <List
          label={t('nav.screen.exceptions')}
          className="exceptions-list"
          list={list}
          filter={filter}
          empty={{ icon: 'check', text: t(`exceptions.none.${filter.values.seen}`) }}
          picked={picked}
          onPick={id => (typesReference && id !== shown?.entryId ? refuseToLeave() : pick(id))}
        >
          {exception => {
            // An exception without momoPayments is counted as having an empty list of them, and
            // the tag is left out unless the count is above zero.
            const { category, at, seen, momoPayments } = exception
            const late = lateMomoCount(momoPayments ?? [])
            return (
              <>
                <i className={`dot of-${category}`} />
                <span className={seen ? 'two-lines exceptions-seen' : 'two-lines'}>
                  <b>{exceptionText(exception, pcOf)}</b>
                  <span className="help">
                    {[
                      t(`exceptions.category.${category as ExceptionCategory}`),
                      whenText(at),
                      seen && t('exceptions.seenTag'),
                    ]
                      .filter(Boolean)
                      .join(t('list.separator'))}
                  </span>
                </span>
                {late > 0 && <span className="tag">{lateMomoText(late)}</span>}
              </>
            )
          }}
        </List>
      </section>
      <aside
        className="side-paper"
        // The first exception is shown without being picked. Once somebody works on it, it counts as picked, and stays.
        onFocus={() => picked !== null && pick(picked)}
      >
        {shown && (
          <ExceptionDetail
            key={shown.entryId}
            exception={shown}
            oversight={oversight}
            session={session}
            busy={deeds.busy}
            problem={deeds.problemAt()}
            onGoTo={onGoTo}
            onMarkSeen={() => markSeen(shown)}
            onTyping={isTyping => {
              setTypesReference(isTyping)
              deeds.forget()
            }}
            onPutRight={() => {
              // What the detail puts right doesn't pass through deeds.run of this screen, so the
              // list is read again and onChanged is called by hand.
              list.refresh()
              onChanged()
            }}
          />
        )}
      </aside>
    </div>
  )
}
