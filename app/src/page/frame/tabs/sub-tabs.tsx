import { type KeyboardEvent, useRef } from 'react'
import { focusIfNothingHasIt, keepFocusInScreen } from '../../kit/inputs/focus.ts'
import { type ScreenId, type TabItem, tabKeyMove, tabLabelWithBadge } from '../../screens/navigation.ts'
import { TabFace } from './tab-face.tsx'
import './sub-tabs.css'

const SCREEN_PANEL_ID = 'screen-panel'

const subTabId = (screen: ScreenId): string => `subtab-${screen}`

/** The attributes that tell a screen reader which tab the screen's area belongs to. */
export const screenPanel = (marked: ScreenId) =>
  ({ id: SCREEN_PANEL_ID, role: 'tabpanel', 'aria-labelledby': subTabId(marked) }) as const

interface SubTabsProps {
  label: string
  screens: readonly TabItem<ScreenId>[]
  current: ScreenId
  onPick: (screen: ScreenId) => void
}

/** The screens of one main tab. The arrows look along them; only a press opens one. */
export const SubTabs = ({ label, screens, current, onPick }: SubTabsProps) => {
  const row = useRef<HTMLDivElement>(null)

  const onKeyDown = (event: KeyboardEvent) => {
    const tabs = [...(row.current?.querySelectorAll('button') ?? [])]
    const next = tabKeyMove(
      event.key,
      tabs.findIndex(tab => tab.matches(':focus')),
      tabs.length,
    )
    if (next === null) return
    event.preventDefault()
    tabs[next]?.focus()
  }

  return (
    <div className="sub-tabs" ref={row} role="tablist" tabIndex={-1} aria-label={label} onKeyDown={onKeyDown}>
      {screens.map(screen => (
        <button
          key={screen.id}
          ref={screen.id === current ? focusIfNothingHasIt : undefined}
          type="button"
          role="tab"
          id={subTabId(screen.id)}
          className="sub-tab"
          tabIndex={screen.id === current ? 0 : -1}
          aria-label={tabLabelWithBadge(screen)}
          aria-selected={screen.id === current}
          aria-controls={screen.id === current ? SCREEN_PANEL_ID : undefined}
          onMouseDown={screen.id === current ? keepFocusInScreen : undefined}
          onClick={() => onPick(screen.id)}
        >
          <TabFace label={screen.label} badge={screen.badge} />
        </button>
      ))}
    </div>
  )
}
