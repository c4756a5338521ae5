/**
 * What is typed into a form, and the one way in which it is sent. It is filled in from `start`, and only what somebody
 * typed anew differs from that: whatever another PC changes meanwhile shows up in the boxes that nobody has touched, and is
 * never put back.
 */
import { useRef, useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { useRefusedScan } from '../keys/use-refused-scan.ts'
import { refuseForm, type SendingOptions, useSending } from './sending.ts'

/** Text as it stands in its box, yes or no, or the ids of what is ticked. */
type Typed = Record<string, string | boolean | readonly string[]>

const isSame = (one: Typed[string] | undefined, other: Typed[string] | undefined): boolean => {
  if (typeof one === 'string' && typeof other === 'string') return one.trim() === other.trim()
  if (typeof one !== 'object' || typeof other !== 'object') return one === other
  return one.length === other.length && one.every(id => other.includes(id))
}

/** Only what differs from `start`, texts without the blanks around them. */
export const changesOf = <Values extends Typed>(start: Values, typed: Values): Partial<Values> =>
  Object.fromEntries(
    Object.entries(typed)
      .filter(([name, value]) => !isSame(start[name], value))
      .map(([name, value]) => [name, typeof value === 'string' ? value.trim() : value]),
  ) as Partial<Values>

interface FormOptions extends SendingOptions {
  /** What is said when a scan was kept out of a box, by the name of the box; null where nothing is to be typed now. */
  scanned?: (box: string) => string | null
}

export const useForm = <Values extends Typed>(
  start: Values,
  { scanned = () => t('scan.notForThisBox'), ...options }: FormOptions = {},
) => {
  const { formRef, ...sending } = useSending(options)
  const { busy, wrongBox, say } = sending
  const form = useRef<HTMLElement | null>(null)
  const [edits, setEdits] = useState<Partial<Values>>({})
  const typed = { ...start, ...edits }

  useRefusedScan(() => {
    const box = document.activeElement
    const around = form.current?.closest('dialog') ?? form.current
    if (around && !around.contains(box)) return
    const name = box instanceof HTMLInputElement ? box.name : ''
    say(scanned(name), name)
  })

  /** What was wrong is no longer said. */
  const change = (changes: Partial<Values>): void => {
    setEdits(now => {
      const all = Object.entries({ ...now, ...changes })
      // A tick that is taken back is no change: it must not undo what another PC ticks there later.
      return Object.fromEntries(
        all.filter(([name, value]) => typeof value !== 'boolean' || value !== start[name]),
      ) as Partial<Values>
    })
    say(null)
  }

  /** What stands in a box and can't be read is never sent as if the box were empty. */
  const refuseUnread = (): void => {
    const boxes = [...(form.current?.querySelectorAll('input') ?? [])]
    const unread = boxes.find(({ validity }) => validity.customError)
    if (unread) refuseForm(unread.validationMessage, unread.name)
  }

  return {
    ...sending,
    send: <Answer>(work: () => Promise<Answer>, done: (answer: Answer) => void): void =>
      sending.send(async () => {
        refuseUnread()
        return work()
      }, done),
    /** For what holds the boxes. A form that is all of its screen needs none. */
    formRef: (element: HTMLElement | null): void => {
      form.current = element
      formRef(element)
    },
    typed,
    /** For a command that leaves alone what it isn't given. */
    changed: changesOf(start, typed),
    change,
    /**
     * For a form that stays once it is saved: `start` says by then what was typed. What has been typed since the saving began
     * stays.
     */
    forget: (): void =>
      setEdits(now => {
        const since = Object.entries(now).filter(([name, value]) => !isSame(value, edits[name]))
        return Object.fromEntries(since) as Partial<Values>
      }),
    focus: (name: keyof Values & string): void => form.current?.querySelector<HTMLElement>(`[name="${name}"]`)?.focus(),
    /** All that a field of this kit needs to know: `<Field label={…} {...form.box('name')} />`. */
    box: <Name extends keyof Values & string>(name: Name) => ({
      name,
      value: typed[name],
      readOnly: busy,
      invalid: wrongBox === name,
      onChange: (value: Values[Name]): void => change({ [name]: value } as unknown as Partial<Values>),
    }),
  }
}

/** What a drawer needs to know of the form in it. */
export type Form = Pick<ReturnType<typeof useForm>, 'busy' | 'problem' | 'formRef'>
