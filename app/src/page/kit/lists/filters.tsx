/**
 * The chips of a list's toolbar. Each is bound to one choice of the `useListFilter`, named by `of`:
 *
 *   <FilterChips filter={filter} of="filter" label="patients.filter" />
 *
 * The chip is called by the text `label`, and its values by the texts under it ("patients.filter.all"), or under `words`.
 */
import { type MessageKey, type PlainMessageKey, t } from '../../../shared/texts/index.ts'
import { labelOf } from '../formats/labels.ts'
import { DateField } from '../inputs/date-field.tsx'
import type { IconName } from '../inputs/icon.tsx'
import { ChipGroup, ChipSelect } from './chips.tsx'
import { DATE_PRESETS, type DateFilter, dateFilterOf } from './date-filter.ts'
import { choiceValue, type Named } from './list-filter.ts'

type Values = Readonly<Record<string, string>>

interface ChoosingFilter<Chosen extends Values> {
  values: Chosen
  first: Chosen
  offered: Readonly<Record<keyof Chosen, readonly (string | Named)[] | null>>
  choose: (choice: Partial<Chosen>) => void
}

interface NoText<Key extends string> {
  noTextFor: Key
}
/** Makes the type check fail where a value has no text. Values that were read from the records bring their names along. */
type Said<Words extends string, Value extends string> = string extends Value
  ? unknown
  : `${Words}.${Exclude<Value, ''>}` extends MessageKey
    ? unknown
    : NoText<Exclude<`${Words}.${Exclude<Value, ''>}`, MessageKey>>

interface FilterProps<Chosen extends Values, Of extends keyof Chosen, Label extends string, Words extends string> {
  filter: ChoosingFilter<Chosen>
  of: Of
  label: Label & Said<Words, Chosen[Of]>
  words?: Words
}

const choiceOf = <Chosen,>(of: keyof Chosen, value: string) => ({ [of]: value }) as Partial<Chosen>

/** A few values, all in sight. */
export const FilterChips = <
  Chosen extends Values,
  Of extends keyof Chosen & string,
  Label extends PlainMessageKey,
  Words extends string = Label,
>({
  filter,
  of,
  label,
  words,
  countOf,
}: FilterProps<Chosen, Of, Label, Words> & { countOf?: (value: Chosen[Of]) => number | undefined }) => (
  <ChipGroup
    label={t(label as PlainMessageKey)}
    value={filter.values[of]}
    values={(filter.offered[of] ?? []).map(one => choiceValue(one) as Chosen[Of])}
    labelOf={value => labelOf(words ?? label, value)}
    countOf={countOf}
    onChange={value => filter.choose(choiceOf<Chosen>(of, value))}
  />
)

/** Many values, in a list that opens. `any` is the text of "any value". */
export const FilterSelect = <
  Chosen extends Values,
  Of extends keyof Chosen & string,
  Label extends PlainMessageKey,
  Words extends string = Label,
>({
  filter,
  of,
  label,
  words,
  any,
  icon,
  showValue,
}: FilterProps<Chosen, Of, Label, Words> & { any?: PlainMessageKey; icon?: IconName; showValue?: boolean }) => {
  const offered = (filter.offered[of] ?? []).map(one =>
    typeof one === 'string' ? { value: one, label: labelOf(words ?? label, one) } : one,
  )
  return (
    <ChipSelect
      label={t(label as PlainMessageKey)}
      value={filter.values[of] as string}
      anyValue={filter.first[of] as string}
      options={any ? [{ value: '', label: t(any) }, ...offered] : offered}
      icon={icon}
      showValue={showValue}
      onChange={value => filter.choose(choiceOf<Chosen>(of, value))}
    />
  )
}

/** The order of the list, beside the search. It can't be cleared, since it hides nothing. */
export const FilterSort = <Chosen extends Values, Of extends keyof Chosen & string, Words extends string>({
  filter,
  of,
  words,
}: {
  filter: ChoosingFilter<Chosen>
  of: Of
  words: Words & Said<Words, Chosen[Of]>
}) => (
  <ChipSelect
    label={t('list.sort')}
    icon="sort"
    showValue
    value={filter.values[of] as string}
    anyValue={filter.values[of] as string}
    options={(filter.offered[of] ?? []).map(one => ({
      value: choiceValue(one),
      label: labelOf(words, choiceValue(one)),
    }))}
    onChange={value => filter.choose(choiceOf<Chosen>(of, value))}
  />
)

interface FilterDaysProps {
  filter: { date: DateFilter; startDays: DateFilter; setDate: (days: DateFilter) => void }
}

/** The days that the list covers: one of a few spans, or days that are picked. */
export const FilterDays = ({ filter: { date, startDays, setDate } }: FilterDaysProps) => (
  <>
    <ChipSelect
      label={t('list.date')}
      icon="calendar"
      value={date.preset}
      anyValue={startDays.preset}
      showValue={startDays.preset !== 'any'}
      options={DATE_PRESETS.map(preset => ({ value: preset, label: t(`list.date.${preset}`) }))}
      onChange={preset => setDate(preset === 'custom' ? { ...date, preset } : dateFilterOf(preset))}
    />
    {date.preset === 'custom' && (
      <span className="date-range">
        <DateField
          aria-label={t('list.dateFrom')}
          value={date.from}
          max={date.to}
          onChange={from => setDate({ ...date, from })}
        />
        <span aria-hidden="true">–</span>
        <DateField
          aria-label={t('list.dateTo')}
          value={date.to}
          min={date.from}
          onChange={to => setDate({ ...date, to })}
        />
      </span>
    )}
  </>
)
