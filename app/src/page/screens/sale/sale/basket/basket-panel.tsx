/*
 * Draws the side panel of a sale: a heading, the lines, and the sum with the ways to pay. It reads
 * the basket from the sale and sends changes back through sale.change. The quantity being typed
 * and the open batch chooser belong to the parent, which gets them through callbacks. When done is
 * given it takes the place of the lines and the footer goes as well, while payment replaces the
 * footer alone.
 */
import { type ReactNode, useEffect, useRef } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { formatCount } from '../../../../kit/formats/days.ts'
import { LocalMoney } from '../../../../kit/formats/local-money.tsx'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { KeyCap } from '../../../../kit/inputs/key-cap.tsx'
import { marks } from '../../../../kit/keys/marks.ts'
import type { newPaymentDraft } from '../payment/payment-draft.ts'
import type { Sale } from '../sale-state.ts'
import { type Basket, lineKey, oversoldItems, setLineBatch, stepLineQuantity } from './basket.ts'
import { BasketLine } from './basket-line.tsx'
import './basket-panel.css'

/**
 * A quantity in the middle of being typed. The key is the one that lineKey makes, and the text
 * stays raw: nothing here reads it as a number.
 */
export interface LineEdit {
  key: string
  text: string
}

/**
 * Borrows the parameters of newPaymentDraft, so a change there shows up as a type error at the
 * calls below.
 */
export type Pay = (...how: Parameters<typeof newPaymentDraft>) => void

interface BasketPanelProps {
  sale: Sale
  /** A text is being typed: Enter is for that, and doesn't pay. */
  typing: boolean
  /** The quantity being typed. */
  edit: LineEdit | null
  onEdit: (edit: LineEdit) => void
  /** Takes the typed quantity. */
  onEdited: () => void
  /** The line whose batches are shown. */
  choosing: string | null
  /**
   * One key for the whole panel, so at most one line has its chooser open. Null closes it.
   */
  onChoose: (key: string | null) => void
  onChangePrice: (key: string) => void
  onPay: Pay
  /** Stands in the place of the lines. */
  done: ReactNode
  /** Stands in the place of the sum and the ways to pay. */
  payment: ReactNode
}

/** What the customer takes, what it costs, and the next step. */
export const BasketPanel = (props: BasketPanelProps) => {
  const { sale, done, payment, onChangePrice } = props
  const { basket } = sale
  // The line that was added last, since new lines go to the end. A pack that has a line already
  // grows in its place, so this needn't be the latest scan. Undefined for an empty basket, which
  // hides the button.
  const last = basket.at(-1)
  return (
    <aside className="side-paper basket" aria-label={t('basket.label')}>
      <header className="basket-head">
        <h1>
          {t('basket.label')}{' '}
          {basket.length > 0 && (
            <span>
              {basket.length === 1 ? t('basket.oneLine') : t('basket.lines', { count: formatCount(basket.length) })}
            </span>
          )}
        </h1>
        {last && (
          <button type="button" className="button button-quiet" onClick={() => onChangePrice(lineKey(last))}>
            {t('price.changeLast')}
            <KeyCap>{t('price.changeKeys')}</KeyCap>
          </button>
        )}
      </header>
      {done ?? (basket.length > 0 ? <Lines {...props} /> : <EmptyBasket />)}
      {!done && (payment ?? <WaysToPay {...props} />)}
    </aside>
  )
}

const EmptyBasket = () => (
  <div className="empty-place">
    <span className="badge-round">
      <Icon name="basket" size={24} />
    </span>
    <p>{t('basket.empty')}</p>
  </div>
)

