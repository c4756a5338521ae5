/**
 * Counts one stock item after the other, as fast as somebody scans and types:
 *
 * 1. A scan or a name opens the boxes of its stock item, with what was counted of it before. The next Enter records it.
 * 2. What is typed before the records have answered waits for the answer: a count goes into the boxes of the scan before it,
 *    and the next scan into the search.
 * 3. If somebody forgets Enter and scans on, the count stays in its boxes, and the screen says that the scan didn't count. Enter
 *    then records it. The number typed for the scanned pack goes into the search, which says that it finds nothing.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { errorCodeOf, writerClient } from '../../../../kit/clients/writer-client.ts'
import { errorMessage, nameAndStrength } from '../../../../kit/formats/labels.ts'
import { modalDialogOpen } from '../../../../kit/inputs/dialogs.tsx'
import { selectRefused } from '../../../../kit/inputs/focus.ts'
import { useKeyHold } from '../../../../kit/keys/use-key-hold.ts'
import { useRefusedScan } from '../../../../kit/keys/use-refused-scan.ts'
import { remembers, useScreenMemory } from '../../../../kit/reads/screen-memory.ts'
import type { SizeClash } from '../../../size-clash.tsx'
import {
  type CountDraft,
  type CountPart,
  countBoxesOf,
  countDraftOf,
  countParts,
  type InPacks,
  isSameDraft,
  partsText,
} from '../../counted-packs.ts'
import { findScanned, type ScanRefused } from '../../scanned-item.ts'

const { query, execute } = writerClient

/** What has to be known of a stock item to count it. */
export interface ItemToCount extends InPacks {
  stockItemId: string
  name: string
  strength: string | null
}

export interface CountEntry {
  item: ItemToCount
  /** The pack that was scanned: its box has the focus. */
  unit: string | null
  /** Each pick has boxes of its own. */
  pickNo: number
  draft: CountDraft
  invalid: boolean
  /** What was counted of the item before; null for nothing. */
  before: readonly CountPart[] | null
}

/** What the screen says: that something was done, that the typed count is wrong, or another problem. */
interface CountingNotice {
  tone: 'done' | 'wrongCount' | 'problem'
  text: string
  clash?: SizeClash | undefined
}

const textOf = (error: unknown): string => errorMessage(errorCodeOf(error), 'stock.failed')

/** What was typed and not yet recorded when somebody left to serve a customer. */
const UNRECORDED = remembers<{ countId: string; item: ItemToCount; draft: CountDraft } | null>(
  'counting.unrecorded',
  null,
)

interface CountingOptions {
  countId: string
  /** The item whose boxes are open from the start. */
  toCount: ItemToCount | null
  mayLink: boolean
  /** Called after a stock item was counted, or taken out of the count. */
  onCounted: () => void
}

