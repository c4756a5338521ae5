import { useLayoutEffect, useRef, useState } from 'react'
import type { PlainMessageKey } from '../../../shared/texts/index.ts'
import { beingSaved } from '../clients/being-saved.ts'
import { focusSearch } from '../inputs/focus.ts'
import { problemText } from '../inputs/sending.ts'
import { useKeyHold } from '../keys/use-key-hold.ts'

interface ChangingList {
  settled: boolean
  refresh(): void
}

interface DeedsOptions {
  /** Said of a failure that has no sentence of its own, in place of "That couldn't be saved". */
  otherProblem?: PlainMessageKey
  /** Called once a change has been answered, for other parts that show it, as badges. */
  onChanged?: () => void
  /**
   * Where the focus goes after a change: to the list's search, so that nobody presses the row that took the changed one's place.
   * Or it stays, where several things about one row are changed.
   */
  focus?: 'search' | 'stays'
}

/** What was done or refused, and the name of the place on the screen that says so. */
type Said<Done> = { at: string } & ({ done: Done; problem: null } | { done: null; problem: string })

/**
 * Changes to the rows of a list:
 *
 *   const deeds = useDeeds(list)
 *   <div ref={deeds.placeRef}> … <DeedNotice deeds={deeds} /></div>
 *   <button onClick={() => deeds.run(async () => (await removeRole(role), t('roles.removed')))}>…</button>
 *
 * 1. One change at a time. It is over once the list has been read again, whether it was done or refused.
 * 2. The screen says what was done when it shows the changed rows, not sooner.
 * 3. After a change the focus goes where `focus` says. After a refusal it stays.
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
  const over = useRef<(() => void) | null>(null)
  const keyHold = useKeyHold({ escapeGoesThrough: true })

  const { settled } = list
  useLayoutEffect(() => {
    if (!landing || !settled) return
    running.current = false
    setLanding(false)
    setBusy(false)
    over.current?.()
    // By then the buttons are no longer disabled.
    queueMicrotask(() => {
      // The row that had the focus has gone.
      if (place.current && document.activeElement === document.body) focusSearch(place.current)
    })
  }, [landing, settled])

  const toSearch = (): void => {
    if (place.current) focusSearch(place.current)
  }

  const land = (next: Said<Done>): void => {
    setSaid(next)
    setLanding(true)
    list.refresh()
    onChanged?.()
    // Once the dialog of the change has closed, which gives the focus back to the button that opened it: another Enter would
    // open it again.
    if (focus === 'search' && next.problem === null) queueMicrotask(toSearch)
  }

  /** For a change that a drawer has made and recorded. */
  const done = (what: Done, at = ''): void => land({ at, done: what, problem: null })

  const send = async (work: () => Promise<Done>, at: string): Promise<boolean> => {
    if (running.current) return false
    running.current = true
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
    queueMicrotask(() => keyHold.replay(release))
    await landed
    return next.problem === null
  }

  const here = landing ? null : said
  return {
    busy,
    /** For the element around the search and the list. */
    placeRef: (element: HTMLElement | null): void => {
      place.current = element
    },
    toSearch,
    /** Runs the change. `work` answers what the screen says when it is done. */
    run: (work: () => Promise<Done>, at = ''): void => void send(work, at),
    /** As `run`, for a box that keeps its text until it is saved: answers whether it was, once the list shows it. */
    save: (work: () => Promise<Done>, at = ''): Promise<boolean> => send(work, at),
    done,
    /** Says what is wrong, without sending anything. */
    refuse: (problem: string, at = ''): void => setSaid({ at, done: null, problem }),
    /** Clears the notice at that place, or wherever it is. */
    forget: (at?: string): void => setSaid(now => (at === undefined || now?.at === at ? null : now)),
    /** What was done, at the place of that name. */
    doneAt: (at = ''): Done | null => (here?.at === at ? here.done : null),
    problemAt: (at = ''): string | null => (here?.at === at ? here.problem : null),
  }
}

export type Deeds<Done = string> = ReturnType<typeof useDeeds<Done>>
