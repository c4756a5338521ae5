import { type KeyboardEvent, type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import { type TabId, type TabItem, tabDigit, tabKeyMove, tabLabelWithBadge } from '../../screens/navigation.ts'
import { TabFace } from './tab-face.tsx'

const MORE_MENU_KEYS: Partial<Record<string, string>> = {
  ArrowDown: 'ArrowRight',
  ArrowUp: 'ArrowLeft',
  Home: 'Home',
  End: 'End',
}

interface MoreMenuProps {
  tabs: readonly TabItem<TabId>[]
  current: TabId
  /** The button that opens and closes the menu. It gets the focus back. */
  button: RefObject<HTMLButtonElement | null>
  onPick: (tab: TabId) => void
  onClose: () => void
}

/** The main tabs that the bar has no room for. */
export const MoreMenu = ({ tabs, current, button, onPick, onClose }: MoreMenuProps) => {
  const menu = useRef<HTMLDivElement>(null)
  const items = () => [...(menu.current?.querySelectorAll('button') ?? [])]

  useLayoutEffect(() => {
    const inMenu = menu.current?.querySelector<HTMLElement>('[aria-current]') ?? menu.current?.querySelector('button')
    inMenu?.focus()
  }, [])

  const pressed = useEffectEvent((event: PointerEvent) => {
    const inside = [menu.current, button.current].some(
      element => event.target instanceof Node && element?.contains(event.target),
    )
    if (!inside) onClose()
  })
  useEffect(() => {
    const listener = (event: PointerEvent) => pressed(event)
    window.addEventListener('pointerdown', listener, true)
    return () => window.removeEventListener('pointerdown', listener, true)
  }, [])

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Tab') return onClose()
    const focused = items().findIndex(item => item.matches(':focus'))
    const next = tabKeyMove(MORE_MENU_KEYS[event.key] ?? '', focused, tabs.length)
    if (event.key === 'Escape') {
      onClose()
      button.current?.focus()
    } else if (next !== null) {
      items()[next]?.focus()
    } else {
      return
    }
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div
      className="more-menu"
      ref={menu}
      role="menu"
      tabIndex={-1}
      aria-label={t('nav.moreLabel')}
      onKeyDown={onKeyDown}
    >
      {tabs.map(tab => (
        <button
          key={tab.id}
          type="button"
          role="menuitem"
          tabIndex={-1}
          aria-label={tabLabelWithBadge(tab)}
          aria-current={tab.id === current ? 'page' : undefined}
          onClick={() => onPick(tab.id)}
        >
          <TabFace label={tab.label} badge={tab.badge} />
          <KeyCap>{t('nav.keyCap', { digit: tabDigit(tab.id) })}</KeyCap>
        </button>
      ))}
    </div>
  )
}
