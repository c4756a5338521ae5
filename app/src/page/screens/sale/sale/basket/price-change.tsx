/*
 * Changes the price of one basket line in two steps: the new price is entered, then a drawer asks
 * for its approval. The component keeps the chosen line, the raw input, a problem to show and
 * whether approval is being asked; the price and its preview are worked out from these on each
 * render. The basket hears of it only through onChange, after approval or when the list price is
 * restored. Going back from the approval returns to the entry with the input kept.
 */
import { type RefObject, useEffect, useId, useRef, useState } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { ApprovalDrawer } from '../../../../dialogs/approval/approval-drawer.tsx'
import { CURRENCY } from '../../../../kit/formats/country.ts'
import { formatCount } from '../../../../kit/formats/days.ts'
import { LocalMoney } from '../../../../kit/formats/local-money.tsx'
import { formatLocalMoney } from '../../../../kit/formats/money.ts'
import { KeyCap } from '../../../../kit/inputs/key-cap.tsx'
import { MoneyKeypad } from '../../../../kit/inputs/money-keypad.tsx'
import { ErrorLine } from '../../../../kit/inputs/notice.tsx'
import { SideDrawer } from '../../../../kit/inputs/side-drawer.tsx'
import { cycleIndex } from '../../../../kit/keys/cycle-index.ts'
import { useRefusedScan } from '../../../../kit/keys/use-refused-scan.ts'
import type { Session } from '../../../session.ts'
import { type Basket, type BasketItem, lineKey, type PriceChange } from './basket.ts'
import {
  lineDiscountOf,
  newLinePrice,
  PRICE_SHARES,
  type PriceChangeInput,
  pricePreviewText,
  shareText,
} from './line-price.ts'
import './price-change.css'

interface PriceChangeDrawerProps {
  basket: Basket
  /** The line to begin with. */
  startOn: string
  session: Session
  /** Null puts the line back to its list price. */
  onChange: (key: string, change: PriceChange | null) => void
  onCancel: () => void
}

/**
 * The pack belongs to the text because two lines can sell the same product in different packs and
 * would otherwise read alike.
 */
const withLevel = ({ name, packLevel }: BasketItem): string => `${name} (${packLevel})`

