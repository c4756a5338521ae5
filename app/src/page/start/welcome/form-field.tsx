import { type ComponentProps, type ReactNode, useId } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { DateField } from '../../kit/inputs/date-field.tsx'
import { Icon } from '../../kit/inputs/icon.tsx'

/**
 * The line under a box: its help, or in its place what is wrong with the answer. The help keeps its room, so that nothing
 * moves.
 */
export const FieldNote = ({ id, help, problem }: { id: string; help?: string; problem: string | undefined }) => (
  <div className="field-note">
    {help && (
      <p className="help" id={problem ? undefined : id}>
        {help}
      </p>
    )}
    {problem && (
      <p className="field-problem" id={id}>
        <Icon name="alert" size={16} />
        {problem}
      </p>
    )}
  </div>
)

export interface FormFieldProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange' | 'min' | 'max'> {
  label: string
  value: string
  onChange: (text: string) => void
  help?: string
  problem: string | undefined
  /** The field takes the whole width of the form. */
  wide?: boolean
  /** Makes it a field for a date, up to this day. */
  latestDay?: string
}

export const FormField = ({ label, onChange, help, problem, wide, latestDay, ...rest }: FormFieldProps) => {
  const id = useId()
  const noteId = `${id}-note`
  const box = {
    autoComplete: 'off',
    spellCheck: false,
    ...rest,
    id,
    'aria-invalid': problem !== undefined,
    'aria-describedby': problem || help ? noteId : undefined,
  }
  return (
    <div className={wide ? 'labelled wide' : 'labelled'}>
      <label htmlFor={id}>{label}</label>
      {latestDay === undefined ? (
        <input className="field" {...box} onChange={event => onChange(event.target.value)} />
      ) : (
        <DateField {...box} max={latestDay} onChange={onChange} />
      )}
      <FieldNote id={noteId} help={help} problem={problem} />
    </div>
  )
}

interface YesNoQuestionProps {
  question: string
  /** Null until it is answered. */
  answer: boolean | null
  onAnswer: (answer: boolean) => void
  problem: string | undefined
}

export const YesNoQuestion = ({ question, answer, onAnswer, problem }: YesNoQuestionProps) => {
  const id = useId()
  // After "Yes", the problem is that of the box that appears, which shows it.
  const own = answer === null ? problem : undefined
  const choice = (value: boolean, label: string): ReactNode => (
    <label className="button">
      <input type="radio" name={id} checked={answer === value} onChange={() => onAnswer(value)} />
      {label}
    </label>
  )
  return (
    <div className="labelled wide">
      <b id={id}>{question}</b>
      <div
        className="switch yes-no"
        role="radiogroup"
        aria-labelledby={id}
        aria-invalid={own !== undefined}
        aria-describedby={own && `${id}-note`}
      >
        {choice(true, t('signup.yes'))}
        {choice(false, t('signup.no'))}
      </div>
      <FieldNote id={`${id}-note`} problem={own} />
    </div>
  )
}
