/**
 * What the counter's screen does at each press while products are found and the basket is filled, and once a sale is done.
 */
import { type MouseEvent, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../../../shared/texts/index.ts'
import { scanInto } from '../../../kit/formats/barcode.ts'
import { modalDialogOpen } from '../../../kit/inputs/dialogs.tsx'
import { scannedText } from '../../../kit/keys/rules/scans.ts'
import { isWritten } from '../../../kit/keys/text-fields.ts'
import { useHoldUntilReady, useKeyHold } from '../../../kit/keys/use-key-hold.ts'
import { useRefusedScan } from '../../../kit/keys/use-refused-scan.ts'
import { useWindowKeys } from '../../../kit/keys/use-window-keys.ts'
import type { ScreenProps } from '../../screen-props.ts'
import type { Session } from '../../session.ts'
import { lineKey, setLineQuantity } from './basket/basket.ts'
import type { LineEdit, Pay } from './basket/basket-panel.tsx'
import { useFinder } from './finder/use-finder.ts'
import { useTiles } from './finder/use-tiles.ts'
import { newPaymentDraft } from './payment/payment-draft.ts'
import type { KeptSale } from './sale-state.ts'
import { waitsForBasket } from './step-props.ts'
import { useSale } from './use-sale.ts'

interface SellingOptions {
  session: Session
  requirePharmacistForClassA: boolean
  onSold: () => void
  onChanged: ScreenProps['onChanged']
}

/** Enter or Space presses the button that has the focus, and the tabs above the screen have keys of their own. */
const isForItsTarget = ({ key, target }: KeyboardEvent): boolean => {
  if (!(target instanceof Element)) return false
  if (target.closest('[data-own-keys]')) return /^(Enter| |Arrow\w+|Home|End|Escape)$/.test(key)
  return target.matches('button') && (key === 'Enter' || key === ' ')
}

/** An Enter typed for the search must not answer a dialog that was opened above it since. */
const isInReach = (): boolean => !modalDialogOpen()

export const useSelling = (kept: KeptSale, options: SellingOptions) => {
  const [notice, say] = useState<string | null>(null)
  const keyHold = useKeyHold({
    escapeGoesThrough: true,
    withClicksOn: waitsForBasket,
    onLost: () => say(t('keys.dropped')),
  })
  const sale = useSale(kept, { ...options, keyHold, leaveSearch: next => finder.leave(next) })
  const [choosing, choose] = useState<string | null>(null)
  const finder = useFinder(sale, { notice, say, onPick: () => choose(null) })
  const tiles = useTiles(sale.saleNumber)
  // While a price, a payment or a PIN was being typed.
  useRefusedScan(sale.missed.inVain)
  const waitsForMatches = useHoldUntilReady(keyHold, finder.landed, isInReach)
  const search = useRef<HTMLInputElement>(null)
  const [edit, setEdit] = useState<LineEdit | null>(null)
  const [repricing, setRepricing] = useState<string | null>(null)
  const { stage, total } = sale
  const selling = stage.kind === 'selling'

  useLayoutEffect(() => {
    if (selling && !edit) search.current?.focus()
  }, [selling, edit])

  /** `next` comes once what was scanned into the box is in the basket, and not at all when it can't be. */
  const takeQuantity = (next = () => {}) => {
    if (!edit) return next()
    setEdit(null)
    const typed = edit.text.trim()
    const scanned = scannedText()
    const scan = scanInto(typed, scanned)
    const quantity = scan ? scan.count : /^\d{1,4}$/.test(typed) ? Number(typed) : null
    if (quantity !== null) sale.change(now => ({ basket: setLineQuantity(now.basket, edit.key, quantity) }))
    if (scan) finder.lookUp(scan.gtin, 1, next)
    else if (quantity !== null || typed === '') next()
    else if (scanned === null) finder.say(t('number.range', { min: 0, max: 9999 }))
    else finder.miss(typed, t('scan.misread'))
  }

  /** Closes the quantity box or the batches that are open on a line, before anything else begins. */
  const settleLines = () => {
    takeQuantity()
    choose(null)
  }

  const pay: Pay = (method, options) => {
    choose(null)
    finder.say(null)
    takeQuantity(() => {
      // A sale of nothing is paid with no money at all, and that is cash.
      const paid = total > 0 || finder.input.kind === 'scan'
      if (paid || (method === 'cash' && !options?.split)) sale.startPaying(newPaymentDraft(method, options))
    })
  }

  /** Without a key, of the last line. */
  const changePrice = (key?: string) => {
    settleLines()
    if (sale.recording) return
    const lines = kept.now().basket // a quantity of 0 has just taken one away
    const line = key === undefined ? lines.at(-1) : lines.find(one => lineKey(one) === key)
    if (line) setRepricing(lineKey(line))
  }

  /** A press leaves the focus in the box that takes typing; a quantity that was being typed is taken then. */
  const pressed = (event: MouseEvent) => {
    if (event.target === search.current) sale.toBasket()
    if (event.target instanceof HTMLInputElement) return
    event.preventDefault()
    takeQuantity()
  }

  const submitSearch = () => {
    choose(null)
    if (!finder.submit()) waitsForMatches('Enter')
  }

  const whenFound = (key: string, act: () => void) => ({
    [key]: () => {
      if (!waitsForMatches(key)) act()
    },
  })

  const actions: Record<string, () => void> = {
    ...whenFound('F1', () => pay('cash')),
    ...whenFound('F2', () => pay('momo')),
    ...whenFound('F3', () => pay('credit')),
    F4: () => changePrice(),
    ...whenFound('F5', () => pay('cash', { split: true })),
    ...whenFound('F9', finder.noteAsked),
    ...whenFound('ArrowDown', () => finder.step(true)),
    ...whenFound('ArrowUp', () => finder.step(false)),
    Enter: edit ? settleLines : submitSearch,
    Escape: () => {
      if (edit) setEdit(null)
      else if (choosing) choose(null)
      else {
        // With nothing typed, it is for what the search says is missing.
        if (finder.text === '') sale.missed.dismissed()
        finder.clear()
      }
    },
  }

  /** Leads a letter that was typed outside the search to the end of its text: also behind a quantity, which is taken then. */
  const typeInSearch = () => {
    const box = search.current
    if (!box || box.matches(':focus')) return
    box.focus()
    box.setSelectionRange(box.value.length, box.value.length)
  }

  const leaveDone = () => {
    flushSync(() => {
      sale.backToSelling()
      finder.clear()
    })
    search.current?.focus()
  }

  const pickGroup = (groupId: string | null) => {
    tiles.keepGroup(groupId)
    if (stage.kind === 'done') leaveDone()
    else finder.clear()
  }

  useWindowKeys(
    event => {
      const { key } = event
      if (event.ctrlKey || event.altKey || event.metaKey || isForItsTarget(event)) return
      if (!selling) {
        if (/^(Shift|CapsLock|Tab|Control|Alt|Meta|AltGraph|NumLock|F7)$/.test(key)) return
        if (!isWritten(event)) event.preventDefault()
        leaveDone()
      } else if (actions[key]) {
        event.preventDefault()
        actions[key]()
      } else if (edit ? /^\p{L}$/u.test(key) : isWritten(event) || key === 'Backspace') typeInSearch()
    },
    { active: stage.kind !== 'paying', first: true },
  )

  return {
    sale,
    finder,
    tiles,
    search,
    edit,
    setEdit,
    choosing,
    choose,
    repricing,
    setRepricing,
    takeQuantity,
    pay,
    changePrice,
    pressed,
    leaveDone,
    pickGroup,
  }
}
