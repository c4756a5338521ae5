import { useEffect, useEffectEvent, useRef } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../../../../shared/texts/index.ts'
import { TIME_ZONE } from '../../../../kit/formats/country.ts'
import { formatCount, formatDayAt } from '../../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../../kit/formats/labels.ts'
import { DoneNotice } from '../../../../kit/inputs/notice.tsx'
import { isCountAlone } from '../../../../kit/inputs/typed-scan.ts'
import { FilterChips, FilterSort } from '../../../../kit/lists/filters.tsx'
import { List } from '../../../../kit/lists/list.tsx'
import { usePicked } from '../../../../kit/lists/picked.ts'
import { ListToolbar } from '../../../../kit/lists/toolbar.tsx'
import { DeedNotice } from '../../../../kit/reads/deed-notice.tsx'
import { remembers, useScreenMemory } from '../../../../kit/reads/screen-memory.ts'
import { useDeeds } from '../../../../kit/reads/use-deeds.ts'
import type { ViewProps } from '../../../screen-props.ts'
import { packSizesText } from '../../counted-packs.ts'
import { ScanProblem } from '../../scan-problem.tsx'
import type { ScanRefused } from '../../scanned-item.ts'
import { LinkBarcode } from '../link-barcode.tsx'
import type { ItemToOpen } from './items-to-open.ts'
import { OpeningEntry } from './opening-entry.tsx'
import type { OpeningForm } from './opening-form.ts'
import { idOfItem, useItemsToOpen } from './use-items-to-open.ts'
import { useOpeningScan } from './use-opening-scan.ts'
import './opening.css'

/**
 * For each item, what was typed and isn't recorded yet, the latest at the end. It is remembered when somebody leaves to
 * serve a customer.
 */
const TYPED = remembers<Readonly<Record<string, OpeningForm>>>('opening.typed', {})

const without = <Value,>(all: Readonly<Record<string, Value>>, id: string): Record<string, Value> =>
  Object.fromEntries(Object.entries(all).filter(([one]) => one !== id))

/**
 * The opening count. Each stock item is counted once, which sets its first stock. A product that isn't stocked yet also gets a
 * price.
 */
