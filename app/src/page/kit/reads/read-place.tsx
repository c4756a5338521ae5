import type { ReactNode } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { ErrorLine } from '../inputs/notice.tsx'
import { tryAgain } from './try-again.ts'
import type { Read } from './use-read.ts'

interface ReadFailedProps {
  read: Pick<Read<unknown>, 'state' | 'trying'>
  /** Puts the focus on "Try again", for a place where nothing else can be done. */
  autoFocus?: boolean
  /** Does something else than reading again, as drawing a broken screen anew. */
  onTryAgain?: () => void
}

interface ReadPlaceProps<Value> extends Pick<ReadFailedProps, 'autoFocus'> {
  read: Read<Value>
  /** Draws the value, once it is there. */
  children: (value: Value) => ReactNode
}

/**
 * Shows a value that has to be read first:
 *
 *   const read = useRead(() => writerClient.query({ type: 'pharmacists' }))
 *   <ReadPlace read={read}>{pharmacists => …}</ReadPlace>
 *
 * When it can't be read this says so, with "Try again": the place never looks as if there were nothing.
 */
export const ReadPlace = <Value,>({ read, autoFocus, children }: ReadPlaceProps<Value>) => {
  return read.state === 'read' ? children(read.value) : <ReadFailed read={read} autoFocus={autoFocus} />
}

/** Says that something could not be read, if that is so. */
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
