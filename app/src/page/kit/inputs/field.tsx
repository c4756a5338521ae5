import { type ComponentProps, type ReactNode, useId } from 'react'

interface FieldProps extends Omit<ComponentProps<'input'>, 'onChange'> {
  label: ReactNode
  onChange: (text: string) => void
  invalid?: boolean
  /** What there is to know of it, below. */
  help?: string
}

/** One box with its label above it. The browser neither corrects nor remembers what is typed at a counter. */
export const Field = ({ label, onChange, invalid = false, help, ...box }: FieldProps) => {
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
        aria-describedby={help && `${id}-help`}
        onChange={event => onChange(event.target.value)}
        {...box}
      />
      {help && (
        <span className="help" id={`${id}-help`}>
          {help}
        </span>
      )}
    </div>
  )
}