/** Another price for one line: first what it is to be, then who approves it. */
export const PriceChangeDrawer = ({ basket, startOn, session, onChange, onCancel }: PriceChangeDrawerProps) => {
  const [key, setKey] = useState(startOn)
  // Holds the text as typed. The price is not stored next to it, so the two can't come apart.
  const [input, setInput] = useState<PriceChangeInput>({ by: 'price', text: '' })
  const [problem, say] = useState<string | null>(null)
  const [asking, setAsking] = useState(false)
  // Shared by the drawer for its first focus, by the keypad, and by the handlers below that put
  // the focus back.
  const box = useRef<HTMLInputElement>(null)
  useRefusedScan(() => say(t('start.scannedIntoPrice')))
  // Set on the button of the chosen line alone. With a single line there are no buttons, so it
  // stays null and the effect does nothing. The effect also depends on asking, because the list is
  // mounted anew after the approval step and has lost its scroll position.
  const chosen = useRef<HTMLButtonElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the line that is chosen now comes into sight
  useEffect(() => {
    // Only within the lines: the box that takes typing stays where it is.
    const lines = chosen.current?.parentElement
    // Puts the top of the chosen button at the middle of the list. A button 300 px below the start
    // of a list 120 px high gives 300 - 60 = 240. Near the start the result is negative, which the
    // browser takes as 0.
    if (lines && chosen.current) lines.scrollTop = chosen.current.offsetTop - lines.offsetTop - lines.clientHeight / 2
  }, [key, asking])
  const line = basket.find(one => lineKey(one) === key)
  // Stands after the hooks, since React needs the same hooks in each render. Nothing is drawn when
  // the line is no longer in the basket.
  if (!line) return null

  const { stockItemId, packLevel, quantity, unitPrice: listPrice } = line
  // Null for text that can't be read and for the list price itself. With 5 % off 1250 the share is
  // 500, and (1250 * 9500 + 5000) / 10000 = 1188, so a half is rounded up.
  const price = newLinePrice(listPrice, input)
  const preview = price === null ? null : pricePreviewText(lineDiscountOf(listPrice, price, quantity), price, packLevel)

  // Asking alone is not enough: without a price the entry step is drawn.
  if (asking && price !== null) {
    // The approval covers one pack at this price. The quantity appears in the summary but is no
    // part of the action, and the line total in the preview is there to inform whoever approves.
    return (
      <ApprovalDrawer
        action={{ kind: 'priceChange', stockItemId, packLevel, unitPrice: price }}
        title={t('price.title')}
        summary={[
          { label: t('price.summaryNew'), value: <LocalMoney>{price}</LocalMoney>, lead: true },
          { label: t('price.line'), value: `${formatCount(quantity)} × ${withLevel(line)}` },
          { label: t('price.summaryList'), value: <LocalMoney>{listPrice}</LocalMoney> },
          { label: t('price.summaryLine'), value: preview },
        ]}
        confirmLabel={t('price.confirm', { price: formatLocalMoney(price) })}
        requester={session}
        steps="sale"
        onApproved={async approvalId => ({ unitPrice: price, approvalId })}
        onDone={change => onChange(key, change)}
        onCancel={() => setAsking(false)}
      />
    )
  }

  // Every change of the input goes through here. It clears the last problem and gives the focus
  // back to the box, so that typing can go on after a press on a chip, a line or the keypad.
  const enter = (next: PriceChangeInput) => {
    setInput(next)
    say(null)
    box.current?.focus()
  }

  const pickLine = (next: string) => {
    setKey(next)
    // Keeps the way of entering but empties the text, so an amount meant for one pack is not
    // carried over to another.
    enter({ ...input, text: '' })
  }

  const next = () => {
    // Also reached when the entered price equals the list price. The text is selected, so the next
    // key replaces it.
    if (price === null) {
      say(t('price.unreadable'))
      box.current?.focus()
      box.current?.select()
    } else setAsking(true)
  }

  const onKey = (event: KeyboardEvent) => {
    // Shortcuts with these keys are left to others.
    if (event.ctrlKey || event.altKey || event.metaKey) return
    // Enter on a focused button is left to that button, or picking a line would go on to the
    // approval as well. The % key keeps the text, so 10 followed by % becomes 10 percent, while
    // the switch on screen empties it.
    if (event.key === 'Escape') onCancel()
    else if (event.key === 'Enter' && !(event.target instanceof HTMLButtonElement)) next()
    else if (event.key === '%') enter({ ...input, by: 'percent' })
    else if ((event.key === 'ArrowDown' || event.key === 'ArrowUp') && basket.length > 1) {
      // The line comes from this same basket, so indexOf finds it by identity.
      const to = basket[cycleIndex(basket.indexOf(line), basket.length, event.key === 'ArrowDown')]
      if (to) pickLine(lineKey(to))
    } else return
    // Reached only by keys that were handled. Without it, % would also land in the box and the
    // arrows would keep their usual effect.
    event.preventDefault()
  }

  return (
    <SideDrawer
      icon="cash"
      title={t('price.title')}
      backLabel={t('price.cancel')}
      busy={false}
      onBack={onCancel}
      onKey={onKey}
      initialFocus={box}
    >
      <section className="side-ground price-entry">
        <p className="intro">{t('price.intro')}</p>
        <PriceBox {...{ box, input, listPrice, packLevel }} refused={problem !== null} onInput={enter} />
        <ErrorLine>{problem}</ErrorLine>
        {basket.length > 1 ? (
          <fieldset className="choice-row price-lines">
            <legend>{t('price.line')}</legend>
            <div className="rows">
              {basket.map(one => (
                <button
                  key={lineKey(one)}
                  ref={one === line ? chosen : undefined}
                  type="button"
                  className="row"
                  aria-pressed={one === line}
                  onClick={() => pickLine(lineKey(one))}
                >
                  {withLevel(one)}
                </button>
              ))}
            </div>
          </fieldset>
        ) : (
          <p>
            <b>{withLevel(line)}</b>
          </p>
        )}
      </section>
      <section className="side-paper">
        <div className="side-body">
          <dl className="facts">
            <div>
              <dt>{t('price.listPrice')}</dt>
              <dd>
                <LocalMoney>{listPrice}</LocalMoney>
              </dd>
            </div>
          </dl>
          <div className="price-keypad">
            <MoneyKeypad field={box} text={input.text} onText={text => enter({ ...input, text })} />
          </div>
        </div>
        <footer className="side-foot">
          <div className="sum">
            <span>{t('price.summaryNew')}</span>
            {price !== null && <LocalMoney>{price}</LocalMoney>}
          </div>
          <p className="help price-preview">{preview ?? t('price.unreadable')}</p>
          <button type="button" className="button button-go" onClick={next}>
            {t('price.next')}
            <KeyCap>Enter</KeyCap>
          </button>
          {line.priceChange && (
            <button type="button" className="button" onClick={() => onChange(key, null)}>
              {t('price.restore')} ({formatLocalMoney(listPrice)})
            </button>
          )}
        </footer>
      </section>
    </SideDrawer>
  )
}

