/** The boxes of a form, each with its label. Whatever a form knows of a box comes from `form.box(name)`. */
import { type ComponentProps, type ReactNode, useId } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { CURRENCY } from '../formats/country.ts'
import { DateField } from './date-field.tsx'
import { Icon } from './icon.tsx'

interface Labelled {
  label: ReactNode
  /** Beside the label, in soft ink: that the box may stay empty, for example. */
  note?: string
  /** A line below the box that explains it. */
  help?: ReactNode
  invalid?: boolean
  /** What is wrong, shown in place of the help. Left out where the form says it beside its button. */
  problem?: string | false | null
}

interface FieldProps extends Labelled, Omit<ComponentProps<'input'>, 'onChange'> {
  onChange: (text: string) => void
}

/** One box with its label above it. The browser neither corrects nor remembers what is typed at a counter. */
export const Field = ({ label, note, help, problem, invalid = false, onChange, ...box }: FieldProps) => {
  const id = useId()
  return (
    <div className="labelled">
      <Label {...{ id, label, note }} />
      <input
        id={id}
        className="field"
        autoComplete="off"
        spellCheck={false}
        aria-invalid={invalid || Boolean(problem)}
        aria-describedby={help || problem ? `${id}-help` : undefined}
        onChange={event => onChange(event.target.value)}
        {...box}
      />
      <Help {...{ id, help, problem }} />
    </div>
  )
}

interface AmountFieldProps extends FieldProps {
  /** For the one amount that a screen or a drawer is about. */
  large?: boolean
}

/** An amount in the pharmacy's money, as it is typed: `typedAmount` and `parseMoney` read it. */
export const AmountField = ({
  label,
  note,
  help,
  problem,
  invalid = false,
  onChange,
  large = false,
  ...box
}: AmountFieldProps) => {
  const id = useId()
  return (
    <div className="labelled">
      <Label {...{ id, label, note }} />
      <div className={large ? 'amount' : 'amount amount-in-form'}>
        {CURRENCY.code}
        <input
          id={id}
          inputMode="decimal"
          data-takes-figures
          autoComplete="off"
          aria-invalid={invalid || Boolean(problem)}
          aria-describedby={help || problem ? `${id}-help` : undefined}
          onChange={event => onChange(event.target.value)}
          {...box}
        />
      </div>
      <Help {...{ id, help, problem }} />
    </div>
  )
}

interface DayFieldProps extends FieldProps {
  value: string
  min?: string
  max?: string
}

/** A day, typed in digits alone. Its value is a calendar day, and empty until there is one. */
export const DayField = ({ label, note, help, problem, invalid = false, ...box }: DayFieldProps) => {
  const id = useId()
  return (
    <div className="labelled">
      <Label {...{ id, label, note }} />
      <DateField
        id={id}
        aria-invalid={invalid || Boolean(problem)}
        aria-describedby={help || problem ? `${id}-help` : undefined}
        {...box}
      />
      <Help {...{ id, help, problem }} />
    </div>
  )
}

/** The month and the year that are printed on a pack, as they are typed: `monthFromTyped` reads them. */
export const MonthField = (props: FieldProps) => (
  <Field inputMode="numeric" placeholder={t('month.placeholder')} {...props} />
)

interface SelectFieldProps<Value extends string> extends Labelled {
  name?: string
  value: Value
  options: readonly { value: Value; label: string; disabled?: boolean }[]
  onChange: (value: Value) => void
  /** It keeps the focus, and what is chosen. */
  readOnly?: boolean
  disabled?: boolean
}

/** One of many, from the browser's own choice list. */
export const SelectField = <Value extends string>({
  label,
  note,
  help,
  problem,
  invalid = false,
  options,
  onChange,
  readOnly = false,
  ...box
}: SelectFieldProps<Value>) => {
  const id = useId()
  return (
    <div className="labelled">
      <Label {...{ id, label, note }} />
      <span className="select-field">
        <select
          id={id}
          className="field"
          aria-invalid={invalid || Boolean(problem)}
          aria-describedby={help || problem ? `${id}-help` : undefined}
          onChange={event => {
            if (!readOnly) onChange(event.target.value as Value)
          }}
          {...box}
        >
          {options.map(option => (
            <option key={option.value} value={option.value} disabled={option.disabled}>
              {option.label}
            </option>
          ))}
        </select>
        <Icon name="chevronDown" size={16} />
      </span>
      <Help {...{ id, help, problem }} />
    </div>
  )
}

interface CheckFieldProps extends Labelled {
  name?: string
  value: boolean
  onChange: (ticked: boolean) => void
  readOnly?: boolean
  disabled?: boolean
  /** A number at the end of the line, such as how many products a group has. */
  figures?: string
}

/** A box to tick, with what it means. The whole line can be pressed. */
export const CheckField = ({
  label,
  note,
  help,
  problem,
  figures,
  invalid = false,
  value,
  onChange,
  readOnly = false,
  ...box
}: CheckFieldProps) => {
  const id = useId()
  return (
    <label className="check">
      <input
        type="checkbox"
        aria-labelledby={`${id}-label`}
        aria-invalid={invalid || Boolean(problem)}
        aria-describedby={help || problem ? `${id}-help` : undefined}
        checked={value}
        onChange={event => {
          if (!readOnly) onChange(event.target.checked)
        }}
        {...box}
      />
      <span id={`${id}-label`}>
        <b>{label}</b> {note && <span className="help">{note}</span>}
      </span>
      {figures && <span className="figures">{figures}</span>}
      <Help {...{ id, help, problem }} />
    </label>
  )
}

const Label = ({ id, label, note }: { id: string } & Pick<Labelled, 'label' | 'note'>) => (
  <label htmlFor={id}>
    {label} {note && <span className="help">{note}</span>}
  </label>
)

const Help = ({ id, help, problem }: { id: string } & Pick<Labelled, 'help' | 'problem'>) =>
  (problem || help) && (
    <span className={problem ? 'help help-wrong' : 'help'} role={problem ? 'alert' : undefined} id={`${id}-help`}>
      {problem || help}
    </span>
  )
