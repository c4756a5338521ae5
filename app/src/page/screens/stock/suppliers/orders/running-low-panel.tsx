import { countedUnit } from '@corvessa/domain-core/rules'
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { writerClient } from '../../../../kit/clients/writer-client.ts'
import { useToday } from '../../../../kit/formats/clock.ts'
import { TIME_ZONE } from '../../../../kit/formats/country.ts'
import { formatCount } from '../../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../../kit/formats/labels.ts'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { WarningLine } from '../../../../kit/inputs/notice.tsx'
import { useGrowingList } from '../../../../kit/lists/growing-list.ts'
import { useListFilter } from '../../../../kit/lists/list-filter.ts'
import { ListFrame } from '../../../../kit/lists/list-frame.tsx'
import { ListToolbar } from '../../../../kit/lists/toolbar.tsx'
import { usePcsList } from '../../../../kit/reads/pcs-list.ts'
import { FreshnessNote } from '../../freshness-note.tsx'
import type { PickedSupplier } from '../../supplier-reads.ts'
import { coverReasonText, onHandText, runningLowGroups, type Suggestion, suggestedPacks } from './running-low.ts'

const WIDE_SCREEN_QUERY = '(min-width: 1200px)'
const SUGGESTIONS_SHOWN = 8
const SUGGESTIONS_AT_ONCE = 200

export const startsOpen = (): boolean => window.matchMedia(WIDE_SCREEN_QUERY).matches

interface RunningLowPanelProps {
  open: boolean
  onOpen: (open: boolean) => void
  supplier: PickedSupplier | null
  /** The ids of the products that are on the order. */
  ordered: ReadonlySet<string>
  onAdd: (suggestions: readonly Suggestion[]) => void
}

/** Lists the stock that the pharmacy will soon run out of, to be added to the order beside it. */
export const RunningLowPanel = ({ open, onOpen, supplier, ordered, onAdd }: RunningLowPanelProps) => {
  const day = useToday(TIME_ZONE)
  const filter = useListFilter(null)
  const { text } = filter.asked
  const supplierId = supplier?.supplierId ?? null
  const asked = { day, ...(supplierId !== null && { supplierId }), ...(text && { text }) }
  const list = useGrowingList(
    asked,
    // Asked last, so that a search for products doesn't wait for it.
    question => writerClient.queryLast({ type: 'reorderSuggestions', ...question }),
    suggestion => suggestion.stockItemId,
    SUGGESTIONS_SHOWN,
    supplierId,
  )

  return (
    <aside className="side-paper running-low">
      <button type="button" className="running-low-head" aria-expanded={open} onClick={() => onOpen(!open)}>
        <h2>{t('runningLow.title')}</h2>
        {!filter.filtered && !list.loading && !list.failed && <span className="tag">{formatCount(list.total)}</span>}
        <Icon name={open ? 'chevronRight' : 'chevronDown'} />
      </button>
      {open && (
        <div className="running-low-body">
          <Freshness />
          <ListToolbar
            label={t('runningLow.title')}
            filter={filter}
            searchLabel={t('runningLow.search')}
            searchPlaceholder={t('runningLow.searchPlaceholder')}
          />
          <ListFrame
            label={t('runningLow.title')}
            list={list}
            filter={filter}
            empty={{ icon: 'check', text: t('runningLow.empty') }}
          >
            <Suggestions
              suggestions={list.rows}
              supplier={supplier}
              searched={filter.filtered}
              more={list.hasMore}
              {...{ day, ordered, onAdd }}
            />
          </ListFrame>
        </div>
      )}
    </aside>
  )
}

const Freshness = () => <FreshnessNote pcs={usePcsList()} />

interface SuggestionsProps extends Pick<RunningLowPanelProps, 'supplier' | 'ordered' | 'onAdd'> {
  day: string
  suggestions: readonly Suggestion[]
  searched: boolean
  more: boolean
}

/** The arrows lead from one button to the next. */
const onArrow = (event: KeyboardEvent<HTMLElement>) => {
  if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
  event.preventDefault()
  const buttons = [...event.currentTarget.querySelectorAll<HTMLElement>('.row .button')]
  const at = buttons.indexOf(document.activeElement as HTMLElement)
  buttons[at + (event.key === 'ArrowDown' ? 1 : -1)]?.focus()
}

