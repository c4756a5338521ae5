/** Finds a product by its name or barcode, and notes what the pharmacy doesn't stock. */
import { useRef, useState } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { errorCodeOf, writerClient } from '../../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../../kit/formats/days.ts'
import { errorMessage, nameAndStrength } from '../../../../kit/formats/labels.ts'
import { isCountAlone } from '../../../../kit/inputs/typed-scan.ts'
import { pressNow } from '../../../../kit/keys/presses.ts'
import { scannedText } from '../../../../kit/keys/rules/scans.ts'
import { useMatches } from '../../../../kit/reads/use-matches.ts'
import { type SizeClash, sizeClashText } from '../../../size-clash.tsx'
import { type PickedPack, type Product, priceOf } from '../basket/basket.ts'
import type { Sale } from '../sale-state.ts'
import { askedCandidate, isAllDigits, parseBasketInput, quantityOf } from './search-text.ts'

const { query, execute } = writerClient

interface FinderOptions {
  notice: string | null
  say: (notice: string | null) => void
  /** Called when a product was found, before it comes into the basket. */
  onPick: () => void
}

export const useFinder = (sale: Sale, { notice, say, onPick }: FinderOptions) => {
  const [text, setText] = useState('')
  const changedAt = useRef(0)
  /** The name for which Enter found nothing last, and when it was pressed. */
  const inVain = useRef({ name: '', at: 0 })
  const [noted, setNoted] = useState<string | null>(null)
  const [clash, setClash] = useState<SizeClash | null>(null)
  const [toPrice, setToPrice] = useState<PickedPack | null>(null)

  const input = parseBasketInput(text)
  const wanted = input.kind === 'search' ? input.text : ''
  // A number alone is an amount or a count, and must not find a product that only has it in its name.
  const found = useMatches(wanted, async words =>
    isCountAlone(words) ? [] : query({ type: 'searchProducts', text: words }),
  )
  const { rows: matches, marked, landed } = found

  const empty = () => {
    setText('')
    inVain.current.name = ''
  }

  const type = (typed: string) => {
    if (typed === '') empty()
    else setText(typed)
    changedAt.current = performance.now()
    say(null)
    if (typed !== '') setNoted(null)
  }

  /** Empties the box for the next product, and shows a notice about the last one. */
  const finish = (said: string | null = null) => {
    empty()
    say(said)
  }

  const miss = (asked: string, reason: string) => {
    sale.missed.inVain(asked)
    finish(reason)
  }

  /** Answers whether it is in the basket now. */
  const pick = (
    product: Product,
    packLevel: string | null,
    quantity: number,
    entered: PickedPack['entered'],
    gtin?: string,
  ): boolean => {
    if (sale.recording) return false
    onPick()
    const level = packLevel ?? product.stockItem?.prices[0]?.packLevel ?? product.packLevels[0]?.name
    if (level === undefined) return false
    const pack = { product, packLevel: level, quantity, entered, at: performance.now(), ...(gtin && { gtin }) }
    if (priceOf(product, level) !== undefined) {
      sale.add(pack)
      finish()
      return true
    }
    if (product.packLevels.some(({ name }) => name === level)) {
      setToPrice(pack)
      finish()
    } else {
      const name = nameAndStrength(product)
      miss(gtin ?? name, t('search.packNotSold', { name, packLevel: level }))
    }
    return false
  }

  const failed = (error: unknown) => () => say(errorMessage(errorCodeOf(error)))

  const lookUp = (gtin: string, quantity: number, thenDo?: () => void) => {
    sale.missed.goneOn(inVain.current.name, inVain.current.at, 'scan')
    if (quantity === 0) {
      miss(gtin, t('scan.howMany'))
      return
    }
    void sale.keysWait(() =>
      query({ type: 'productByBarcode', gtin }).then(
        scanned => () => {
          if (!scanned) miss(gtin, t('scan.unknown', { gtin }))
          else if ('sizesDiffer' in scanned) {
            setClash(scanned.sizesDiffer)
            miss(gtin, sizeClashText(scanned.sizesDiffer))
          } else if (pick(scanned.product, scanned.packLevel, quantity, 'scan', gtin)) thenDo?.()
        },
        failed,
      ),
    )
  }

  /** A press on a tile. What stands in the search was meant, too: a count is the tile's own, and a scan comes before it. */
  const tap = (product: Product, packLevel: string | null) => {
    const count = /^\d{1,4}$/.test(text.trim()) ? Number(text) : 0
    const add = () => void pick(product, packLevel, count || 1, 'tapped')
    if (input.kind === 'scan') lookUp(input.gtin, input.quantity, add)
    else add()
  }

  /** Enter in the search box. Answers false while the matches are still being read. */
  const submit = (): boolean => {
    const scanned = scannedText()
    const entered = parseBasketInput(text, scanned)
    const match = matches[marked]
    if (entered.kind === 'blank') sale.startPaying()
    else if (entered.kind === 'scan') lookUp(entered.gtin, entered.quantity)
    else if (isAllDigits(entered.text) && scanned !== null) miss(entered.text, t('scan.misread'))
    else if (!landed) return false
    else if (found.failed) found.refresh()
    else if (match) pick(match, null, quantityOf(entered, match), 'typed')
    else if (isAllDigits(entered.text)) finish(t('search.noMatches', { text: entered.text }))
    else if (scanned === null) inVain.current = { name: entered.text, at: pressNow('Enter').at }
    return true
  }

  /** What was scanned there without an Enter is sold too, and a name is picked or cleared first. */
  const leave = (next: () => void) => {
    if (input.kind === 'scan') lookUp(input.gtin, input.quantity, next)
    else if (matches.length > 0 || !landed || found.failed) say(t('search.notPicked', { text: text.trim() }))
    else {
      // A number is most likely the money that was handed over, or the count of what is not scanned after all.
      const isName = !/^[\d.,*\s]*$/.test(text)
      if (isName) sale.missed.goneOn(text, Math.max(changedAt.current, inVain.current.at), 'pay')
      // Whoever comes back types or scans anew, and not behind it.
      empty()
      next()
    }
  }

  const asked = landed && !found.failed ? askedCandidate(input, matches, marked) : null

  /** Notes that a customer asked for a product that the pharmacy doesn't stock. */
  const noteAsked = () => {
    if (!asked) return
    const { word, count } = asked
    void sale.keysWait(() =>
      execute({ type: 'recordAskedNotStocked', ...asked }).then(
        () => () => {
          finish()
          setNoted(count > 1 ? t('asked.doneCount', { word, count: formatCount(count) }) : t('asked.done', { word }))
        },
        failed,
      ),
    )
  }

  return {
    text,
    type,
    input,
    landed,
    failed: found.failed,
    matches,
    marked,
    mark: found.mark,
    step: found.step,
    notice: notice ?? (text === '' && noted === null ? sale.missed.said() : null),
    say,
    /** While the notice speaks of it. */
    clash: clash && notice === sizeClashText(clash) ? clash : null,
    noted,
    asked,
    noteAsked,
    pick,
    tap,
    lookUp,
    miss,
    submit,
    leave,
    clear: () => finish(),
    toPrice,
    setToPrice,
  }
}

export type Finder = ReturnType<typeof useFinder>
