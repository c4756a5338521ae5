/**
 * Sends a form once, however often it is confirmed. `useForm` has all of this, and boxes besides.
 *
 *   const sending = useSending()
 *   const save = () => writerClient.execute({ type: 'recordCashPayout', … })
 *   <button onClick={() => sending.send(save, onSaved)}>…</button> <ErrorLine>{sending.problem}</ErrorLine>
 *
 * Keys typed while it is being sent go into what is shown next, or back into the form when it was refused.
 */
import { type RefObject, useRef, useState } from 'react'
import type { PlainMessageKey } from '../../../shared/texts/index.ts'
import { beingSaved } from '../clients/being-saved.ts'
import { errorCodeOf } from '../clients/writer-client.ts'
import { errorMessage } from '../formats/labels.ts'
import { useKeyHold } from '../keys/use-key-hold.ts'
import { focusFirstInvalid } from './focus.ts'

interface FormProblem {
  text: string
  /** The name of the wrong box, as `form.box(name)` has it. */
  box: string | null
}

class FormRefusal extends Error {
  readonly box: string | null

  constructor(text: string, box: string | null) {
    super(text)
    this.box = box
  }
}

/** Called in the work that `send` was given: ends it, and the form says this text. */
export const refuseForm = (text: string, box: string | null = null): never => {
  throw new FormRefusal(text, box)
}

/** What to say of the error that ended the work. */
export const problemText = (error: unknown, otherProblem: PlainMessageKey): string =>
  error instanceof FormRefusal ? error.message : errorMessage(errorCodeOf(error), otherProblem)

type Meanwhile =
  /** All keys wait but Escape, which works at once. */
  | 'keysWait'
  /** Escape waits too. */
  | 'escapeWaits'
  /** For a form beside the list that it is filled in from: clicks wait too. After a refusal they press nothing. */
  | 'clicksWait'
  /** For a form beside other controls: only keys typed into the form itself wait. */
  | 'othersGoOn'
  /** Keys are thrown away: the next screen has to be read, and an early Enter would close it. */
  | 'keysAreDropped'

export interface SendingOptions {
  /** Said of a failure that has no sentence of its own, in place of "That couldn't be saved". */
  otherProblem?: PlainMessageKey
  /** The box that is wrong, by the code of the writer's refusal. */
  boxOf?: (code: string) => string
  /** Called after a refusal, before any key that was typed meanwhile reaches the form. */
  onRefused?: () => void
  /** What becomes of what is pressed while it is being sent, for a form where that isn't `keysWait`. */
  meanwhile?: Meanwhile
  /**
   * For something that is looked up from this box while a form is filled in: clicks wait too, behind the keys typed meanwhile.
   * When it isn't found, these keys go into the box, and no button is pressed: the form would be sent without it.
   */
  lookedUpFrom?: RefObject<HTMLElement | null>
}

export const useSending = ({
  otherProblem = 'error.tillOther',
  boxOf,
  onRefused,
  meanwhile = 'keysWait',
  lookedUpFrom,
}: SendingOptions = {}) => {
  const form = useRef<HTMLElement | null>(null)
  const keyHold = useKeyHold({
    escapeGoesThrough: meanwhile !== 'escapeWaits',
    around: meanwhile === 'othersGoOn' ? () => form.current : undefined,
    withClicksOn: () => meanwhile === 'clicksWait' || lookedUpFrom !== undefined,
  })
  const sending = useRef(false)
  const [busy, setBusy] = useState(false)
  const [problem, setProblem] = useState<FormProblem | null>(null)

  const problemOf = (error: unknown): FormProblem => {
    const code = errorCodeOf(error)
    const box = error instanceof FormRefusal ? error.box : boxOf?.(code)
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
        keyHold.dropPressedButtons()
        lookedUpFrom?.current?.focus()
        setProblem(problemOf(error))
        onRefused?.()
      },
    )
    sending.current = false
    release()
    if (meanwhile === 'keysAreDropped') keyHold.drop()
    keyHold.handOver(() => {
      setBusy(false)
      next()
    })
    if (form.current) focusFirstInvalid(form.current)
  }

  return {
    busy,
    /**
     * Called in the work that is sent: refuses a box whose text can't be read, or from which nothing was picked, instead of
     * taking it for empty.
     */
    refuseUnread: (): void => {
      const boxes = [...(form.current?.querySelectorAll('input') ?? [])]
      const unread = boxes.find(({ validity }) => validity.customError)
      if (unread) refuseForm(unread.validationMessage, unread.name)
    },
    problem: problem?.text ?? null,
    wrongBox: problem?.box ?? null,
    /** For the element around the boxes: after a refusal the wrong box gets the focus. */
    formRef: (element: HTMLElement | null): void => {
      form.current = element
    },
    /** Shows a problem; null takes it away, as when something is typed. */
    say: (text: string | null, box: string | null = null): void => setProblem(text === null ? null : { text, box }),
    /** `done` gets the answer, and closes the form. */
    send: <Answer>(work: () => Promise<Answer>, done: (answer: Answer) => void): void => void run(work, done),
  }
}
