import type { ReactNode } from 'react'

interface ChoiceProps {
  /** Of the group that it is one of. */
  group: string
  picked: boolean
  onPick: () => void
  /** The group opens with the focus here. */
  first: boolean
  name: ReactNode
  tag?: string
  /** What there is to know about it. */
  children: ReactNode
}

/** One of a few, with a line about it. */
export const Choice = ({ group, picked, onPick, first, name, tag, children }: ChoiceProps) => (
  <label className="row choice">
    {/* biome-ignore lint/a11y/noAutofocus: the choice is all that the panel is there for */}
    <input type="radio" name={group} checked={picked} autoFocus={first} onChange={onPick} />
    <span>
      <b className="choice-name">{name}</b>
      <span className="choice-facts">{children}</span>
    </span>
    {tag && <span className="tag">{tag}</span>}
  </label>
)
