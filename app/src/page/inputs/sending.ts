import { useRef, useState } from 'react'
import type { PlainMessageKey } from '../../shared/texts/index.ts'
import { errorCodeOf } from '../clients/writer-client.ts'
import { errorMessage } from '../formats/labels.ts'

/**
 * For a form that sends: `send` does the work, once however often it is confirmed, and what the writer refuses is said
 * in the form. `otherProblem` is said of failures that have no sentence of their own.
 */
export const useSending = (otherProblem: PlainMessageKey) => {
  const sending = useRef(false)
  const [busy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)

  const send = async (work: () => Promise<void>): Promise<void> => {
    if (sending.current) return
    sending.current = true
    setBusy(true)
    setProblem(null)
    try {
      await work()
    } catch (error) {
      setProblem(errorMessage(errorCodeOf(error), otherProblem))
    }
    sending.current = false
    setBusy(false)
  }

  return { busy, problem, say: setProblem, send: (work: () => Promise<void>) => void send(work) }
}
