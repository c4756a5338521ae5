/**
 * What screens tell the door of keys about their parts, since it can't know it: `<div {...marks({ steps: 'lines' })}>`. A rule
 * asks for the mark by the same name. In the page a mark is an attribute, as `data-steps`.
 */
export interface Marks {
  /** A box that takes scans. A search may say "anywhere": it also gets those that come while no box has the focus. */
  takesScans?: boolean | 'anywhere' | undefined
  /** Nothing is typed here yet: a scan goes on to the search that takes scans anywhere. */
  scansGoOn?: boolean | undefined
  /** Quick keys count as typed: they come from a password manager, or from afar. */
  neverScanned?: boolean | undefined
  /** A box for names in which a digit picks at once, so that a number there is no part of a name. */
  picksByDigit?: boolean | undefined
  /** The name of steps that people know by heart: Enter means the same in all that have this name. */
  steps?: string | undefined
  /** What has to be read before the same button is pressed again. */
  warns?: string | null | undefined
  /**
   * A dialog that comes up by itself, while people type on by heart: a line, or a sale. In a sale, figures are for it from the
   * first moment: people know which products have no price yet.
   */
  unasked?: 'line' | 'sale' | undefined
  /** Enter takes an amount here that nobody has typed. */
  assumes?: boolean | undefined
  /** Enter adds something new, once a person can have read what. */
  offer?: boolean | undefined
  /** A list that opens where other things could be pressed. */
  covers?: boolean | undefined
  /** The id of a row: a press on it only picks it. */
  row?: string
  /** A button that moves its own row, and is pressed again to move it on. */
  movesRow?: boolean | undefined
  /** Its buttons decide about the picked row, wherever that one stands. */
  decidesRows?: boolean | undefined
}

type Mark = keyof Marks

const attribute = (mark: string): string => `data-${mark.replace(/[A-Z]/g, letter => `-${letter.toLowerCase()}`)}`

/** For the element that they are said of. */
export const marks = (said: Marks): Record<string, string> =>
  Object.fromEntries(
    Object.entries(said)
      .filter(([, value]) => value !== undefined && value !== null && value !== false)
      .map(([mark, value]) => [attribute(mark), value === true ? '' : value]),
  )

/** What finds the elements that are marked so. */
export const marked = (mark: Mark, value?: string): string =>
  `[${attribute(mark)}${value === undefined ? '' : `="${CSS.escape(value)}"`}]`

/** What the mark says of the element, or of the nearest one around it. Undefined where there is none. */
export const markOf = (element: Element | null | undefined, mark: Mark): string | undefined =>
  element?.closest<HTMLElement>(marked(mark))?.dataset[mark]
