import { type ReactNode, useId } from 'react'

interface ChoiceProps {
  /** The name that all radio buttons of the group share. */
  group: string
  picked: boolean
  onPick: () => void
  /** Has the focus when the group opens. */
  first?: boolean
  name: ReactNode
  tag?: string
  /** A line that explains the choice. */
  children?: ReactNode
  /** Stands at the end of the choice's line, as a sketch. */
  aside?: ReactNode
}

/** One radio button with a line that explains it. */
export const Choice = ({ group, picked, onPick, first, name, tag, children, aside }: ChoiceProps) => (
  <label className="row choice">
    {/* biome-ignore lint/a11y/noAutofocus: the choice is all that the panel is there for */}
    <input type="radio" name={group} checked={picked} autoFocus={first} onChange={onPick} />
    <span>
      <b className="choice-name">{name}</b>
      <span className="choice-facts">{children}</span>
    </span>
    {tag && <span className="tag">{tag}</span>}
    {aside}
  </label>
)

interface ChoicesFieldProps<Value extends string | null> {
  label: string
  value: Value
  choices: readonly ({ value: Value } & Pick<ChoiceProps, 'name' | 'tag' | 'aside'> & { help?: ReactNode })[]
  onChange: (value: Value) => void
  readOnly?: boolean
}

/** A few choices with a line about each, all in sight. */
export const ChoicesField = <Value extends string | null>({
  label,
  value,
  choices,
  onChange,
  readOnly = false,
}: ChoicesFieldProps<Value>) => {
  const id = useId()
  return (
    <div className="labelled">
      <b id={id}>{label}</b>
      <div className="list choices" role="radiogroup" aria-labelledby={id}>
        {choices.map(({ value: one, help, ...choice }) => (
          <Choice
            key={one}
            group={id}
            picked={one === value}
            onPick={() => {
              if (!readOnly) onChange(one)
            }}
            {...choice}
          >
            {help}
          </Choice>
        ))}
      </div>
    </div>
  )
}