export const OpeningCountView = ({ session, views, onChanged, onGoTo }: ViewProps) => {
  const mayLink = session.permissions.includes('editStockItems')
  const firstBox = useRef<HTMLInputElement>(null)
  const { filter, list, firstNew, progress } = useItemsToOpen()
  const { rows } = list
  const { shown, picked, pick, show, renew, stays } = usePicked<ItemToOpen>(list)
  const goOn = useEffectEvent(() => {
    const latest = Object.keys(typed).at(-1)
    if (latest !== undefined) pick(latest)
  })
  useEffect(() => goOn(), [])
  const deeds = useDeeds(list, { onChanged })
  const [typed, keepTyped] = useScreenMemory(TYPED)

  const enter = () => {
    firstBox.current?.focus()
    firstBox.current?.select()
  }

  /** Says that an item's count was kept but not recorded: a person who scans on may think it was. */
  const leftUnrecorded = (next: ItemToOpen): ScanRefused | null => {
    if (!shown || idOfItem(shown) === idOfItem(next)) return null
    const counts = typed[idOfItem(shown)]?.batches.flatMap(({ draft }) => Object.values(draft)) ?? []
    return counts.some(count => count.trim() !== '')
      ? { problem: t('counting.leftUnrecorded', { name: nameAndStrength(shown) }), linkable: false }
      : null
  }

  const forgetTyped = (counted: ItemToOpen) => keepTyped(all => without(all, idOfItem(counted)))

  const scan = useOpeningScan({
    onFound: item => {
      flushSync(() => show(item))
      enter()
      return leftUnrecorded(item)
    },
    onLinkingClosed: deeds.toSearch,
  })
  const { refused, linked, linking } = scan

  return (
    <div className="sides wide-panel" ref={deeds.placeRef}>
      <section className="side-ground">
        <header className="place-head">
          <div>
            <h1>{t('opening.title')}</h1>
            <p className="intro">{t('opening.intro')}</p>
          </div>
        </header>
        {progress && <Progress {...progress} />}
        <ListToolbar
          label={t('opening.title')}
          filter={{
            ...filter,
            setText: typed => {
              deeds.forget()
              scan.forget()
              filter.setText(typed)
            },
          }}
          searchLabel={t('opening.search')}
          searchPlaceholder={t('opening.searchPlaceholder')}
          autoFocus
          onScan={gtin => {
            deeds.forget()
            scan.lookUp(gtin)
          }}
          before={views}
          order={<FilterSort filter={filter} of="sort" words="stock.sort" />}
        >
          <FilterChips filter={filter} of="filter" label="opening.filter" />
        </ListToolbar>
        {refused && (
          <ScanProblem
            session={session}
            onGoTo={onGoTo}
            clash={refused.clash}
            onLink={refused.linkable && mayLink ? scan.link : undefined}
          >
            {refused.problem}
          </ScanProblem>
        )}
        <List
          label={t('opening.title')}
          className="opening-items"
          list={list}
          filter={filter}
          empty={{ icon: 'check', text: t('opening.allCounted') }}
          picked={picked}
          onPick={pick}
          onOpen={id => {
            const { text } = filter.asked
            if (isCountAlone(text)) {
              filter.setText('')
              return deeds.refuse(t('stock.notFound', { text }))
            }
            flushSync(() => pick(id))
            enter()
          }}
        >
          {item => (
            <>
              {item === firstNew && <span className="opening-new">{t('opening.notStocked')}</span>}
              <b>{nameAndStrength(item)}</b>
              <span className="tag">{stateText(item)}</span>
              <span className="help cut">{packSizesText(item)}</span>
            </>
          )}
        </List>
        <DeedNotice deeds={deeds} />
        {linked !== null && <DoneNotice text={linked} />}
      </section>
      <aside className="side-paper" inert={list.loading && !stays}>
        {!shown && <p className="empty-place">{rows.length > 0 && t('opening.pick')}</p>}
        {shown?.counted && (
          <>
            <header className="side-head">
              <h1>{nameAndStrength(shown)}</h1>
            </header>
            <p className="part">
              {shown.countedAt === null
                ? t('opening.countedAlreadyNoDate')
                : t('opening.countedAlready', { date: dayOf(shown.countedAt) })}
            </p>
          </>
        )}
        {shown && !shown.counted && (
          <OpeningEntry
            key={idOfItem(shown)}
            item={shown}
            typed={typed[idOfItem(shown)]}
            onType={form => keepTyped(all => ({ ...without(all, idOfItem(shown)), [idOfItem(shown)]: form }))}
            firstBox={firstBox}
            // Keeps this item shown, whatever the list shows by then.
            onFocus={() => show(shown)}
            onRecorded={said => {
              forgetTyped(shown)
              pick('')
              filter.setText('')
              deeds.done(said)
            }}
            onCountedAlready={() => {
              forgetTyped(shown)
              renew({ ...shown, counted: true })
              // No notice is needed: the item's details now say that it is counted.
              deeds.done('', 'beside')
            }}
          />
        )}
      </aside>
      {linking !== null && <LinkBarcode gtin={linking} onLinked={scan.onLinked} onCancel={scan.closeLinking} />}
    </div>
  )
}

const dayOf = (instant: number): string => formatDayAt(instant, TIME_ZONE)

const stateText = ({ stockItemId, counted, countedAt }: ItemToOpen): string => {
  if (stockItemId === null) return t('opening.notStockedTag')
  if (!counted) return t('stock.notYetCounted')
  return countedAt === null ? t('opening.filter.counted') : t('stock.countedOn', { date: dayOf(countedAt) })
}

const Progress = ({ counted, stockItems }: { counted: number; stockItems: number }) => {
  const share = stockItems === 0 ? 0 : Math.round((counted * 100) / stockItems)
  return (
    <div className="opening-progress">
      <p>{t('opening.progress', { counted: formatCount(counted), total: formatCount(stockItems) })}</p>
      <meter aria-label={t('opening.progressLabel')} min={0} max={Math.max(1, stockItems)} value={counted}>
        {`${share}%`}
      </meter>
    </div>
  )
}