export const useCounting = ({ countId, toCount, mayLink, onCounted }: CountingOptions) => {
  const keyHold = useKeyHold({ withClicksOn: () => true })
  const findBox = useRef<HTMLInputElement>(null)
  const firstBox = useRef<HTMLInputElement>(null)
  const recordButton = useRef<HTMLButtonElement>(null)
  const asking = useRef(false)
  const picks = useRef(0)
  const [entry, setEntry] = useState<CountEntry | null>(null)
  const [unrecorded, remember] = useScreenMemory(UNRECORDED)
  const [notice, say] = useState<CountingNotice | null>(null)
  const [recording, setRecording] = useState(false)
  /** A barcode that may be linked to a product. */
  const [offered, offer] = useState<string | null>(null)

  /** Does one thing at a time: a second press does nothing. */
  const ask = (work: () => Promise<() => void>): void => {
    if (asking.current) return
    asking.current = true
    const failed = (error: unknown) => () => say({ tone: 'problem', text: textOf(error) })
    void keyHold.whileAsking(async () => {
      const next = await work().catch(failed)
      asking.current = false
      return next
    })
  }

  const entryOf = async (item: ItemToCount, unit: string | null): Promise<CountEntry> => {
    const { stockItemId } = item
    const before = await query({ type: 'stockCountLine', countId, stockItemId })
    return { item, unit, pickNo: ++picks.current, draft: countDraftOf(before ?? []), invalid: false, before }
  }

  /** Whether a count was typed and not recorded. It would be missing once the counting is finished. */
  const isUnrecorded = (): boolean => entry !== null && !isSameDraft(entry.draft, countDraftOf(entry.before ?? []))

  /** What to say when another item's boxes open while a count was typed and not recorded. */
  const leftUnrecorded = (next: ItemToCount): CountingNotice | null => {
    const typedBefore = unrecorded?.countId === countId ? unrecorded.item : null
    const left = entry ? isUnrecorded() && entry.item : typedBefore
    return left && left.stockItemId !== next.stockItemId
      ? { tone: 'problem', text: t('counting.leftUnrecorded', { name: nameAndStrength(left) }) }
      : null
  }

  const close = () => {
    setEntry(null)
    remember(null)
    findBox.current?.focus()
  }

  const open = (item: ItemToCount): void =>
    ask(async () => {
      const opened = await entryOf(item, null)
      return () => {
        setEntry(opened)
        remember(null)
        say(leftUnrecorded(item))
        offer(null)
      }
    })

  /** Opens the boxes of a scanned stock item. `linked` is the text to show when its barcode has just been linked to a pack. */
  const lookUp = (gtin: string, linked: string | null = null): void => {
    if (isUnrecorded()) {
      say({ tone: 'wrongCount', text: t('counting.scanned') })
      recordButton.current?.focus()
      return
    }
    ask(async () => {
      const scanned = await findScanned(gtin)
      const refused =
        ({ problem, linkable, clash }: ScanRefused) =>
        () => {
          // The number typed after the scan would go into the search, and find another stock item.
          keyHold.dropNumber()
          offer(linkable && mayLink ? gtin : null)
          say({ tone: 'problem', text: problem, clash })
        }
      if ('problem' in scanned) return refused(scanned)
      const done = linked === null ? null : ({ tone: 'done', text: linked } as const)
      const { product, packLevel } = scanned
      if (!product.stockItem) {
        if (!done) {
          return refused({ problem: t('stock.scanNotStocked', { name: nameAndStrength(product) }), linkable: false })
        }
        return () => {
          offer(null)
          say(done)
        }
      }
      const { stockItemId } = product.stockItem
      const { name, strength, baseUnit, packLevels } = product
      const opened = await entryOf({ stockItemId, name, strength, baseUnit, packLevels }, packLevel)
      return () => {
        setEntry(opened)
        remember(null)
        offer(null)
        say(leftUnrecorded(opened.item) ?? done)
      }
    })
  }

  const refuseDraft = (text: string): void => {
    setEntry(now => now && { ...now, invalid: true })
    say({ tone: 'wrongCount', text })
    firstBox.current?.focus()
    if (firstBox.current) selectRefused(firstBox.current)
  }

  const record = (): void => {
    if (!entry || asking.current) return
    const { item, draft, before } = entry
    const counted = countParts(countBoxesOf(item), draft)
    if (!counted.ok) {
      refuseDraft(t(`stock.count.${counted.problem}`))
      return
    }
    const { parts } = counted
    setRecording(true)
    ask(async () => {
      try {
        await execute({ type: 'countStockItem', countId, stockItemId: item.stockItemId, parts })
      } catch (error) {
        return () => {
          setRecording(false)
          say({ tone: 'wrongCount', text: textOf(error) })
        }
      }
      const said = { name: nameAndStrength(item), parts: partsText(parts, item.baseUnit) }
      const earlier = before && partsText(before, item.baseUnit)
      const replaces = earlier !== null && earlier !== said.parts
      return () => {
        setRecording(false)
        say({
          tone: 'done',
          text: replaces ? t('counting.replaced', { ...said, before: earlier }) : t('counting.recorded', said),
        })
        close()
        onCounted()
      }
    })
  }

  const finish = (ready: () => void): void => {
    if (isUnrecorded()) {
      say({ tone: 'wrongCount', text: t('counting.notRecorded') })
      firstBox.current?.focus()
    } else ready()
  }

  const takeOut = (item: ItemToCount): void =>
    ask(async () => {
      await execute({ type: 'uncountStockItem', countId, stockItemId: item.stockItemId })
      return () => {
        say({ tone: 'done', text: t('counting.removed', { name: nameAndStrength(item) }) })
        if (entry === null || entry.item.stockItemId === item.stockItemId) close()
        onCounted()
      }
    })

  useRefusedScan(() => {
    if (modalDialogOpen()) return
    say({ tone: 'problem', text: t('scan.misread') })
    findBox.current?.focus()
  })

  const goOn = ({ item, draft }: NonNullable<typeof unrecorded>): void =>
    ask(async () => {
      // Other packs may have been decided on since.
      const { packLevels } = await query({ type: 'product', stockItemId: item.stockItemId })
      const opened = await entryOf({ ...item, packLevels }, null)
      const isRecorded = isSameDraft(draft, opened.draft)
      return () => (isRecorded ? remember(null) : setEntry({ ...opened, draft }))
    })

  const openFirst = useEffectEvent(() => {
    if (toCount) open(toCount)
    else if (unrecorded?.countId === countId) goOn(unrecorded)
  })
  useEffect(() => openFirst(), [])

  return {
    findBox,
    firstBox,
    recordButton,
    entry,
    notice,
    recording,
    offered,
    ask,
    open,
    lookUp,
    record,
    finish,
    takeOut,
    close,
    /** Clears the notice, unless it is about the typed count, and the offer to link a barcode. */
    forget: () => {
      say(now => (now?.tone === 'wrongCount' ? now : null))
      offer(null)
    },
    type: (draft: CountDraft) => {
      setEntry(now => now && { ...now, draft, invalid: false })
      if (entry) {
        const isRecorded = isSameDraft(draft, countDraftOf(entry.before ?? []))
        remember(isRecorded ? null : { countId, item: entry.item, draft })
      }
      if (notice?.tone === 'wrongCount') say(null)
    },
  }
}

export type Counting = ReturnType<typeof useCounting>
