import { useLayoutEffect, useRef, useState } from 'react'
import type { PlainMessageKey } from '../../../shared/texts/index.ts'
import { beingSaved } from '../clients/being-saved.ts'
import { focusSearch } from '../inputs/focus.ts'
import { problemText } from '../inputs/sending.ts'
import { useKeyHold } from '../keys/use-key-hold.ts'
import { useRowsMoved } from '../lists/rows-moved.ts'

const ROWS = '.rows > .row, tbody > tr'

/** Around a button that decides all the rows that are shown. */
const ALL_ROWS = '[data-decides-rows]'

interface ChangingList {
  rows: readonly unknown[]
  idOf(row: unknown): string
  /** What the rows answer, and which page of it they are. */
  question?: string | null
  settled: boolean
  refresh(): void
}

interface DeedsOptions {
  /** What is said of a failure that has no sentence of its own; else that it couldn't be saved. */
  otherProblem?: PlainMessageKey
  /** For what else shows the change: badges, the session. */
  onChanged?: () => void
  /**
   * Where the focus goes: to the search; or, where one row after the other is decided, to the same button of the row that
   * took the place. Where several things about one row are changed, it stays.
   */
  focus?: 'search' | 'next row' | 'stays'
}

/** What was done or refused, and at which part of the screen it is said. */
type Said<Done> = { at: string } & ({ done: Done; problem: null } | { done: null; problem: string })

/** Which button of which row has the focus, or had it last. */
interface Standing {
  row: number
  button: number
}

const standingOf = (place: Element, button: Element | null): Standing | null => {
  const row = button?.closest(ROWS)
  if (!row || !place.contains(row)) return null
  return {
    row: [...place.querySelectorAll(ROWS)].indexOf(row),
    button: [...row.querySelectorAll('button')].indexOf(button as HTMLButtonElement),
  }
}

const focusNextRow = (place: Element, { row, button }: Standing): boolean => {
  const rows = [...place.querySelectorAll(ROWS)]
  const next = rows[Math.min(row, rows.length - 1)]?.querySelectorAll('button')[button]
  next?.focus()
  return next !== undefined
}

/**
 * Changes to what a list shows:
 * 1. There is one at a time. It is over once the list has been read again, whether it was done or refused.
 * 2. What is said of it comes with the changed rows.
 * 3. Once it is done the keyboard is where the next thing begins, unless somebody has gone on to another box. What was
 *    refused leaves it where it is.
 * 4. For half a second after rows have moved no press on a row decides anything: it was meant for the row before.
 */
export const useDeeds = <Done = string>(
  list: ChangingList,
  { otherProblem = 'error.tillOther', onChanged, focus = 'search' }: DeedsOptions = {},
) => {
  const [said, setSaid] = useState<Said<Done> | null>(null)
  const [busy, setBusy] = useState(false)
  /** The change has been answered, and the list is being read again. */
  const [landing, setLanding] = useState(false)
  const running = useRef(false)
  const place = useRef<HTMLElement | null>(null)
  const standing = useRef<Standing | null>(null)
  const [placeRef] = useState(() => (element: HTMLElement | null) => {
    if (!element) return
    const stand = () => {
      standing.current = standingOf(element, document.activeElement) ?? standing.current
    }
    place.current = element
    element.addEventListener('focusin', stand)
    return () => {
      place.current = null
      element.removeEventListener('focusin', stand)
    }
  })
  const over = useRef<(() => void) | null>(null)
  const keyHold = useKeyHold({ escapeGoesThrough: true })

  const haveRowsMoved = useRowsMoved(list.rows.map(list.idOf), () => {
    // Another page: the row that had the focus has gone.
    const left = !running.current && document.activeElement === document.body
    if (left && focus === 'next row' && place.current && standing.current) {
      focusNextRow(place.current, { ...standing.current, row: 0 })
    }
  })

  const { settled, question } = list
  const pressedAt = useRef(question)
  useLayoutEffect(() => {
    if (!landing || !settled) return
    running.current = false
    setLanding(false)
    setBusy(false)
    over.current?.()
    // Once the buttons can be pressed again.
    queueMicrotask(() => {
      const around = place.current
      const now = document.activeElement
      if (!around || now?.matches('input, select, textarea')) return
      // A button outside the rows may be pressed again, such as the one that decides a whole page.
      if (focus === 'next row' && now !== document.body && !now?.closest(ROWS)) return
      // On another page no row took the place, and nobody has looked at those there.
      const samePage = question === pressedAt.current
      if (focus === 'next row' && samePage && standing.current && focusNextRow(around, standing.current)) return
      // The row that had it has gone.
      if (now === document.body) focusSearch(around)
    })
  }, [landing, settled, focus, question])

  const toSearch = (): void => {
    if (place.current) focusSearch(place.current)
  }

  const land = (next: Said<Done>): void => {
    setSaid(next)
    setLanding(true)
    list.refresh()
    onChanged?.()
    // Once a dialog that it was done in has closed: another Enter must not open that again.
    if (focus === 'search' && next.problem === null) queueMicrotask(toSearch)
  }

  /** What a drawer has done. */
  const done = (what: Done, at = ''): void => land({ at, done: what, problem: null })

  const send = async (work: () => Promise<Done>, at: string): Promise<boolean> => {
    const pressed = document.activeElement
    const onRow = place.current !== null && standingOf(place.current, pressed) !== null
    const decides = onRow || (pressed?.closest(ALL_ROWS) ?? null) !== null
    if (running.current || (decides && haveRowsMoved())) return false
    running.current = true
    pressedAt.current = question
    setBusy(true)
    setSaid(null)
    const release = keyHold.hold()
    const next = await beingSaved(work()).then(
      (what): Said<Done> => ({ at, done: what, problem: null }),
      (error): Said<Done> => ({ at, done: null, problem: problemText(error, otherProblem) }),
    )
    const landed = new Promise<void>(resolve => {
      over.current = resolve
    })
    land(next)
    if (focus === 'next row') keyHold.drop()
    queueMicrotask(() => keyHold.replay(release))
    await landed
    return next.problem === null
  }

  const here = landing ? null : said
  return {
    busy,
    /** For what holds the search and the list. */
    placeRef,
    toSearch,
    /** Does it at one press. The work answers what is then said. */
    run: (work: () => Promise<Done>, at = ''): void => void send(work, at),
    /** The same, for a box that keeps what was typed until it is saved: answers whether it was, once the list shows it. */
    save: (work: () => Promise<Done>, at = ''): Promise<boolean> => send(work, at),
    done,
    /** Says what is wrong before anything is sent. */
    refuse: (problem: string, at = ''): void => setSaid({ at, done: null, problem }),
    /** What was said is over, there or anywhere. */
    forget: (at?: string): void => setSaid(now => (at === undefined || now?.at === at ? null : now)),
    /** Where a screen says it in several places, each has a name. */
    doneAt: (at = ''): Done | null => (here?.at === at ? here.done : null),
    problemAt: (at = ''): string | null => (here?.at === at ? here.problem : null),
  }
}

export type Deeds<Done = string> = ReturnType<typeof useDeeds<Done>>
