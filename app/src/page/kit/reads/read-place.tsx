import type { ReactNode } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { ErrorLine } from '../inputs/notice.tsx'
import { tryAgain } from './try-again.ts'
import type { Read } from './use-read.ts'

interface ReadFailedProps {
  read: Pick<Read<unknown>, 'state' | 'trying'>
  /** There is nothing else to do here: Enter tries again. */
  autoFocus?: boolean
  /** In place of reading again: what failed may be no read, but the drawing of a screen. */
  onTryAgain?: () => void
}

interface ReadPlaceProps<Value> extends Pick<ReadFailedProps, 'autoFocus'> {
  read: Read<Value>
  /** Is drawn once there is a value; until then nothing is, or that it could not be read. */
  children: (value: Value) => ReactNode
}

/** Where something stands that has to be read first: it never looks empty because it could not be read. */
export const ReadPlace = <Value,>({ read, autoFocus, children }: ReadPlaceProps<Value>) => {
  return read.state === 'read' ? children(read.value) : <ReadFailed read={read} autoFocus={autoFocus} />
}

/** Says that something could not be read, and nothing otherwise. */
export const ReadFailed = ({ read, autoFocus, onTryAgain = tryAgain }: ReadFailedProps) => {
  if (read.state !== 'failed') return null
  return (
    <div className="read-failed">
      <ErrorLine>{t('read.failed')}</ErrorLine>
      <button
        type="button"
        className="button"
        // biome-ignore lint/a11y/noAutofocus: where there is nothing else to do
        autoFocus={autoFocus}
        aria-disabled={read.trying}
        onClick={onTryAgain}
      >
        {t('read.retry')}
      </button>
    </div>
  )
}