const Suggestions = ({ day, suggestions, supplier, searched, more, ordered, onAdd }: SuggestionsProps) => {
  const groups = runningLowGroups(suggestions)
  const noneTheirs = supplier !== null && !searched && groups[0]?.kind === 'others'
  const left = suggestions.some(({ fromSupplier, productId }) => fromSupplier && !ordered.has(productId))
  const moreTheirs = more && suggestions.at(-1)?.fromSupplier === true
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its buttons are what has the focus
    <div onKeyDown={onArrow}>
      {noneTheirs && (
        <p className="help running-low-title">{t('runningLow.noneFromSupplier', { supplier: supplier.name })}</p>
      )}
      {groups.map(({ kind, items }) => (
        <section key={kind}>
          {supplier && (kind === 'supplier' || groups.length === 2) && (
            <h3 className="running-low-title">
              {kind === 'supplier' ? t('runningLow.fromSupplier', { supplier: supplier.name }) : t('runningLow.others')}
            </h3>
          )}
          {supplier && kind === 'supplier' && !searched && (left || moreTheirs) && (
            <AddAll key={supplier.supplierId} {...{ day, supplier, onAdd }} />
          )}
          {items.map(item => (
            <SuggestionRow
              key={item.stockItemId}
              suggestion={item}
              added={ordered.has(item.productId)}
              onAdd={() => onAdd([item])}
            />
          ))}
        </section>
      ))}
    </div>
  )
}

const SuggestionRow = ({ suggestion, added, onAdd }: { suggestion: Suggestion; added: boolean; onAdd: () => void }) => {
  const { packLevel, packs } = suggestedPacks(suggestion)
  const name = nameAndStrength(suggestion)
  const pack = countedUnit(packLevel, packs)
  return (
    <div className="row">
      <span>
        <b>{name}</b>
        <span className="help">
          {onHandText(suggestion)}
          {t('list.separator')}
          {coverReasonText(suggestion)}
        </span>
        <span>{t('runningLow.suggested', { packs: formatCount(packs), pack })}</span>
      </span>
      <button
        type="button"
        className="button"
        aria-disabled={added}
        aria-label={added ? t('runningLow.addedLabel', { name }) : t('runningLow.addLabel', { name, packs, pack })}
        onClick={() => {
          if (!added) onAdd()
        }}
      >
        {added && <Icon name="check" size={16} />}
        {t(added ? 'runningLow.added' : 'runningLow.add')}
      </button>
    </div>
  )
}

/** Reads all items that run low and that this supplier delivered last, also those that the list doesn't show yet. */
const readTheirs = async (day: string, supplierId: string): Promise<Suggestion[]> => {
  const theirs: Suggestion[] = []
  for (let after: string | null = null; ; ) {
    const question = { day, supplierId, limit: SUGGESTIONS_AT_ONCE, after } as const
    const page: { rows: Suggestion[]; next: string | null } = await writerClient.query({
      type: 'reorderSuggestions',
      ...question,
    })
    theirs.push(...page.rows.filter(({ fromSupplier }) => fromSupplier))
    // This supplier's items come first: after the first of another supplier there are no more.
    if (page.next === null || !page.rows.every(({ fromSupplier }) => fromSupplier)) return theirs
    after = page.next
  }
}

interface AddAllProps extends Pick<RunningLowPanelProps, 'onAdd'> {
  day: string
  supplier: PickedSupplier
}

const AddAll = ({ day, supplier, onAdd }: AddAllProps) => {
  const [state, setState] = useState<'idle' | 'adding' | 'trouble'>('idle')
  /** The order may have another supplier by the time that all items are read. */
  const shown = useRef(true)
  useLayoutEffect(() => {
    shown.current = true
    return () => {
      shown.current = false
    }
  }, [])

  const addAll = async () => {
    if (state === 'adding') return
    setState('adding')
    const theirs = await readTheirs(day, supplier.supplierId).catch(() => null)
    if (!shown.current) return
    setState(theirs ? 'idle' : 'trouble')
    if (theirs) onAdd(theirs)
  }

  return (
    <div className="running-low-all">
      <button type="button" className="button" aria-disabled={state === 'adding'} onClick={() => void addAll()}>
        <Icon name="plus" />
        {t(state === 'adding' ? 'runningLow.addingAll' : 'runningLow.addAll')}
      </button>
      {state === 'trouble' && <WarningLine>{t('runningLow.addAllTrouble')}</WarningLine>}
    </div>
  )
}
