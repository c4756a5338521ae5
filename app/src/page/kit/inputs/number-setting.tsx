import { type ReactNode, type SyntheticEvent, useId } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { ErrorLine } from './notice.tsx'
import { refuseForm } from './sending.ts'
import { useForm } from './use-form.ts'
import './number-setting.css'

interface NumberSettingProps {
  label: string
  unit: string
  help: string
  value: number | null
  min: number
  max: number
  disabled?: boolean
  /** `onSave` and `onClear` answer whether it was saved. */
  onSave: (value: number) => Promise<boolean>
  onClear?: () => Promise<boolean>
  /** More buttons beside "Save". */
  children?: ReactNode
}

/** A whole number with a button that saves it. What was typed stays in the box until it has been saved. */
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
  children,
}: NumberSettingProps) => {
  const id = useId()
  const kept = value === null ? '' : String(value)
  const form = useForm({ number: kept }, { meanwhile: 'othersGoOn' })
  const number = form.box('number')
  const changed = Object.keys(form.changed).length > 0

  const keep = (save: () => Promise<boolean>) =>
    form.send(async () => {
      if (!(await save())) refuseForm(t('number.notSaved'), 'number')
    }, form.forget)

  const submit = (event: SyntheticEvent) => {
    event.preventDefault()
    if (!changed || disabled) return
    const wanted = number.value.trim()
    const typed = Number(wanted)
    if (wanted === '' || !Number.isInteger(typed) || typed < min || typed > max) {
      form.say(t('number.range', { min, max }), 'number')
    } else {
      keep(() => onSave(typed))
    }
  }

  return (
    <form className="number-setting" ref={form.formRef} onSubmit={submit}>
      <label htmlFor={id}>{label}</label>
      <div className="number-setting-row">
        <input
          id={id}
          name="number"
          className="field"
          inputMode="numeric"
          autoComplete="off"
          value={number.value}
          disabled={disabled}
          readOnly={number.readOnly}
          aria-invalid={number.invalid}
          aria-describedby={`${id}-help`}
          onChange={event => number.onChange(event.target.value)}
        />
        <span>{unit}</span>
        <button type="submit" className="button" disabled={disabled} aria-disabled={!changed || form.busy}>
          {t('number.save')}
        </button>
        {onClear && value !== null && (
          <button
            type="button"
            className="button button-quiet"
            disabled={disabled}
            aria-disabled={form.busy}
            onClick={() => keep(onClear)}
          >
            {t('number.clear')}
          </button>
        )}
        {children}
      </div>
      <p className="help" id={`${id}-help`}>
        {help}
      </p>
      <ErrorLine>{form.problem}</ErrorLine>
    </form>
  )
}
