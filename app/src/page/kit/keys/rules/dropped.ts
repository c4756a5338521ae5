/** What somebody typed or scanned that goes nowhere. The screen must say so: they have looked at the pack, or at the keys. */
import { marked } from '../marks.ts'
import { GOES_ON_MS, otherPressedSince, pressOf } from '../presses.ts'
import { isWritten, takesTyping } from '../text-fields.ts'
import { topmostDialog } from '../use-window-keys.ts'

type Dropped = 'scan' | 'typed'

/** Of a scan, also what it read. */
type Hear = (what: Dropped, scanned: string) => void

const hearers = new Set<Hear>()

export const onDropped = (hear: Hear): (() => void) => {
  hearers.add(hear)
  return () => hearers.delete(hear)
}

let dropped: { what: Dropped; at: number } | undefined

export const sayDropped = (what: Dropped, scanned = ''): void => {
  dropped = { what, at: performance.now() }
  for (const hear of hearers) hear(what, scanned)
}

/**
 * Behind what went nowhere, Enter goes nowhere too, and so does a Space, which would press the button with the focus. In a
 * dialog so does the rest of the text, and until something else is pressed, Enter takes no amount there that nobody typed
 * (`assumes`).
 */
export const followsDropped = (event: KeyboardEvent): boolean => {
  const { key, at } = pressOf(event)
  if (!dropped || otherPressedSince(dropped.at)) return false
  const dialog = topmostDialog()
  if (key === 'Enter' && dialog?.querySelector(marked('assumes'))) return true
  if (at > dropped.at + GOES_ON_MS || takesTyping(event.target)) {
    dropped = undefined
    return false
  }
  if (key === 'Enter') {
    dropped.at = at // many people press it twice
    return true
  }
  const isMore = dropped.what === 'typed' && (dialog ? isWritten(event) : key === ' ')
  if (isMore) sayDropped('typed')
  return isMore
}
