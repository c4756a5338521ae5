/**
 * What the writer asks of the main process, since it needs a desktop: printing a page through a printer's driver, sharing a
 * text, and choosing a file. Requests are numbered, and may be answered in any order. A failure is an answer too.
 */
import type { Desktop } from '@corvessa/shell'
import { t } from '../shared/texts/index.ts'
import type { FileKind, PickFileRequest, PrintPageRequest, ShareRequest, ToWriter } from '../shared/writer-messages.ts'

type Desk = Pick<Desktop, 'printPage' | 'copyText' | 'openLink' | 'askForFile'>

export const openDeskServices = (desk: Desk, answer: (message: ToWriter) => void) => ({
  printPage: async ({ id, printer, html }: PrintPageRequest) => {
    let job: number | null = null
    const error = await reasonOf(
      desk.printPage({ html, printer, title: t('app.name') }).then(number => {
        job = number
      }),
    )
    answer({ type: 'pagePrinted', id, error, job })
  },
  share: async (request: ShareRequest) => {
    const { id } = request
    if (request.via === 'copy') answer({ type: 'shared', id, error: await reasonOf(desk.copyText(request.text)) })
    else if (!isWhatsAppLink(request.url)) answer({ type: 'shared', id, error: t('orders.onlyWhatsApp') })
    else answer({ type: 'shared', id, error: await reasonOf(desk.openLink(request.url)) })
  },
  pickFile: async ({ id, mode, name, file }: PickFileRequest) => {
    const { kind, extension, [mode]: title } = fileDialogs[file]
    const replaces = (there: string) => t('app.replaceFile', { name: there })
    const path = await desk.askForFile({ mode, title, kind, extension, name, replaces }).catch(error => {
      console.error('main: the file dialog failed', error)
      return null
    })
    answer({ type: 'filePicked', id, path })
  },
})

/** The reason why the work failed; null when it was done. */
const reasonOf = async (work: Promise<void>): Promise<string | null> => {
  try {
    await work
    return null
  } catch (error) {
    return error instanceof Error ? error.message : String(error)
  }
}

/**
 * Whether a link opens a WhatsApp chat with a text, to a number or to a contact that the user picks there. No other link is
 * opened from the counter.
 */
const isWhatsAppLink = (url: string): boolean => /^https:\/\/wa\.me\/\d*\?text=\S*$/.test(url)

/**
 * Each kind of file needs a title for opening and one for saving. Where only one of the two is ever done, the title for the
 * other is a workbook's.
 */
const fileDialogs: Record<FileKind, { kind: string; extension: string; open: string; save: string }> = {
  workbook: {
    kind: t('import.dialog.workbooks'),
    extension: 'xlsx',
    open: t('import.dialog.open'),
    save: t('import.dialog.save'),
  },
  csv: {
    kind: t('csvExport.dialog.files'),
    extension: 'csv',
    open: t('import.dialog.open'),
    save: t('csvExport.dialog.save'),
  },
  backup: {
    kind: t('backup.dialog.files'),
    extension: 'corvessa-backup',
    open: t('recovery.dialog.backup'),
    save: t('backup.dialog.save'),
  },
  disk: {
    kind: t('recovery.dialog.files'),
    extension: 'db',
    open: t('recovery.dialog.disk'),
    save: t('import.dialog.save'),
  },
}
