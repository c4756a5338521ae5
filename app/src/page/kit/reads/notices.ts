import { useState } from 'react'

interface Held<Notice> {
  notice: Notice
  waits: boolean
}

interface SayOptions {
  /** Waits until the list that the action changed has been read again, and appears with the changed rows. */
  afterRead?: boolean
}

const useHeldNotice = <Notice>(listReady: boolean) => {
  const [held, setHeld] = useState<Held<Notice> | null>(null)
  if (held?.waits && listReady) setHeld({ ...held, waits: false })
  return { shown: held && !held.waits ? held.notice : null, setHeld }
}

/** A short word after an action. Saying nothing clears it, shown or waiting. */
export const useNotice = <Notice>(listReady: boolean) => {
  const { shown, setHeld } = useHeldNotice<Notice>(listReady)
  const say = (notice: Notice | null, { afterRead = false }: SayOptions = {}): void =>
    setHeld(notice === null ? null : { notice, waits: afterRead })
  return { notice: shown, say }
}

interface AreaNotice<Notice> {
  id: string
  area: string
  notice: Notice
}

/** One notice for a whole screen, which belongs to one item and one area of it; another area does not clear it. */
export const useAreaNotice = <Notice>(listReady: boolean) => {
  const { shown, setHeld } = useHeldNotice<AreaNotice<Notice>>(listReady)

  const noticeOf = (id: string, area: string): Notice | null =>
    shown?.id === id && shown.area === area ? shown.notice : null

  const sayOf =
    (id: string, area: string) =>
    (notice: Notice | null, { afterRead = false }: SayOptions = {}): void =>
      setHeld(held => {
        if (notice !== null) return { notice: { id, area, notice }, waits: afterRead }
        return held?.notice.area === area ? null : held
      })
  return { noticeOf, sayOf }
}
