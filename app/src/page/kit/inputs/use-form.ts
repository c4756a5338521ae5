/**
 * What is typed into a form, and the one way to send it:
 *
 *   const form = useForm({ name: supplier.name })
 *   <Field label={…} {...form.box('name')} />
 *   <button onClick={() => form.send(() => execute({ type: 'changeSupplier', …form.changed }), onSaved)}>…</button>
 *
 * A box shows its value from `start` until somebody types into it. So a change that another PC makes meanwhile shows up in
 * the form, and is never undone by it.
 */
import { useRef, useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { useRefusedScan } from '../keys/use-refused-scan.ts'
import { type SendingOptions, useSending } from './sending.ts'

/** The text of a box, whether it is ticked, or the ids of what is ticked in a list. */
type Typed = Record<string, string | boolean | readonly string[]>

const isSame = (one: Typed[string] | undefined, other: Typed[string] | undefined): boolean => {
  if (typeof one === 'string' && typeof other === 'string') return one.trim() === other.trim()
  if (typeof one !== 'object' || typeof other !== 'object') return one === other
  return one.length === other.length && one.every(id => other.includes(id))
}

/** The values that differ from `start`, texts without the blanks around them. */
export const changesOf = <Values extends Typed>(start: Values, typed: Values): Partial<Values> =>
  Object.fromEntries(
    Object.entries(typed)
      .filter(([name, value]) => !isSame(start[name], value))
      .map(([name, value]) => [name, typeof value === 'string' ? value.trim() : value]),
  ) as Partial<Values>

interface FormOptions extends SendingOptions {
  /** What to say when somebody scans into a box that takes no scans, by the box's name. Null says nothing. */
  scanned?: (box: string) => string | null
}

export const useForm = <Values extends Typed>(
  start: Values,
  { scanned = () => t('scan.notForThisBox'), ...options }: FormOptions = {},
) => {
  const { formRef, ...sending } = useSending(options)
  const { busy, wrongBox, say, refuseUnread } = sending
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

  /** Changes values in the form, and clears its problem. */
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

  return {
    ...sending,
    send: <Answer>(work: () => Promise<Answer>, done: (answer: Answer) => void): void =>
      sending.send(async () => {
        refuseUnread()
        return work()
      }, done),
    /** For the element around the boxes. A form that fills its screen needs none. */
    formRef: (element: HTMLElement | null): void => {
      form.current = element
      formRef(element)
    },
    typed,
    /** For a command that changes only the fields it is given. */
    changed: changesOf(start, typed),
    change,
    /**
     * For a form that stays open after saving: `start` has the saved values by then, so the boxes show those. Only what was
     * typed since the saving began stays.
     */
    forget: (): void =>
      setEdits(now => {
        const since = Object.entries(now).filter(([name, value]) => !isSame(value, edits[name]))
        return Object.fromEntries(since) as Partial<Values>
      }),
    focus: (name: keyof Values & string): void => form.current?.querySelector<HTMLElement>(`[name="${name}"]`)?.focus(),
    /** The props of a field: `<Field label={…} {...form.box('name')} />`. */
    box: <Name extends keyof Values & string>(name: Name) => ({
      name,
      value: typed[name],
      readOnly: busy,
      invalid: wrongBox === name,
      onChange: (value: Values[Name]): void => change({ [name]: value } as unknown as Partial<Values>),
    }),
  }
}

/** What a drawer needs of the form in it. */
export type Form = Pick<ReturnType<typeof useForm>, 'busy' | 'problem' | 'formRef'>
