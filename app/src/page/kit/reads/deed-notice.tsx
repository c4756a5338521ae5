import { Icon } from '../inputs/icon.tsx'
import { DoneNotice, ErrorLine } from '../inputs/notice.tsx'
import type { Deeds } from './use-deeds.ts'

interface DeedNoticeProps {
  deeds: Pick<Deeds, 'doneAt' | 'problemAt'>
  /** The part of the screen that it stands in, beside the button that was pressed; else it is said below the list. */
  at?: string
}

/** What was just done to what the screen shows, or why it was not. */
export const DeedNotice = ({ deeds, at }: DeedNoticeProps) => {
  const done = deeds.doneAt(at)
  const problem = deeds.problemAt(at)
  if (problem !== null) return <ErrorLine>{problem}</ErrorLine>
  if (done === null) return null
  if (at === undefined) return <DoneNotice text={done} />
  return (
    <p className="done" role="status">
      <Icon name="check" size={16} />
      {done}
    </p>
  )
}
