import { Icon } from '../inputs/icon.tsx'
import { DoneNotice, ErrorLine } from '../inputs/notice.tsx'
import type { Deeds } from './use-deeds.ts'

interface DeedNoticeProps {
  deeds: Pick<Deeds, 'doneAt' | 'problemAt'>
  /** The name of the place, as `deeds.run(…, at)` got it. Left out below the list. */
  at?: string
}

/** What was just changed on this screen, or why it was refused. */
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
