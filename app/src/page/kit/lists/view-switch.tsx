import { formatCount } from '../formats/days.ts'
import { focusIfNothingHasIt, keepFocusInScreen } from '../inputs/focus.ts'

interface ViewSwitchProps<View extends string> {
  label: string
  views: readonly View[]
  shown: View
  labelOf: (view: View) => string
  onShow: (view: View) => void
  /** How many things wait in a view, and the name of its button for screen readers. */
  waiting?: Partial<Record<View, { count: number; label: string }>>
}

/** Switches between the views of a screen. */
export const ViewSwitch = <View extends string>({
  label,
  views,
  shown,
  labelOf,
  onShow,
  waiting = {},
}: ViewSwitchProps<View>) => (
  // biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see
  <div className="switch" role="group" aria-label={label}>
    {views.map(view => {
      const waits = waiting[view]?.count ? waiting[view] : undefined
      return (
        <button
          key={view}
          ref={view === shown ? focusIfNothingHasIt : undefined}
          type="button"
          className="button"
          aria-label={waits?.label}
          aria-pressed={view === shown}
          onMouseDown={view === shown ? keepFocusInScreen : undefined}
          onClick={() => onShow(view)}
        >
          {labelOf(view)} {waits && <span className="tag tag-warn figures">{formatCount(waits.count)}</span>}
        </button>
      )
    })}
  </div>
)
