/** Choosing one of a few values, or one of many. `filters.tsx` binds them to the filter of a list. */
import { type KeyboardEvent, useRef } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { formatCount } from '../formats/days.ts'
import { focusSearchOf } from '../inputs/focus.ts'
import { Icon, type IconName } from '../inputs/icon.tsx'
import { cycleIndex } from '../keys/cycle-index.ts'

interface ChoiceProps<Value extends string> {
  value: Value
  values: readonly Value[]
  labelOf: (value: Value) => string
  onChange: (value: Value) => void
}

interface ChipGroupProps<Value extends string> extends ChoiceProps<Value> {
  label: string
  countOf?: (value: Value) => number | undefined
  disabled?: boolean
}

/** A few values, all in sight. */
export const ChipGroup = <Value extends string>({
  label,
  value,
  values,
  labelOf,
  countOf,
  disabled,
  onChange,
}: ChipGroupProps<Value>) => {
  const group = useRef<HTMLDivElement>(null)

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return
    event.preventDefault()
    const chips = [...(group.current?.querySelectorAll('button') ?? [])]
    const focused = chips.findIndex(chip => chip.matches(':focus'))
    chips[cycleIndex(focused, chips.length, event.key === 'ArrowRight')]?.focus()
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see
    <div ref={group} className="buttons" role="group" aria-label={label} onKeyDown={onKeyDown}>
      {values.map(one => {
        const count = countOf?.(one)
        return (
          <button
            key={one}
            type="button"
            className="chip"
            aria-pressed={one === value}
            disabled={disabled}
            onClick={() => onChange(one)}
          >
            {one === value && <Icon name="check" size={16} />}
            {labelOf(one)}
            {count !== undefined && <span className="figures">{formatCount(count)}</span>}
          </button>
        )
      })}
    </div>
  )
}

interface ChipOption<Value extends string> {
  value: Value
  label: string
  /** The heading that the option stands under, with its neighbours of the same `group`. */
  group?: string
}

interface ChipSelectProps<Value extends string> {
  label: string
  value: Value
  /** The value that narrows nothing. */
  anyValue: Value
  options: readonly ChipOption<Value>[]
  icon?: IconName
  /** Shows the chosen value in place of the label. */
  showValue?: boolean
  onChange: (value: Value) => void
}

/** One of many values, from the browser's own list. */
export const ChipSelect = <Value extends string>({
  label,
  value,
  anyValue,
  options,
  icon,
  showValue = false,
  onChange,
}: ChipSelectProps<Value>) => {
  const set = value !== anyValue
  const chosen = options.find(option => option.value === value)
  return (
    <span className={`chip chip-select${set ? ' chip-set' : ''}`}>
      {icon && <Icon name={icon} size={16} />}
      <span aria-hidden="true">
        {!showValue && label} {showValue ? chosen?.label : set && <b>{chosen?.label}</b>}
      </span>
      <Icon name="chevronDown" size={16} />
      <select
        aria-label={label}
        value={value}
        onChange={event => {
          const picked = options.find(option => option.value === event.target.value)
          if (picked) onChange(picked.value)
        }}
      >
        {grouped(options).map(({ group, members }) => {
          const choices = members.map(option => (
            <option key={option.value} value={option.value}>
              {option.label}
            </option>
          ))
          return group === undefined ? (
            choices
          ) : (
            <optgroup key={members[0]?.value} label={group}>
              {choices}
            </optgroup>
          )
        })}
      </select>
      {set && (
        <button
          type="button"
          className="clear"
          aria-label={t('list.clearFilter', { name: label })}
          onClick={({ currentTarget }) => {
            onChange(anyValue)
            focusSearchOf(currentTarget)
          }}
        >
          <Icon name="close" size={16} />
        </button>
      )}
    </span>
  )
}

const grouped = <Value extends string>(options: readonly ChipOption<Value>[]) => {
  const runs: { group: string | undefined; members: ChipOption<Value>[] }[] = []
  for (const option of options) {
    const run = runs.at(-1)
    if (run && run.group === option.group) run.members.push(option)
    else runs.push({ group: option.group, members: [option] })
  }
  return runs
}