interface PriceBoxProps {
  box: RefObject<HTMLInputElement | null>
  input: PriceChangeInput
  listPrice: number
  packLevel: string
  /**
   * True while any problem is shown, also the one after a scan, and marks the box as invalid.
   */
  refused: boolean
  onInput: (input: PriceChangeInput) => void
}

const PriceBox = ({ box, input, listPrice, packLevel, refused, onInput }: PriceBoxProps) => {
  // Ties the label to the input, with an id of its own for each mounted box.
  const id = useId()
  // Picks the label, the unit and the placeholder. The placeholder takes the second piece of the
  // formatted list price, split at spaces, because the currency code already stands before the
  // box. A chip is pressed when the text equals its share, so typing 10 as a percentage lights
  // that chip, but 10.0 doesn't.
  const byPrice = input.by === 'price'
  return (
    <>
      <div className="price-by">
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see */}
        <div className="switch" role="group" aria-label={t('price.by')}>
          <button
            type="button"
            className="button"
            aria-pressed={byPrice}
            onClick={() => onInput({ by: 'price', text: '' })}
          >
            {t('price.byPrice')}
          </button>
          <button
            type="button"
            className="button"
            aria-pressed={!byPrice}
            onClick={() => onInput({ by: 'percent', text: '' })}
          >
            {t('price.byPercent')}
            <KeyCap>%</KeyCap>
          </button>
        </div>
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see */}
        <div className="buttons" role="group" aria-label={t('price.quickShares')}>
          {PRICE_SHARES.map(share => (
            <button
              key={share}
              type="button"
              className="chip"
              aria-pressed={!byPrice && input.text === share}
              onClick={() => onInput({ by: 'percent', text: share })}
            >
              {t('price.quickShare', { share: shareText(Number(share)) })}
            </button>
          ))}
        </div>
      </div>
      <div className="labelled">
        <label htmlFor={id}>{byPrice ? t('price.newPrice', { packLevel }) : t('price.percentOff')}</label>
        <div className="amount">
          {byPrice ? CURRENCY.code : '%'}
          <input
            ref={box}
            id={id}
            inputMode="decimal"
            autoComplete="off"
            placeholder={byPrice ? formatLocalMoney(listPrice).split(' ')[1] : t('price.percentPlaceholder')}
            aria-invalid={refused}
            value={input.text}
            onChange={event => onInput({ ...input, text: event.target.value })}
          />
        </div>
      </div>
    </>
  )
}
