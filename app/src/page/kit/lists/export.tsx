/** Saving what a list shows as a file. */
import { type ReactNode, useId, useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import type { FileSaved } from '../../../shared/writer-requests.ts'
import { errorCodeOf } from '../clients/writer-client.ts'
import { formatCount } from '../formats/days.ts'
import { errorMessage } from '../formats/labels.ts'
import { Icon } from '../inputs/icon.tsx'
import { DoneNotice, ErrorLine } from '../inputs/notice.tsx'

type ExportState =
  | { step: 'idle' }
  | { step: 'saving'; button: string }
  | { step: 'saved'; rows: number }
  | { step: 'failed'; problem: string }

/** The writer asks where to, and writes every row itself; `saved` is false when the person closed that question. */
type SaveFile = () => Promise<FileSaved>

/** One file at a time, whichever of a screen's `ExportButton`s was pressed. How it went stays until the next one. */
export const useExport = () => {
  const [state, setState] = useState<ExportState>({ step: 'idle' })
  const save = async (button: string, write: SaveFile) => {
    // A day that can't be read narrows nothing: the file would hold more than anybody meant.
    const unread = document.querySelector<HTMLInputElement>('search input:invalid')
    if (unread) {
      unread.focus()
      return setState({ step: 'failed', problem: unread.validationMessage })
    }
    setState({ step: 'saving', button })
    try {
      const answer = await write()
      setState(answer.saved ? { step: 'saved', rows: answer.rows } : { step: 'idle' })
    } catch (error) {
      setState({ step: 'failed', problem: errorMessage(errorCodeOf(error), 'csvExport.failed') })
    }
  }
  return { state, save }
}

type Export = ReturnType<typeof useExport>

interface ExportButtonProps {
  file: Export
  write: SaveFile
  children: ReactNode
}

export const ExportButton = ({ file: { state, save }, write, children }: ExportButtonProps) => {
  const id = useId()
  return (
    // A button that is disabled loses the focus, and so its keys.
    <button
      type="button"
      className="button"
      aria-disabled={state.step === 'saving'}
      onClick={() => {
        if (state.step !== 'saving') void save(id, write)
      }}
    >
      <Icon name="download" size={16} />
      {state.step === 'saving' && state.button === id ? t('csvExport.saving') : children}
    </button>
  )
}

export const ExportNotice = ({ file: { state } }: { file: Export }) => {
  if (state.step === 'saved') return <DoneNotice text={t('csvExport.saved', { count: formatCount(state.rows) })} />
  return state.step === 'failed' && <ErrorLine>{state.problem}</ErrorLine>
}
