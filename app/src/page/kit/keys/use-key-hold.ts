import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { KeyHoldBuffer, type Release } from './key-hold-buffer.ts'
import { type Press, pressNow, pressOf } from './presses.ts'
import { handOverHeldKeys, isGivenBackBy, isHeldKey, replayDrawn } from './replay.ts'
import { beginsScan, NEXT_KEY_MS, withoutNumber } from './rules/scans.ts'
import { addPressHolder } from './rules/waiting-parts.ts'

interface KeyHoldOptions {
  /** Holds every key from the first moment, until this is true. */
  ready?: boolean
  /** Escape closes or steps back at once, unless keys wait that were pressed before it. */
  escapeGoesThrough?: boolean
  /** Holds only keys typed in there: the rest of the screen goes on. */
  around?: () => Element | null
  /** Buttons, boxes and choices whose clicks wait too, behind the keys pressed before them. */
  withClicksOn?: (clicked: HTMLElement) => boolean
  /** Called when a key could not be given back. */
  onLost?: () => void
}

/** A box gets the focus by the press itself, but what is typed then waits. */
const CLICKED = 'button, input, textarea, [role="option"]'

export type KeyHold = ReturnType<typeof openKeyHold>['keyHold']

const openKeyHold = (options: KeyHoldOptions) => {
  const { ready = true, escapeGoesThrough = false, around, withClicksOn, onLost } = options
  const buffer = new KeyHoldBuffer()
  const openingHold = ready ? () => {} : buffer.hold()
  let shown = false

  const holdsClick = (event: PointerEvent): boolean => {
    const { target, timeStamp: at } = event
    const clicked = target instanceof Element ? target.closest<HTMLElement>(CLICKED) : null
    if (!clicked || !withClicksOn?.(clicked) || isGivenBackBy(buffer, event)) return false
    // Who presses a switch again sees no change yet: that is one press.
    if (clicked.ariaPressed !== null && buffer.waiting().at(-1)?.clicked === clicked) return true
    return buffer.offer({ key: 'click', at, clicked })
  }

  const holdsKey = (event: KeyboardEvent): boolean =>
    !(escapeGoesThrough && event.key === 'Escape' && buffer.waiting().length === 0) &&
    (around?.()?.contains(event.target as Node) ?? true) &&
    isHeldKey(event, buffer) &&
    buffer.offer(pressOf(event))

  const holds = (event: KeyboardEvent | PointerEvent): boolean =>
    event instanceof KeyboardEvent ? holdsKey(event) : holdsClick(event)

  const replay = (release: Release): void => {
    release()
    const giveBack = () =>
      buffer.replayNext(
        key => replayDrawn(key, buffer),
        // Held keys are PIN digits as often as not: no log names them.
        error => {
          console.error('A held key could not be replayed.', error)
          onLost?.()
        },
      )
    const wasShown = shown
    while (shown && giveBack());
    // One of the keys has closed this part. The keys after it were typed for the screen that is there now.
    if (wasShown && !shown) handOverHeldKeys(buffer.takeAll())
  }

  const keep = (keys: readonly Press[]): void => {
    for (const key of keys.toReversed()) buffer.putBack(key)
  }

  const keyHold = {
    /** Begins to hold keys, until `replay`. */
    hold: (): Release => buffer.hold(),
    /** Begins to hold keys, with this one as the first to come back. */
    holdFrom: (key: string): Release => {
      const release = buffer.hold()
      buffer.putBack(pressNow(key))
      return release
    },
    /** Ends a hold and gives the held keys back, until there are none or one of them opens a new hold. */
    replay,
    /** Holds keys while `ask` waits for its answer, and until the function that it answers has changed the screen. */
    whileAsking: async (ask: () => Promise<() => void>): Promise<void> => {
      const release = buffer.hold()
      try {
        flushSync(await ask())
      } finally {
        replay(release)
      }
    },
    /**
     * For a digit that does something at once: calls `act` a moment later, unless the digit was the first of a scan. Holds
     * the keys typed until then.
     */
    unlessScanned: (act: () => void): void => {
      if (beginsScan(buffer.waiting())) return
      const release = buffer.hold()
      const decide = (seen: number) => {
        const later = buffer.waiting()
        const scanned = beginsScan(later)
        if (!scanned && later.length > seen) return void setTimeout(decide, NEXT_KEY_MS, later.length)
        if (!scanned) flushSync(act)
        replay(release)
      }
      setTimeout(decide, NEXT_KEY_MS, 0)
    },
    /** Forgets all held keys. */
    drop: (): void => void buffer.takeAll(),
    /** Forgets the number at the beginning of the held keys: the count of a product that wasn't found. */
    dropNumber: (): void => keep(withoutNumber(buffer.takeAll())),
    /** Forgets the held clicks on buttons, and keeps the rest. */
    dropPressedButtons: (): void =>
      keep(buffer.takeAll().filter(({ clicked }) => !(clicked instanceof HTMLButtonElement))),
    /** Closes this part of the screen by `close`, then gives its held keys to the element that has the focus. */
    handOver: (close: () => void): void => {
      flushSync(close)
      handOverHeldKeys(buffer.takeAll())
    },
  }
  const show = () => {
    shown = true
    const leave = addPressHolder(holds)
    return () => {
      shown = false
      leave()
    }
  }
  return { keyHold, show, begin: () => replay(openingHold) }
}

/**
 * Keeps keys that are typed too early, and gives them back in order once the screen is ready for them:
 *
 *   const keyHold = useKeyHold()
 *   const find = () => query({ type: 'productByBarcode', gtin }).then(product => () => add(product))
 *   void keyHold.whileAsking(find)
 *
 * A part of the screen that has to read something first needs `useKeyHold({ ready: products !== null })` alone. The other
 * options are those of the first drawing.
 */
export const useKeyHold = (options: KeyHoldOptions = {}): KeyHold => {
  const { ready = true } = options
  const [{ keyHold, show, begin }] = useState(() => openKeyHold(options))
  useLayoutEffect(show, [show])
  useEffect(() => {
    if (ready) queueMicrotask(begin)
  }, [ready, begin])
  return keyHold
}

/**
 * For a key that acts on a list which may still be on its way. Answers whether the key was held: the caller then ignores it,
 * and gets it again once the list is there, unless `areStillFor` says that the keys are no longer meant for it.
 */
export const useHoldUntilReady = (
  keyHold: KeyHold,
  ready: boolean,
  areStillFor?: () => boolean,
): ((key: string) => boolean) => {
  const open = useRef<Release | null>(null)

  useLayoutEffect(() => {
    const release = open.current
    if (!ready || !release) return
    open.current = null
    queueMicrotask(() => {
      if (areStillFor?.() === false) keyHold.drop()
      keyHold.replay(release)
    })
  }, [ready, keyHold, areStillFor])

  return key => {
    if (ready) return false
    const release = keyHold.holdFrom(key)
    if (open.current) release()
    else open.current = release
    return true
  }
}
