import { isLockedOut } from '@corvessa/domain-core/rules'
import type { RefObject } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { TIME_ZONE } from '../../kit/formats/country.ts'
import { formatTime } from '../../kit/formats/days.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import type { Person, Role } from '../../kit/reads/staff-and-roles.ts'
import { initialsOf, staffRoleLine } from '../../words/people.ts'

interface PeopleGridProps {
  grid: RefObject<HTMLDivElement | null>
  people: readonly Person[]
  roles: readonly Role[]
  picked: string | null
  disabled: boolean
  now: number
  onPick: (person: Person) => void
}

export const PeopleGrid = ({ grid, people, roles, picked, disabled, now, onPick }: PeopleGridProps) => (
  <div className="people-grid" ref={grid} tabIndex={-1}>
    {people.map(person => (
      <button
        key={person.staffMemberId}
        type="button"
        className="person"
        aria-pressed={person.staffMemberId === picked}
        disabled={disabled}
        onClick={() => onPick(person)}
      >
        <span className="avatar" aria-hidden="true">
          {initialsOf(person.name)}
        </span>
        <b>{person.name}</b>
        <span className="person-role">{staffRoleLine(person, roles)}</span>
        <PersonNote person={person} now={now} />
      </button>
    ))}
  </div>
)

/** The note on a tile: the person is locked out, or has a PIN to choose first. */
const PersonNote = ({ person, now }: { person: Person; now: number }) => {
  if (isLockedOut(person.lockedUntil, now)) {
    return (
      <span className="person-note person-locked">
        <Icon name="lock" size={16} />
        {t('signin.lockedTile', { time: formatTime(person.lockedUntil, TIME_ZONE) })}
      </span>
    )
  }
  return (
    person.mustChangePin && (
      <span className="person-note">
        <Icon name="key" size={16} />
        {t('signin.oneTimeTile')}
      </span>
    )
  )
}

/** How many tiles stand in the first row, whatever room the grid has. */
export const peopleGridColumns = (tiles: readonly HTMLElement[]): number =>
  Math.max(1, tiles.filter(tile => tile.offsetTop === tiles[0]?.offsetTop).length)
