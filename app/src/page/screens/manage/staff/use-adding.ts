import { useRef, useState } from 'react'

/**
 * Whether the form for a new person or role is open, in place of the picked one. If somebody has left it before the answer
 * comes, the answer doesn't bring them back.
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
    /** Whether the form that was open when this was drawn has been left since. */
    hasLeft: () => last.current.shown !== shown,
  }
}
