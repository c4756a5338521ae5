/**
 * Settings that are saved each by itself, as soon as they are changed. What was chosen shows at once, and is taken back
 * when it is refused. One is saved at a time; its line says how that went, until another is changed.
 */
import { type ReactNode, useRef, useState } from 'react'
import { type PlainMessageKey, t } from '../../../shared/texts/index.ts'
import { errorCodeOf } from '../clients/writer-client.ts'
import { errorMessage } from '../formats/labels.ts'
import { Icon } from './icon.tsx'
import { ErrorLine } from './notice.tsx'

interface SettingsOptions<Values> {
  save: (changes: Partial<Values>) => Promise<unknown>
  /** Reads them again, and answers whether that went well. */
  refresh: () => Promise<boolean>
  /** What is said of a failure that has no sentence of its own; else that it couldn't be saved. */
  otherProblem?: PlainMessageKey
  onSaved?: () => void
}

type Saving = { line: string } & ({ state: 'saving' | 'saved' } | { state: 'failed'; problem: string })

export const useSettings = <Values extends object>(
  read: Values,
  { save, refresh, otherProblem = 'error.tillOther', onSaved }: SettingsOptions<Values>,
) => {
  const [saving, setSaving] = useState<Saving | null>(null)
  const [chosen, choose] = useState<Partial<Values>>({})
  const running = useRef(false)
  const values = { ...read, ...chosen }
  const busy = saving?.state === 'saving'

  const change = async (line: string, changes: Partial<Values>): Promise<boolean> => {
    if (running.current) return false
    running.current = true
    choose({ ...chosen, ...changes })
    setSaving({ line, state: 'saving' })
    try {
      await save(changes)
      // What can't be read again stays as it was chosen: that is how it has been saved.
      if (await refresh()) choose({})
      setSaving({ line, state: 'saved' })
      onSaved?.()
      return true
    } catch (error) {
      choose(chosen)
      setSaving({ line, state: 'failed', problem: errorMessage(errorCodeOf(error), otherProblem) })
      return false
    } finally {
      running.current = false
    }
  }

  return {
    values,
    busy,
    /** What belongs together, and says together how it was saved. */
    line: (line: string) => ({
      saving: saving?.line === line ? saving : null,
      /** Answers whether it was saved. */
      change: (changes: Partial<Values>) => change(line, changes),
      /** For a field of this kit: `<CheckField label={…} {...till.box('splitTillAtHandover')} />`. */
      box: <Name extends keyof Values & string>(name: Name) => ({
        name,
        value: values[name],
        readOnly: busy,
        onChange: (value: Values[Name]): void => void change(line, { [name]: value } as unknown as Partial<Values>),
      }),
    }),
  }
}

interface SettingLineProps {
  title: string
  /** From `settings.line(…)`. */
  saving: Saving | null
  children: ReactNode
}

export const SettingLine = ({ title, saving, children }: SettingLineProps) => (
  <section className="setting">
    <header>
      <h2>{title}</h2>
      <p className="done" role="status">
        {saving?.state === 'saving' && t('settings.saving')}
        {saving?.state === 'saved' && (
          <>
            {t('settings.saved')}
            <Icon name="check" size={16} />
          </>
        )}
      </p>
    </header>
    <div className="card">
      {children}
      {saving?.state === 'failed' && <ErrorLine>{saving.problem}</ErrorLine>}
    </div>
  </section>
)
