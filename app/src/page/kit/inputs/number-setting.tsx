import { type SyntheticEvent, useId, useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { ErrorLine } from './notice.tsx'
import './number-setting.css'

interface NumberSettingProps {
  label: string
  unit: string
  help: string
  value: number | null
  min: number
  max: number
  disabled?: boolean
  /** Both answer whether it was saved. */
  onSave: (value: number) => Promise<boolean>
  onClear?: () => Promise<boolean>
}

/** A whole number that is kept when "Save" is pressed. What was typed stays until it has been saved. */
export const NumberSetting = ({
  label,
  unit,
  help,
  value,
  min,
  max,
  disabled = false,
  onSave,
  onClear,
}: NumberSettingProps) => {
  const id = useId()
  const [typed, setTyped] = useState<string | null>(null)
  const [problem, setProblem] = useState<string | null>(null)
  const [saving, setSaving] = useState(false)
  const kept = value === null ? '' : String(value)
  const text = typed ?? kept
  const changed = text.trim() !== kept

  const keep = async (save: () => Promise<boolean>) => {
    setSaving(true)
    setProblem(null)
    const saved = await save()
    setSaving(false)
    if (saved) setTyped(null)
    else setProblem(t('number.notSaved'))
  }

  const submit = (event: SyntheticEvent) => {
    event.preventDefault()
    if (!changed || disabled || saving) return
    const wanted = text.trim()
    const number = Number(wanted)
    if (wanted === '' || !Number.isInteger(number) || number < min || number > max) {
      setProblem(t('number.range', { min, max }))
    } else {
      void keep(() => onSave(number))
    }
  }

  return (
    <form className="number-setting" onSubmit={submit}>
      <label htmlFor={id}>{label}</label>
      <div className="number-setting-row">
        <input
          id={id}
          className="field"
          inputMode="numeric"
          autoComplete="off"
          value={text}
          disabled={disabled}
          readOnly={saving}
          aria-describedby={`${id}-help`}
          onChange={event => {
            setTyped(event.target.value)
            setProblem(null)
          }}
        />
        <span>{unit}</span>
        <button type="submit" className="button" disabled={!changed || disabled || saving}>
          {t('number.save')}
        </button>
        {onClear && value !== null && (
          <button
            type="button"
            className="button button-quiet"
            disabled={disabled || saving}
            onClick={() => void keep(onClear)}
          >
            {t('number.clear')}
          </button>
        )}
      </div>
      <p className="help" id={`${id}-help`}>
        {help}
      </p>
      <ErrorLine>{problem}</ErrorLine>
    </form>
  )
}
