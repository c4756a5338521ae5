import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { addKeyHolder } from './door.ts'
import { KeyHoldBuffer, type Release } from './key-hold-buffer.ts'
import { handOverHeldKeys, isHeldKey, pressNow, pressOf, replayDrawn } from './replay.ts'
import { beginsScan, withoutNumber } from './scans.ts'

/** A scanner's next key is there by then, also on a busy PC. */
const QUIET_MS = 60

interface KeyHoldOptions {
  /** Escape is never held, so that it can always close or step back. */
  escapeGoesThrough?: boolean
  /** Holds only what is typed there: the rest of the screen goes on. */
  around?: () => Element | null
  /** Hears of a key that could not be given back. */
  onLost?: () => void
  /** Holds every key from the first moment, until `listed`. */
  holdUntilListed?: boolean
}

export interface KeyHold {
  hold(): Release
  /** Holds, with this key as the first one to come back. */
  holdFrom(key: string): Release
  /** Ends a hold and gives the held keys back, until there are none or one of them opens a new hold. */
  replay(release: Release): void
  /** Asks something, and does what comes of the answer. What is typed meanwhile waits for what that draws. */
  whileAsking(ask: () => Promise<() => void>): Promise<void>
  /**
   * For a digit that does something at once. It could be a scan's first, and whether it was shows a moment later: what is
   * typed until then waits.
   */
  unlessScanned(act: () => void): void
  /** Whether keys are held now, or are still to be given back. */
  holding(): boolean
  /** For a button that does what this key does: while others are held, its press takes its turn behind them. */
  takes(key: string): boolean
  /** The list that the screen waited for is drawn. */
  listed(): void
  /** Forgets what was typed. */
  drop(): void
  /** Forgets the number that was typed first: it was for something that isn't there. */
  dropNumber(): void
  /** Does what closes this part of the screen, then gives its held keys to what has the focus after that. */
  handOver(close: () => void): void
}

const openKeyHold = (options: KeyHoldOptions) => {
  const { escapeGoesThrough = false, holdUntilListed = false, around, onLost } = options
  const buffer = new KeyHoldBuffer()
  const openingHold = holdUntilListed ? buffer.hold() : () => {}
  let shown = false

  const holds = (event: KeyboardEvent): boolean =>
    !(escapeGoesThrough && event.key === 'Escape') &&
    (around?.()?.contains(event.target as Node) ?? true) &&
    isHeldKey(event, buffer) &&
    buffer.offer(pressOf(event))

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
    // One of them has closed this part: those after it were typed for what stands there now.
    if (wasShown && !shown) handOverHeldKeys(buffer.takeAll())
  }

  const keyHold: KeyHold = {
    hold: () => buffer.hold(),
    holdFrom: key => {
      const release = buffer.hold()
      buffer.putBack(pressNow(key))
      return release
    },
    replay,
    whileAsking: async ask => {
      const release = buffer.hold()
      try {
        flushSync(await ask())
      } finally {
        replay(release)
      }
    },
    unlessScanned: act => {
      const release = buffer.hold()
      const decide = (seen: number) => {
        const later = buffer.waiting()
        const scanned = beginsScan(later)
        if (!scanned && later.length > seen) return void setTimeout(decide, QUIET_MS, later.length)
        if (!scanned) flushSync(act)
        replay(release)
      }
      setTimeout(decide, QUIET_MS, 0)
    },
    holding: () => buffer.holding() || buffer.waiting().length > 0,
    // Of a double click, the second press is none.
    takes: key => buffer.waiting().at(-1)?.key === key || buffer.offer(pressNow(key)),
    listed: () => replay(openingHold),
    drop: () => void buffer.takeAll(),
    dropNumber: () => {
      for (const key of withoutNumber(buffer.takeAll()).toReversed()) buffer.putBack(key)
    },
    handOver: close => {
      flushSync(close)
      handOverHeldKeys(buffer.takeAll())
    },
  }
  const show = () => {
    shown = true
    const leave = addKeyHolder(holds)
    return () => {
      shown = false
      leave()
    }
  }
  return { keyHold, show }
}

/** One buffer for the whole life of a screen part. The options are those of its first drawing. */
export const useKeyHold = (options: KeyHoldOptions = {}): KeyHold => {
  const [{ keyHold, show }] = useState(() => openKeyHold(options))
  useLayoutEffect(show, [show])
  return keyHold
}

/** For a part that has nothing to work with at first: what is typed until then is for what it shows next. */
export const useKeyHoldUntil = (ready: boolean): void => {
  const keyHold = useKeyHold({ holdUntilListed: true })
  useEffect(() => {
    if (ready) queueMicrotask(keyHold.listed)
  }, [ready, keyHold])
}

const ALWAYS = (): boolean => true

/**
 * For a key that acts on a list which may not have come yet. Answers whether the key was held: the caller then drops
 * it, and gets it again once the list is there, where `areStillFor` doesn't say that the held keys have lost their place.
 */
export const useHoldUntilReady = (
  keyHold: KeyHold,
  ready: boolean,
  areStillFor = ALWAYS,
): ((key: string) => boolean) => {
  const open = useRef<Release | null>(null)

  useLayoutEffect(() => {
    const release = open.current
    if (!ready || !release) return
    open.current = null
    queueMicrotask(() => {
      if (!areStillFor()) keyHold.drop()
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
