import type { ReactNode } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { ErrorLine } from '../inputs/notice.tsx'
import type { Read } from './use-read.ts'

interface ReadPlaceProps<Value> {
  read: Read<Value>
  /** Is drawn once there is a value; until then nothing is, or that it could not be read. */
  children: (value: Value) => ReactNode
}

/** Where something stands that has to be read first: it never looks empty because it could not be read. */
export const ReadPlace = <Value,>({ read, children }: ReadPlaceProps<Value>) => {
  if (read.state === 'read') return children(read.value)
  if (read.state === 'reading') return null
  return (
    <div className="read-failed">
      <ErrorLine>{t('read.failed')}</ErrorLine>
      <button
        type="button"
        className="button"
        aria-disabled={!read.settled}
        onClick={() => {
          if (read.settled) void read.refresh()
        }}
      >
        {t('read.retry')}
      </button>
    </div>
  )
}
