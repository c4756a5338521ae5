import type { NumberedAnswer } from '../../shared/writer-requests.ts'
import { refusal } from '../page-requests.ts'
import { after } from '../sync/waits.ts'

/** Knows which of the page's requests are still being answered, and refuses all others while the program is replaced. */
export const watchRequests = (answer: (request: unknown) => Promise<NumberedAnswer>) => {
  let answering = 0
  let isRefusing = false
  let drained = Promise.withResolvers<void>()
  return {
    answer: async (request: unknown): Promise<NumberedAnswer> => {
      if (isRefusing) return refusal(request, 'updating', 'Corvessa is updating.')
      answering++
      try {
        return await answer(request)
      } finally {
        answering--
        if (answering === 0) {
          drained.resolve()
          drained = Promise.withResolvers()
        }
      }
    },
    refuse: (on: boolean): void => {
      isRefusing = on
    },
    answering: (): number => answering,
    /** Resolves when no request is in progress, or after `ms`. */
    drained: async (ms: number): Promise<void> => {
      if (answering === 0) return
      const late = Promise.withResolvers<void>()
      const cancel = after(ms, late.resolve)
      await Promise.race([drained.promise, late.promise])
      cancel()
    },
  }
}
