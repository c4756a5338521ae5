/**
 * Saving a list as a file:
 *
 *   const file = useExport()
 *   <ExportButton file={file} write={() => writerClient.taxExport({ … })}>{t('tax.export')}</ExportButton>
 *   <ExportNotice file={file} />
 */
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

/** The writer asks for the place, and writes every row itself. `saved` is false when the person closed that question. */
type SaveFile = () => Promise<FileSaved>

/** Saves one file at a time, for all `ExportButton`s of a screen. */
export const useExport = () => {
  const [state, setState] = useState<ExportState>({ step: 'idle' })
  const save = async (button: string, write: SaveFile) => {
    // With a half-typed day in its filter, the list shows all days, and so would the file.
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
    // Not `disabled`: a disabled button loses the focus.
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
