/**
 * A form that sends. However often it is confirmed, it sends once; what is typed meanwhile goes into what is shown next,
 * or back into the form when it was refused.
 */
import { useRef, useState } from 'react'
import type { PlainMessageKey } from '../../shared/texts/index.ts'
import { errorCodeOf } from '../clients/writer-client.ts'
import { errorMessage } from '../formats/labels.ts'
import { useKeyHold } from '../keys/use-key-hold.ts'

class FormRefusal extends Error {}

/** For an answer that is none: ends the work with what the form then says. */
export const refuseForm = (text: string): never => {
  throw new FormRefusal(text)
}

interface SendingOptions {
  /** What is said of a failure that has no sentence of its own. */
  otherProblem: PlainMessageKey
  /** Puts the form in order for another try, before it gets a key. */
  onRefused?: () => void
}

export const useSending = ({ otherProblem, onRefused }: SendingOptions) => {
  const keyHold = useKeyHold({ toHandlers: true, escapeGoesThrough: true })
  const sending = useRef(false)
  const [busy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)

  const run = async <Answer>(work: () => Promise<Answer>, done: (answer: Answer) => void): Promise<void> => {
    if (sending.current) return
    sending.current = true
    const release = keyHold.hold()
    setBusy(true)
    setProblem(null)
    const shown = await work().then(
      answer => () => done(answer),
      (error: unknown) => () => {
        setProblem(error instanceof FormRefusal ? error.message : errorMessage(errorCodeOf(error), otherProblem))
        onRefused?.()
      },
    )
    sending.current = false
    release()
    keyHold.handOver(() => {
      setBusy(false)
      shown()
    })
  }

  return {
    busy,
    problem,
    /** What the form itself finds wrong; null once it is being mended. */
    say: setProblem,
    /** `done` shows what has come of it, and closes the form. */
    send: <Answer>(work: () => Promise<Answer>, done: (answer: Answer) => void): void => void run(work, done),
  }
}
