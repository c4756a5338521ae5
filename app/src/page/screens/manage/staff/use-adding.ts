import { useRef, useState } from 'react'

/**
 * Whether the form that adds one stands in place of what is picked. Whoever has gone on to something else by the time its
 * answer comes isn't taken back.
 */
export const useAdding = () => {
  /** Which form it is, from 1 on; 0 while there is none. */
  const [shown, show] = useState(0)
  const last = useRef({ opened: 0, shown: 0 })
  const put = (form: number) => {
    last.current.shown = form
    show(form)
  }
  return {
    adding: shown > 0,
    open: () => {
      if (last.current.shown === 0) put(++last.current.opened)
    },
    close: () => put(0),
    /** The form that it was when this was drawn. */
    hasLeft: () => last.current.shown !== shown,
  }
}
