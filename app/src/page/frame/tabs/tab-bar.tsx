import { useRef, useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { formatCount } from '../../kit/formats/days.ts'
import { useFittingRow } from '../../kit/inputs/fitting-row.ts'
import { keepFocusInScreen } from '../../kit/inputs/focus.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import { type TabId, type TabItem, tabDigit, tabLabelWithBadge } from '../../screens/navigation.ts'
import { MoreMenu } from './more-menu.tsx'
import { TabFace } from './tab-face.tsx'
import './tab-bar.css'

interface TabBarProps {
  tabs: readonly TabItem<TabId>[]
  current: TabId
  onPick: (tab: TabId) => void
}

const badgesOf = (tabs: readonly TabItem[]): number => tabs.reduce((sum, { badge }) => sum + badge, 0)

/** The main tabs. Those that the window has no room for stand in a menu at the end of the bar. */
export const TabBar = ({ tabs, current, onPick }: TabBarProps) => {
  const bar = useRef<HTMLElement>(null)
  const ruler = useRef<HTMLDivElement>(null)
  const more = useRef<HTMLButtonElement>(null)
  const fitting = useFittingRow(
    bar,
    ruler,
    tabs.findIndex(({ id }) => id === current),
    tabs.map(({ label, badge }) => `${label} ${badge}`).join(),
  )
  const [opened, setOpened] = useState<{ current: TabId } | null>(null)

  const standing = tabs.slice(0, fitting)
  const leftOver = tabs.slice(fitting)
  const hidden = leftOver.find(({ id }) => id === current)
  const open = opened?.current === current && leftOver.length > 0
  // Otherwise the menu would open by itself, and take the focus, when the window gets narrow again.
  if (opened && !open) setOpened(null)
  const toLookAt = badgesOf(leftOver)

  const pick = (tab: TabId) => {
    setOpened(null)
    onPick(tab)
  }

  return (
    // The attribute tells screens that take keys typed anywhere to ignore those pressed here.
    <nav className="tab-bar" ref={bar} aria-label={t('nav.label')} data-own-keys>
      <div className="tab-ruler" ref={ruler} inert aria-hidden="true">
        {tabs.map(({ id, label, badge }) => (
          <span key={id} className="tab">
            <TabFace label={label} badge={badge} />
          </span>
        ))}
        {[t('nav.more'), tabs.find(({ id }) => id === current)?.label ?? ''].map((label, form) => (
          <span key={form === 0 ? 'more' : 'current'} className="tab">
            <TabFace label={label} badge={badgesOf(tabs)} />
            <Icon name="chevronDown" size={16} />
          </span>
        ))}
      </div>
      {standing.map(tab => (
        <button
          key={tab.id}
          type="button"
          className="tab"
          title={t('nav.shortcut', { label: tab.label, digit: tabDigit(tab.id) })}
          aria-label={tabLabelWithBadge(tab)}
          aria-keyshortcuts={`Control+${tabDigit(tab.id)}`}
          aria-current={tab.id === current ? 'page' : undefined}
          onMouseDown={tab.id === current ? keepFocusInScreen : undefined}
          onClick={() => pick(tab.id)}
        >
          <TabFace label={tab.label} badge={tab.badge} />
          <KeyCap goesWith="ctrl">{t('nav.keyCap', { digit: tabDigit(tab.id) })}</KeyCap>
        </button>
      ))}
      {leftOver.length > 0 && (
        <div className="more">
          <button
            ref={more}
            type="button"
            className="tab"
            aria-label={tabLabelWithBadge({
              label: hidden ? t('nav.moreCurrent', { label: hidden.label }) : t('nav.moreLabel'),
              badgeText: toLookAt > 0 ? t('nav.badge.more', { count: formatCount(toLookAt) }) : null,
            })}
            aria-haspopup="menu"
            aria-expanded={open}
            aria-current={hidden ? 'page' : undefined}
            onClick={() => setOpened(open ? null : { current })}
          >
            <TabFace label={hidden?.label ?? t('nav.more')} badge={toLookAt} />
            <Icon name="chevronDown" size={16} />
          </button>
          {open && (
            <MoreMenu
              tabs={leftOver}
              current={current}
              button={more}
              onPick={tab => {
                pick(tab)
                more.current?.focus()
              }}
              onClose={() => setOpened(null)}
            />
          )}
        </div>
      )}
    </nav>
  )
}
