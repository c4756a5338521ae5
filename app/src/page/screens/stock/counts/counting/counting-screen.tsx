import { useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../../../../shared/texts/index.ts'
import { writerClient } from '../../../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../../../kit/formats/country.ts'
import { formatTime } from '../../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../../kit/formats/labels.ts'
import { ConfirmDrawer } from '../../../../kit/inputs/dialogs.tsx'
import { FindBox } from '../../../../kit/inputs/find-box.tsx'
import { useGrowingList } from '../../../../kit/lists/growing-list.ts'
import { useListFilter } from '../../../../kit/lists/list-filter.ts'
import { useRead } from '../../../../kit/reads/use-read.ts'
import type { ViewProps } from '../../../screen-props.ts'
import { packSizesText } from '../../counted-packs.ts'
import { countLinesText, type StockCount, someone } from '../count-words.tsx'
import { LinkBarcode } from '../link-barcode.tsx'
import { CountEntryCard } from './count-entry-card.tsx'
import { CountSheet } from './count-sheet.tsx'
import { type ItemToCount, useCounting } from './use-counting.ts'
import './counting.css'

const { query, execute } = writerClient

const MATCHES = 8

interface CountingScreenProps extends ViewProps {
  count: StockCount
  toCount: ItemToCount | null
  /** Called when the count was finished or discarded, with a text that says so. */
  onClosed: (text: string) => void
}

/** Counts what is on the shelves while the till goes on selling. The stock on record is never shown here. */
export const CountingScreen = ({ session, views, count, toCount, onClosed, onGoTo }: CountingScreenProps) => {
  const { countId } = count
  const filter = useListFilter(null)
  const sheet = useGrowingList(
    { countId, ...filter.asked },
    question => query({ type: 'stockCountLines', ...question }),
    line => line.stockItemId,
  )
  // The whole count, whatever the sheet's search shows.
  const whole = useRead(() => query({ type: 'stockCount', countId }), countId)
  const lines = (whole.latest ?? count).lines
  const counting = useCounting({
    countId,
    toCount,
    mayLink: session.permissions.includes('editStockItems'),
    onCounted: () => {
      sheet.refresh()
      void whole.refresh()
    },
  })
  /** The barcode that is being linked to a product. */
  const [linking, link] = useState<string | null>(null)
  const [ending, setEnding] = useState<'finish' | 'discard' | null>(null)

  const linked = (text: string | null) => {
    flushSync(() => link(null))
    counting.findBox.current?.focus()
    if (text !== null && linking !== null) counting.lookUp(linking, text)
  }

  const end = (how: 'finish' | 'discard') => {
    setEnding(null)
    counting.ask(async () => {
      await execute({ type: how === 'finish' ? 'finishStockCount' : 'discardStockCount', countId }).catch(
        async (error: unknown) => {
          // The command may have worked although its answer was lost. Then the count is over.
          const { status } = await query({ type: 'stockCount', countId })
          if (status !== (how === 'finish' ? 'finished' : 'discarded')) throw error
        },
      )
      return () => onClosed(t(how === 'finish' ? 'counts.finishedNotice' : 'counts.discardedNotice'))
    })
  }

  return (
    <div className="sides wide-panel">
      <section className="side-ground">
        <header className="place-head counting-head">
          <div>
            <h1>{t('counting.title')}</h1>
            <p className="intro">
              {t('counting.since', {
                time: formatTime(count.startedAt, TIME_ZONE),
                name: someone(count.startedByName),
              })}
              {t('list.separator')}
              {t('counting.intro')}
            </p>
          </div>
          {views}
        </header>
        <FindBox<ItemToCount & { form: string | null }>
          box={counting.findBox}
          label={t('stock.find')}
          placeholder={t('stock.findPlaceholder')}
          autoFocus={toCount === null}
          // Ranks matches as the till does, so that "warfarin 1" doesn't find that of 10mg first. The number in "3 warfarin" is
          // left out.
          find={async text => {
            const found = await query({ type: 'searchStockItems', text: text.replace(/^\d{1,4}\s+/, '') })
            return found.slice(0, MATCHES)
          }}
          idOf={item => item.stockItemId}
          onPick={counting.open}
          onScan={counting.lookUp}
          onType={counting.forget}
          none={text => t('stock.notFound', { text })}
        >
          {item => (
            <span className="two-lines">
              <b>{nameAndStrength(item)}</b>
              <span className="help">{packSizesText(item)}</span>
            </span>
          )}
        </FindBox>
        <CountEntryCard
          session={session}
          onGoTo={onGoTo}
          counting={counting}
          started={lines > 0}
          onLink={() => link(counting.offered)}
        />
      </section>
      <CountSheet
        list={sheet}
        filter={filter}
        lines={lines}
        onCount={counting.open}
        onTakeOut={counting.takeOut}
        onFinish={() => counting.finish(() => setEnding('finish'))}
        onDiscard={() => setEnding('discard')}
      />
      {linking !== null && <LinkBarcode gtin={linking} onLinked={linked} onCancel={() => linked(null)} />}
      {ending === 'finish' && (
        <ConfirmDrawer
          tone="proceed"
          title={t('counting.finishTitle')}
          body={t('counting.finishBody', { lines: countLinesText(lines) })}
          confirmLabel={t('counting.finishConfirm')}
          cancelLabel={t('counting.keepCounting')}
          onConfirm={() => end('finish')}
          onCancel={() => setEnding(null)}
        />
      )}
      {ending === 'discard' && (
        <ConfirmDrawer
          title={t('counts.discardTitle')}
          body={t('counts.discardBody', { lines: countLinesText(lines) })}
          confirmLabel={t('counts.discardConfirm')}
          cancelLabel={t('counts.keep')}
          onConfirm={() => end('discard')}
          onCancel={() => setEnding(null)}
        />
      )}
    </div>
  )
}
