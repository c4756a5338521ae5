import { formatCount } from '../../kit/formats/days.ts'

/** Drawn by the style sheet, since the tab's own name already tells a screen reader the number and what it counts. */
const NavBadge = ({ count }: { count: number }) =>
  count > 0 && <span className="nav-badge" data-shows={formatCount(count)} aria-hidden="true" />

export const TabFace = ({ label, badge }: { label: string; badge: number }) => (
  <>
    {label}
    <NavBadge count={badge} />
  </>
)
