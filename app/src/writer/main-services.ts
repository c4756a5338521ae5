/**
 * What the writer can't do without a desktop, asked of the main process. Each question has a number, under which main
 * answers it; the answers come in any order, and one that nobody waits for any more changes nothing.
 */
import type { FileKind, FromWriter, PagePrinted, ToWriter } from '../shared/writer-messages.ts'
import { PrinterUnreachable } from './hardware/hardware-ports.ts'

const PAGE_TIMEOUT_MS = 60_000

type MainsAnswer = Extract<ToWriter, { id: number }>

export const openMainServices = (post: (message: FromWriter) => void) => {
  const pages = openQuestions<PagePrinted>()
  const shares = openQuestions<string | null>()
  const picks = openQuestions<string | null>()

  return {
    /** Prints a page through the printer's own driver. Gives the number of the job, where the system tells one. */
    printPage: async (printer: string, html: string): Promise<number | null> => {
      const { id, answer } = pages.ask()
      const late = new PrinterUnreachable("The printer's driver didn't answer.")
      const timer = setTimeout(() => pages.fail(id, late), PAGE_TIMEOUT_MS)
      post({ type: 'printPage', id, printer, html })
      const { error, job } = await answer.finally(() => clearTimeout(timer))
      throwReason(error)
      return job
    },
    copyText: async (text: string): Promise<void> => {
      const { id, answer } = shares.ask()
      post({ type: 'share', id, via: 'copy', text })
      throwReason(await answer)
    },
    openLink: async (url: string): Promise<void> => {
      const { id, answer } = shares.ask()
      post({ type: 'share', id, via: 'link', url })
      throwReason(await answer)
    },
    /** The chosen file's path; null when the user chose none. */
    pickFile: (mode: 'open' | 'save', name: string, file: FileKind): Promise<string | null> => {
      const { id, answer } = picks.ask()
      post({ type: 'pickFile', id, mode, name, file })
      return answer
    },
    heard: (message: MainsAnswer) => {
      if (message.type === 'pagePrinted') pages.answer(message.id, message)
      else if (message.type === 'shared') shares.answer(message.id, message.error)
      else picks.answer(message.id, message.path)
    },
  }
}

const throwReason = (error: string | null) => {
  if (error !== null) throw new Error(error)
}

const openQuestions = <Given>() => {
  const waiting = new Map<number, PromiseWithResolvers<Given>>()
  let last = 0
  const take = (id: number) => {
    const asked = waiting.get(id)
    waiting.delete(id)
    return asked
  }
  return {
    ask: () => {
      const asked = Promise.withResolvers<Given>()
      waiting.set(++last, asked)
      return { id: last, answer: asked.promise }
    },
    answer: (id: number, given: Given) => take(id)?.resolve(given),
    fail: (id: number, error: Error) => take(id)?.reject(error),
  }
}
