/**
 * Settings that are saved one by one, as soon as they are changed. A change shows at once, and is taken back when it is
 * refused. Each line says how its last change went, until another setting is changed.
 */
import { type ReactNode, type Ref, useRef, useState } from 'react'
import { type PlainMessageKey, t } from '../../../shared/texts/index.ts'
import { beingSaved } from '../clients/being-saved.ts'
import { errorCodeOf } from '../clients/writer-client.ts'
import { errorMessage } from '../formats/labels.ts'
import { Icon } from './icon.tsx'
import { ErrorLine } from './notice.tsx'

interface SettingsOptions<Values> {
  save: (changes: Partial<Values>) => Promise<unknown>
  /** Reads the settings again, and answers whether that worked. */
  refresh: () => Promise<boolean>
  /** Said of a failure that has no sentence of its own, in place of "That couldn't be saved". */
  otherProblem?: PlainMessageKey
  onSaved?: () => void
}

/** What a line says of its last change. A refusal stays while other changes of the line are saved. */
interface Saving {
  state: 'saving' | 'saved' | null
  problem: string | null
}

interface Chosen<Values> {
  changes: Partial<Values>
  saved: boolean
}

export const useSettings = <Values extends object>(
  read: Values,
  { save, refresh, otherProblem = 'error.tillOther', onSaved }: SettingsOptions<Values>,
) => {
  const [lines, setLines] = useState<Readonly<Record<string, Saving>>>({})
  /** Changes that `read` doesn't hold yet, in the order of saving. */
  const [chosen, choose] = useState<readonly Chosen<Values>[]>([])
  const last = useRef<Promise<unknown>>(Promise.resolve())
  const values: Values = Object.assign({}, read, ...chosen.map(({ changes }) => changes))

  const say = (line: string, said: Partial<Saving>): void =>
    setLines(now => ({ ...now, [line]: { state: null, problem: null, ...now[line], ...said } }))

  const saveAfter = async (before: Promise<unknown>, line: string, one: Chosen<Values>): Promise<boolean> => {
    await before
    say(line, { state: 'saving' })
    try {
      await save(one.changes)
    } catch (error) {
      choose(now => now.filter(other => other !== one))
      say(line, { state: null, problem: errorMessage(errorCodeOf(error), otherProblem) })
      return false
    }
    // When the settings can't be read again, the saved value stays as it was chosen.
    if (await refresh()) choose(now => now.slice(now.indexOf(one) + 1))
    else choose(now => now.map(other => (other === one ? { ...one, saved: true } : other)))
    say(line, { state: 'saved' })
    onSaved?.()
    return true
  }

  const change = (line: string, changes: Partial<Values>): Promise<boolean> => {
    const one = { changes, saved: false }
    choose(now => [...now, one])
    // Lines that tell of earlier changes go blank.
    setLines(now => Object.fromEntries(Object.entries(now).filter(([, { state }]) => state === 'saving')))
    const saved = beingSaved(saveAfter(last.current, line, one))
    last.current = saved
    return saved
  }

  return {
    values,
    busy: Object.values(lines).some(({ state }) => state === 'saving'),
    /** The settings of one `SettingLine`, which says how they were saved. */
    line: (line: string) => ({
      saving: lines[line] ?? null,
      /** Answers whether it was saved. */
      change: (changes: Partial<Values>) => change(line, changes),
      /** For a field of this kit: `<CheckField label={…} {...till.box('splitTillAtHandover')} />`. */
      box: <Name extends keyof Values & string>(name: Name) => ({
        name,
        value: values[name],
        /**
         * True while a tick is being saved, so that a second press doesn't undo it. Choices can be changed meanwhile, since the
         * arrow keys pass over several.
         */
        readOnly: typeof values[name] === 'boolean' && chosen.some(({ changes, saved }) => !saved && name in changes),
        onChange: (value: Values[Name]): void => void change(line, { [name]: value } as unknown as Partial<Values>),
      }),
    }),
  }
}

interface SettingLineProps {
  ref?: Ref<HTMLElement>
  title: string
  /** From `settings.line(…)`. */
  saving: Saving | null
  children: ReactNode
}

export const SettingLine = ({ ref, title, saving, children }: SettingLineProps) => {
  /** What the line said when somebody typed in it last: "Saved" was about what stood there before. */
  const [overtaken, overtake] = useState<Saving | null>(null)
  return (
    <section ref={ref} className="setting">
      <header>
        <h2>{title}</h2>
        <p className="done" role="status">
          {saving?.state === 'saving' && t('settings.saving')}
          {saving?.state === 'saved' && saving !== overtaken && !saving.problem && (
            <>
              {t('settings.saved')}
              <Icon name="check" size={16} />
            </>
          )}
        </p>
      </header>
      <div className="card" onInput={() => overtake(saving)}>
        {children}
        {saving?.problem && <ErrorLine>{saving.problem}</ErrorLine>}
      </div>
    </section>
  )
}
