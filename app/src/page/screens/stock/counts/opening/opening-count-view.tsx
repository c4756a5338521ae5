import { COUNT_ITEM_FILTERS, COUNT_ITEM_SORTS, calledAs, namesFirst, searchWords } from '@corvessa/domain-core/rules'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../../../kit/formats/country.ts'
import { formatCount, formatDayAt } from '../../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../../kit/formats/labels.ts'
import { DoneNotice } from '../../../../kit/inputs/notice.tsx'
import { isCountAlone } from '../../../../kit/inputs/typed-scan.ts'
import { useKeyHold } from '../../../../kit/keys/use-key-hold.ts'
import { FilterChips, FilterSort } from '../../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../../kit/lists/growing-list.ts'
import { List } from '../../../../kit/lists/list.tsx'
import { useListFilter } from '../../../../kit/lists/list-filter.ts'
import { usePicked } from '../../../../kit/lists/picked.ts'
import { ListToolbar } from '../../../../kit/lists/toolbar.tsx'
import { DeedNotice } from '../../../../kit/reads/deed-notice.tsx'
import { remembers, useScreenMemory } from '../../../../kit/reads/screen-memory.ts'
import { useDeeds } from '../../../../kit/reads/use-deeds.ts'
import { useRead, useReadRows } from '../../../../kit/reads/use-read.ts'
import { packSizesText } from '../../counted-packs.ts'
import { ScanProblem } from '../../scan-problem.tsx'
import { findScanned, type ScanRefused } from '../../scanned-item.ts'
import type { CountsViewProps } from '../counts-screen.tsx'
import { LinkBarcode } from '../link-barcode.tsx'
import { type ItemToOpen, itemOfProduct } from './items-to-open.ts'
import { OpeningEntry } from './opening-entry.tsx'
import type { OpeningForm } from './opening-form.ts'
import './opening.css'

const { query } = writerClient

const PRODUCTS_LOOKED_AT = 20
const NOT_STOCKED_SHOWN = 5

/** By item, what was typed and is yet to be recorded, the latest last: also when a customer came in between. */
const TYPED = remembers<Readonly<Record<string, OpeningForm>>>('opening.typed', {})

const without = <Value,>(all: Readonly<Record<string, Value>>, id: string): Record<string, Value> =>
  Object.fromEntries(Object.entries(all).filter(([one]) => one !== id))

const idOfItem = ({ stockItemId, productId }: ItemToOpen): string => stockItemId ?? productId

/**
 * Whoever types a name, Enter and a count at once means what is called so, not what comes first by name: "warfarin 1" is
 * not that of 10mg, also where the one of 1mg isn't listed since it has been counted.
 */
const meantFirst = (
  listed: readonly ItemToOpen[],
  found: ItemToOpen | undefined,
  text: string,
): readonly ItemToOpen[] => {
  if (text === '') return listed
  const typed = namesFirst(searchWords(text))
  const isListed = listed.some(({ stockItemId }) => stockItemId === found?.stockItemId)
  const all = found && found.stockItemId !== null && !isListed ? [...listed, found] : [...listed]
  const [first] = all.toSorted((one, other) => calledAs(other, typed) - calledAs(one, typed))
  return first ? [first, ...listed.filter(item => item !== first)] : []
}

