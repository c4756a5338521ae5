import { formatCount } from '../formats/days.ts'

/** Who hears the screen gets the count, and what it counts, in the name of the tab. */
export const NavBadge = ({ count }: { count: number }) =>
  count > 0 && (
    <span className="nav-badge" aria-hidden="true">
      {formatCount(count)}
    </span>
  )

export const TabFace = ({ label, badge }: { label: string; badge: number }) => (
  <>
    {label}
    <NavBadge count={badge} />
  </>
)
