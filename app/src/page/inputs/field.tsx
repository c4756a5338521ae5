import { type ComponentProps, useId } from 'react'

interface FieldProps extends Omit<ComponentProps<'input'>, 'onChange'> {
  label: string
  onChange: (text: string) => void
  invalid?: boolean
}

/** One box with its label above it. The browser neither corrects nor remembers what is typed at a counter. */
export const Field = ({ label, onChange, invalid = false, ...box }: FieldProps) => {
  const id = useId()
  return (
    <div className="labelled">
      <label htmlFor={id}>{label}</label>
      <input
        id={id}
        className="field"
        autoComplete="off"
        spellCheck={false}
        aria-invalid={invalid}
        onChange={event => onChange(event.target.value)}
        {...box}
      />
    </div>
  )
}