/** Each stock item is counted once, and begins with that. What isn't stocked yet begins with its count and a price. */
export const OpeningCountView = ({ session, views, onChanged, onGoTo }: CountsViewProps) => {
  const mayLink = session.permissions.includes('editStockItems')
  const keyHold = useKeyHold({ holdsTab: true })
  const firstBox = useRef<HTMLInputElement>(null)
  const filter = useListFilter('stock.opening', {
    narrows: { filter: COUNT_ITEM_FILTERS },
    keeps: { sort: COUNT_ITEM_SORTS },
    starts: { filter: 'notYetCounted' },
  })
  const { text } = filter.asked
  const stocked = useGrowingList<typeof filter.asked, ItemToOpen>(
    filter.asked,
    question => query({ type: 'countItems', ...question }),
    idOfItem,
  )
  const products = useRead(async () => {
    if (text === '') return []
    const found = await query({ type: 'searchProducts', text, limit: PRODUCTS_LOOKED_AT })
    const meant = found[0]?.stockItem ? [await itemToOpen(found[0])] : []
    const notStocked = found.filter(({ stockItem }) => !stockItem).slice(0, NOT_STOCKED_SHOWN)
    return [...meant, ...notStocked.map(product => itemOfProduct(product))]
  }, text)
  const found = useReadRows(products, idOfItem)
  const progress = useRead(() => query({ type: 'countProgress' }))
  const notStocked = (products.latest ?? []).filter(({ stockItemId }) => stockItemId === null)
  const rows = [...meantFirst(stocked.rows, products.latest?.[0], text), ...notStocked]
  const firstNew = rows.find(({ stockItemId }) => stockItemId === null)
  const list = {
    ...stocked,
    rows,
    total: stocked.total + rows.length - stocked.rows.length,
    settled: stocked.settled && found.settled,
    refresh: () => {
      stocked.refresh()
      found.refresh()
      void progress.refresh()
    },
  }
  const { shown, picked, pick, show, stays } = usePicked<ItemToOpen>(list)
  const goOn = useEffectEvent(() => {
    const latest = Object.keys(typed).at(-1)
    if (latest !== undefined) pick(latest)
  })
  useEffect(() => goOn(), [])
  const deeds = useDeeds(list, { onChanged })
  const [refused, refuse] = useState<ScanRefused | null>(null)
  /** The latest barcode that was refused, and the one that is being linked to a product. */
  const [scanned, setScanned] = useState('')
  const [linking, link] = useState<string | null>(null)

  const [typed, keepTyped] = useScreenMemory(TYPED)
  const [recording, setRecording] = useState(false)

  /** What a barcode that was just linked is from now on. */
  const [linked, sayLinked] = useState<string | null>(null)

  const forget = () => {
    deeds.forget()
    sayLinked(null)
    refuse(null)
  }
  const enter = () => {
    firstBox.current?.focus()
    firstBox.current?.select()
  }

  /** What was typed is kept, but who scans on takes it for counted. */
  const leftUnrecorded = (next: ItemToOpen): ScanRefused | null => {
    if (!shown || idOfItem(shown) === idOfItem(next)) return null
    const counts = typed[idOfItem(shown)]?.batches.flatMap(({ draft }) => Object.values(draft)) ?? []
    return counts.some(count => count.trim() !== '')
      ? { problem: t('counting.leftUnrecorded', { name: nameAndStrength(shown) }), linkable: false }
      : null
  }

  const closeLinking = () => {
    flushSync(() => link(null))
    deeds.toSearch()
  }

  const lookUp = (gtin: string | null): void => {
    forget()
    if (gtin === null) {
      refuse({ problem: t('scan.misread'), linkable: false })
      return
    }
    void keyHold.whileAsking(async () => {
      const found = await findScanned(gtin)
      if ('problem' in found) {
        return () => {
          // The count that was typed after it would look for another Stock Item.
          keyHold.dropNumber()
          refuse(found)
          setScanned(gtin)
        }
      }
      const item = await itemToOpen(found.product)
      return () => {
        if (item.counted) keyHold.dropNumber()
        refuse(leftUnrecorded(item))
        flushSync(() => show(item))
        enter()
      }
    })
  }

  return (
    <div className="sides wide-panel" ref={deeds.placeRef}>
      <section className="side-ground" inert={recording}>
        <header className="place-head">
          <div>
            <h1>{t('opening.title')}</h1>
            <p className="intro">{t('opening.intro')}</p>
          </div>
        </header>
        {progress.latest && <Progress {...progress.latest} />}
        <ListToolbar
          label={t('opening.title')}
          filter={{
            ...filter,
            setText: typed => {
              forget()
              filter.setText(typed)
            },
          }}
          searchLabel={t('opening.search')}
          searchPlaceholder={t('opening.searchPlaceholder')}
          autoFocus
          onScan={lookUp}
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
            onLink={refused.linkable && mayLink ? () => link(scanned) : undefined}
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
            if (isCountAlone(text)) return filter.setText('')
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
            onRecording={setRecording}
            firstBox={firstBox}
            // Whatever the list shows by then, it stays this one that is counted.
            onFocus={() => show(shown)}
            onRecorded={said => {
              keepTyped(all => without(all, idOfItem(shown)))
              setRecording(false)
              pick('')
              filter.setText('')
              deeds.done(said)
            }}
          />
        )}
      </aside>
      {linking !== null && (
        <LinkBarcode
          gtin={linking}
          onLinked={said => {
            closeLinking()
            lookUp(linking)
            sayLinked(said)
          }}
          onCancel={closeLinking}
        />
      )}
    </div>
  )
}

/** Nobody says yet when it was counted. What can't be told is refused when it is counted a second time. */
const itemToOpen = async (product: RowOf<'searchProducts'>): Promise<ItemToOpen> => {
  const { stockItemId } = product.stockItem ?? {}
  if (stockItemId === undefined) return itemOfProduct(product)
  const batches = await query({ type: 'stockItemBatches', stockItemId }).catch(() => null)
  return itemOfProduct(product, batches?.counted)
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
