import { initialsOf } from '../../words/people.ts'

/** The person who is signing in. */
export const PanelPerson = ({ name, role }: { name: string; role: string }) => (
  <div className="panel-person">
    <span className="avatar avatar-large" aria-hidden="true">
      {initialsOf(name)}
    </span>
    <b>{name}</b>
    <span>{role}</span>
  </div>
)
