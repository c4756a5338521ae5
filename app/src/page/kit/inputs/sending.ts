/**
 * A form that sends. However often it is confirmed, it sends once; what is typed meanwhile goes into what is shown next,
 * or back into the form when it was refused.
 */
import { useRef, useState } from 'react'
import type { PlainMessageKey } from '../../../shared/texts/index.ts'
import { beingSaved } from '../clients/being-saved.ts'
import { errorCodeOf } from '../clients/writer-client.ts'
import { errorMessage } from '../formats/labels.ts'
import { useKeyHold } from '../keys/use-key-hold.ts'
import { focusFirstInvalid } from './focus.ts'

interface FormProblem {
  text: string
  /** Which box it is about, by the name that the form has for it. */
  box: string | null
}

class FormRefusal extends Error {
  readonly box: string | null

  constructor(text: string, box: string | null) {
    super(text)
    this.box = box
  }
}

/** In the work: ends it with what the form then says, before anything is sent or instead of an answer. */
export const refuseForm = (text: string, box: string | null = null): never => {
  throw new FormRefusal(text, box)
}

/** The sentence for whatever ended the work. */
export const problemText = (error: unknown, otherProblem: PlainMessageKey): string =>
  error instanceof FormRefusal ? error.message : errorMessage(errorCodeOf(error), otherProblem)

export interface SendingOptions {
  /** What is said of a failure that has no sentence of its own; else that it couldn't be saved. */
  otherProblem?: PlainMessageKey
  /** Which box a refusal of the writer is about. */
  boxOf?: (code: string) => string
  /** Puts the form in order for another try, before it gets a key. */
  onRefused?: () => void
  /** What comes of it is to be read first: no key typed too early may close it. */
  dropsKeys?: boolean
  /** Escape too waits for the answer, where what was typed before it would else go elsewhere. */
  holdsEscape?: boolean
  /** It stands among other things, which go on while it is being sent. */
  amongOthers?: boolean
}

export const useSending = ({
  otherProblem = 'error.tillOther',
  boxOf,
  onRefused,
  dropsKeys,
  holdsEscape,
  amongOthers,
}: SendingOptions = {}) => {
  const form = useRef<HTMLElement | null>(null)
  const around = amongOthers ? () => form.current : undefined
  const keyHold = useKeyHold({ escapeGoesThrough: !holdsEscape, around })
  const sending = useRef(false)
  const [busy, setBusy] = useState(false)
  const [problem, setProblem] = useState<FormProblem | null>(null)

  const problemOf = (error: unknown): FormProblem => {
    const box = error instanceof FormRefusal ? error.box : boxOf?.(errorCodeOf(error))
    return { text: problemText(error, otherProblem), box: box ?? null }
  }

  const run = async <Answer>(work: () => Promise<Answer>, done: (answer: Answer) => void): Promise<void> => {
    if (sending.current) return
    sending.current = true
    const release = keyHold.hold()
    setBusy(true)
    setProblem(null)
    const next = await beingSaved(work()).then(
      answer => () => done(answer),
      (error: unknown) => () => {
        setProblem(problemOf(error))
        onRefused?.()
      },
    )
    sending.current = false
    release()
    if (dropsKeys) keyHold.drop()
    keyHold.handOver(() => {
      setBusy(false)
      next()
    })
    if (form.current) focusFirstInvalid(form.current)
  }

  return {
    busy,
    problem: problem?.text ?? null,
    wrongBox: problem?.box ?? null,
    /** For what holds the boxes: the one that is wrong gets the focus. */
    formRef: (element: HTMLElement | null): void => {
      form.current = element
    },
    /** Null once something is being changed: what was wrong is no longer said. */
    say: (text: string | null, box: string | null = null): void => setProblem(text === null ? null : { text, box }),
    /** `done` shows what has come of it, and closes the form. */
    send: <Answer>(work: () => Promise<Answer>, done: (answer: Answer) => void): void => void run(work, done),
  }
}
