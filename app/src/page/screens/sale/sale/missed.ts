/**
 * What was asked for and isn't in the basket: scanned or typed in vain, or where something else belongs. It would be handed over
 * unpaid, so the search says it, and the payment once more before the sale is recorded.
 *
 * The rest of the screen only reports what happens at the counter. What is still missing then is decided here.
 */
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { isBarcode } from '../../../kit/formats/barcode.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { pressNow, READ_MS } from '../../../kit/keys/presses.ts'
import { type Basket, grownLines, type PickedPack, type Product } from './basket/basket.ts'

interface Asked {
  /** The barcode or the name, as it was scanned or typed. */
  text: string
  at: number
  /** The next product was scanned so soon that nobody can have read that this one wasn't found. */
  unread: boolean
  /** What has that barcode, once the records have said so: people know it by its name. */
  product?: Product
}

/** Whoever goes on sooner types by heart, and has not read that nothing was found. */
const BY_HEART_MS = 1500
/** The next customer's first product comes no sooner, and one customer's products hardly come later. */
const NEXT_CUSTOMER_MS = 10_000

export const openMissed = (onChange: () => void) => {
  let missed: readonly Asked[] = []
  let basket: Basket = []
  /** What the payment has said last, what was missing then, and when. */
  let told = { text: '', of: missed, at: 0 }

  const strike = (isThere: (one: Asked) => boolean) => {
    if (!missed.some(isThere)) return
    missed = missed.filter(one => !isThere(one))
    onChange()
  }

  const nameIt = async (one: Asked) => {
    const scanned = await writerClient.query({ type: 'productByBarcode', gtin: one.text }).catch(() => null)
    if (!scanned) return
    one.product = ('sizesDiffer' in scanned ? scanned.sizesDiffer : scanned).product
    onChange()
  }

  const inVain = (text: string, unread = false) => {
    const one: Asked = { text, at: performance.now(), unread }
    missed = [...missed.filter(before => before.text !== text), one]
    onChange()
    if (isBarcode(text)) void nameIt(one)
  }

  const nameOf = ({ text, product }: Asked): string => {
    if (!product) return `“${text}”`
    const name = nameAndStrength(product)
    // The same pack may have been scanned twice.
    return basket.some(({ productId }) => productId === product.productId) ? t('search.oneMore', { name }) : name
  }

  /** Null when nothing is missing. */
  const said = (): string | null => {
    const names = missed.map(nameOf)
    return names.length === 0 ? null : t('search.notAdded', { names: names.join(t('list.separator')) })
  }

  return {
    said,
    inVain,
    /** The search has found nothing for a name since then, and they scan the next product or begin to pay. */
    goneOn: (name: string, since: number, to: 'scan' | 'pay') => {
      if (name !== '' && pressNow('click').at < since + BY_HEART_MS) inVain(name, to === 'scan')
    },
    /** With its first line another customer begins, and with the last one they are gone. */
    basketChanged: (before: Basket, now: Basket, found?: PickedPack) => {
      const more = grownLines(before, now)
      basket = now
      if (before.length === 0 && found) strike(({ at }) => found.at >= at + NEXT_CUSTOMER_MS)
      strike(({ text, at, unread, product }) => {
        // Scanned while the price of this one was asked for: often it is the second pack of the same.
        if (found && at > found.at) return false
        if (product || !found) return more.some(({ productId }) => productId === product?.productId)
        // What couldn't be found by itself was found so. But who scans on without a look means another product.
        return text === found.gtin || found.entered !== 'scan' || (!isBarcode(text) && (told.of === missed || !unread))
      })
      if (before.length > 0 && now.length === 0) strike(() => true)
    },
    wasNoProduct: (text: string) => strike(one => one.text === text),
    /** They have read what is missing, and go on without it. */
    dismissed: () => strike(() => true),
    /**
     * Before a sale is recorded: what must be said first. Whoever still has it `inSight` has read it, and goes on, unless it came
     * up just now: then they confirm by heart.
     */
    tell: (inSight: string | null): string | null => {
      const missing = said()
      // A barcode may have got its name since it was told.
      const isRead = told.of === missed && told.text === inSight && pressNow('click').at > told.at + READ_MS
      if (missing === null || isRead) return null
      told = { text: t('pay.missed', { said: missing }), of: missed, at: performance.now() }
      return told.text
    },
  }
}
