import { COUNT_ITEM_SORTS, countedUnit } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { type AnswerOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { useToday } from '../../../kit/formats/clock.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatCount, formatDay } from '../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { useKeyHold } from '../../../kit/keys/use-key-hold.ts'
import { FilterSort } from '../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePicked } from '../../../kit/lists/picked.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { DeedNotice } from '../../../kit/reads/deed-notice.tsx'
import { ReadPlace } from '../../../kit/reads/read-place.tsx'
import { useDeeds } from '../../../kit/reads/use-deeds.ts'
import { useRead, useReadRows } from '../../../kit/reads/use-read.ts'
import type { ViewProps } from '../../screen-props.ts'
import { batchLabel } from '../batch-words.ts'
import { type InPacks, packSizesText } from '../counted-packs.ts'
import { findScanned } from '../scanned-item.ts'
import { WriteOff } from './write-off.tsx'

const { query } = writerClient

interface Item extends InPacks {
  stockItemId: string
  name: string
  strength: string | null
  form: string | null
}
type Batch = AnswerOf<'stockItemBatches'>['batches'][number]

/** Writes stock off, from any batch. */
export const WriteOffView = ({ session, views, onChanged }: ViewProps) => {
  const keyHold = useKeyHold({ withClicksOn: () => true })
  const filter = useListFilter('stock.writeOff', { keeps: { sort: COUNT_ITEM_SORTS } })
  const list = useGrowingList<typeof filter.asked, Item>(
    filter.asked,
    question => query({ type: 'countItems', ...question }),
    item => item.stockItemId,
  )
  const { shown: item, picked, pick, show, stays } = usePicked(list)
  const stockItemId = item?.stockItemId ?? ''
  const read = useRead(
    async () => (stockItemId === '' ? [] : (await query({ type: 'stockItemBatches', stockItemId })).batches),
    stockItemId,
  )
  const deeds = useDeeds(
    useReadRows(read, batch => batch.batchId),
    { onChanged },
  )
  const [writingOff, writeOff] = useState<{ item: Item; batch: Batch } | null>(null)

  const lookUp = (gtin: string | null): void => {
    deeds.forget()
    if (gtin === null) {
      deeds.refuse(t('scan.misread'))
      return
    }
    void keyHold.whileAsking(async () => {
      const found = await findScanned(gtin)
      // Here only the product matters, not the size of the scanned pack.
      const product = 'problem' in found ? found.clash?.product : found.product
      if (!product) return () => deeds.refuse('problem' in found ? found.problem : t('stock.scanUnknown'))
      if (!product.stockItem) {
        return () => deeds.refuse(t('stock.scanNotStocked', { name: nameAndStrength(product) }))
      }
      const scanned = { ...product, stockItemId: product.stockItem.stockItemId }
      return () => show(scanned)
    })
  }

  return (
    <div className="sides wide-panel" ref={deeds.placeRef}>
      <section className="side-ground">
        <header className="place-head">
          <div>
            <h1>{t('writeOff.title')}</h1>
            <p className="intro">{t('writeOff.intro')}</p>
          </div>
        </header>
        <ListToolbar
          label={t('writeOff.title')}
          filter={filter}
          searchLabel={t('writeOff.search')}
          searchPlaceholder={t('writeOff.searchPlaceholder')}
          autoFocus
          onScan={lookUp}
          before={views}
          order={<FilterSort filter={filter} of="sort" words="stock.sort" />}
        />
        <List
          label={t('writeOff.title')}
          className="expiry-items"
          list={list}
          filter={filter}
          empty={{ icon: 'grid', text: t('writeOff.empty') }}
          picked={picked}
          onPick={id => {
            deeds.forget()
            pick(id)
          }}
        >
          {one => (
            <>
              <b>{nameAndStrength(one)}</b>
              <span className="help cut">{packSizesText(one)}</span>
            </>
          )}
        </List>
        <DeedNotice deeds={deeds} />
      </section>
      <aside className="side-paper" inert={list.loading && !stays}>
        {item && (
          <>
            <header className="side-head">
              <h1>{nameAndStrength(item)}</h1>
            </header>
            <div className="side-body">
              <section className="part">
                <h2>{t('writeOff.batches')}</h2>
                <ReadPlace read={read}>
                  {batches => (
                    <Batches
                      batches={batches.filter(({ quantity }) => quantity > 0)}
                      baseUnit={item.baseUnit}
                      onWriteOff={batch => {
                        deeds.forget()
                        writeOff({ item, batch })
                      }}
                    />
                  )}
                </ReadPlace>
              </section>
            </div>
          </>
        )}
      </aside>
      {writingOff && (
        <WriteOff
          {...writingOff}
          session={session}
          onDone={text => {
            // Keeps the item shown, even if the list no longer has it.
            show(writingOff.item)
            writeOff(null)
            deeds.done(text)
          }}
          onCancel={() => {
            writeOff(null)
            // The stock may have been sold or written off meanwhile.
            void read.refresh()
          }}
        />
      )}
    </div>
  )
}

interface BatchesProps {
  batches: readonly Batch[]
  baseUnit: string
  onWriteOff: (batch: Batch) => void
}

const Batches = ({ batches, baseUnit, onWriteOff }: BatchesProps) => {
  const today = useToday(TIME_ZONE)
  if (batches.length === 0) return <p>{t('writeOff.noBatches')}</p>
  return (
    <ul className="expiry-batches">
      {batches.map(batch => {
        const { batchId, batchNumber, expiry, quantity } = batch
        return (
          <li key={batchId}>
            <div>
              <b>{batchNumber === null ? t('writeOff.noNumber') : t('writeOff.batch', { batchNumber })}</b>
              <p className={expiry !== null && expiry < today ? 'expiry-today' : 'help'}>{expiryText(expiry, today)}</p>
              <p className="help">
                {t('writeOff.onRecord', { quantity: formatCount(quantity), baseUnit: countedUnit(baseUnit, quantity) })}
              </p>
            </div>
            <button
              type="button"
              className="button"
              aria-label={t('writeOff.buttonFor', { batchNumber: batchLabel(batch) })}
              onClick={() => onWriteOff(batch)}
            >
              {t('writeOff.button')}
            </button>
          </li>
        )
      })}
    </ul>
  )
}

const expiryText = (expiry: string | null, today: string): string => {
  if (expiry === null) return t('writeOff.unknownExpiry')
  const date = formatDay(expiry)
  return expiry < today ? t('writeOff.expired', { date }) : t('writeOff.expires', { date })
}