const Lines = ({ sale, edit, onEdit, onEdited, choosing, onChoose, onChangePrice }: BasketPanelProps) => {
  const { basket, stock, recording } = sale
  const list = useRef<HTMLUListElement>(null)
  useShownWhenChanged(list, basket)
  // Adds up all lines of an item in base units: 2 packs of 10 and 5 packs of 1 take 25, so with 24
  // sellable both lines are marked.
  const oversold = oversoldItems(basket, stock)

  // Works on the basket that sale.change hands in, not on the one drawn here, so a quick second
  // press builds on the first. While the sale is being recorded, the change is dropped.
  const change = (changed: (lines: Basket) => Basket) => {
    if (!recording) sale.change(now => ({ basket: changed(now.basket) }))
  }

  return (
    <ul ref={list} className="side-body lines">
      {basket.map(line => {
        // Also serves as the React key. Quantity and batch are no part of it, so a line keeps its
        // element while they change.
        const key = lineKey(line)
        const { name, packLevel, stockItemId } = line
        return (
          <BasketLine
            key={key}
            line={line}
            record={stock.get(stockItemId)}
            oversold={oversold.has(stockItemId)}
            quantityBox={
              edit?.key === key ? (
                <input
                  // biome-ignore lint/a11y/noAutofocus: it was pressed to be typed in
                  autoFocus
                  inputMode="numeric"
                  autoComplete="off"
                  {...marks({ takesScans: true, steps: 'sale' })}
                  aria-label={t('basket.quantityInput', { packLevel, name })}
                  value={edit.text}
                  onFocus={event => event.target.select()}
                  onBlur={onEdited}
                  onChange={event => onEdit({ key, text: event.target.value })}
                />
              ) : null
            }
            choosing={choosing === key}
            onStep={step => change(lines => stepLineQuantity(lines, key, step))}
            onEditQuantity={() => {
              // Typing starts from the present quantity, and not at all while the sale is being
              // recorded.
              if (!recording) onEdit({ key, text: String(line.quantity) })
            }}
            onChangePrice={() => onChangePrice(key)}
            onChooseBatch={() => onChoose(choosing === key ? null : key)}
            onBatch={batchId => {
              change(lines => setLineBatch(lines, key, batchId))
              // Closes the chooser in either case, also when recording kept the change from being
              // made.
              onChoose(null)
            }}
          />
        )
      })}
    </ul>
  )
}

/** In a long basket, the line that something came to is brought into sight. One that is being pressed stays where it is. */
const useShownWhenChanged = (list: React.RefObject<HTMLElement | null>, basket: Basket) => {
  // Starts empty, so at first every line counts as new and the last one is shown.
  const before = useRef<Basket>([])
  useEffect(() => {
    // Compares objects, not keys: a change copies the line it touches and keeps the others as they
    // are. When a line is only removed, nothing is new, the index is -1, and no child is found
    // there.
    const place = basket.findLastIndex(line => !before.current.includes(line))
    const line = list.current?.children[place]
    if (line && !line.matches(':hover')) line.scrollIntoView({ block: 'nearest' })
    // Has to come after the comparison, or no line would ever look new.
    before.current = basket
  }, [list, basket])
}

const WaysToPay = ({ sale: { basket, total }, typing, onPay }: BasketPanelProps) => {
  const empty = basket.length === 0
  // A total of 0 comes from an empty basket or from lines priced at 0. The latter can still be
  // completed as cash, but the other methods and the split stay disabled.
  const onlyCash = total === 0
  return (
    <footer className="side-foot">
      <div className="sum">
        <span>{t('basket.total')}</span>
        <LocalMoney>{total}</LocalMoney>
      </div>
      <div className="ways">
        <button type="button" className="button button-go" disabled={empty} onClick={() => onPay('cash')}>
          {t('cash.title')}
          <KeyCap>{t(typing ? 'cash.methodKey' : 'cash.completeKeys')}</KeyCap>
        </button>
        {(['momo', 'credit'] as const).map(method => (
          <button key={method} type="button" className="button" disabled={onlyCash} onClick={() => onPay(method)}>
            {t(`${method}.title`)}
            <KeyCap>{t(`${method}.keys`)}</KeyCap>
          </button>
        ))}
      </div>
      <button
        type="button"
        className="button button-quiet split-link"
        disabled={onlyCash}
        onClick={() => onPay('cash', { split: true })}
      >
        {t('pay.splitLink')}
        <KeyCap>{t('pay.splitKeys')}</KeyCap>
      </button>
    </footer>
  )
}
