/**
 * The screens for the signed-in person: on which main tab each stands, who may open it, and which badges it has. Who may open a
 * screen follows from the session alone.
 */
import type { Permission } from '@corvessa/domain-core/rules'
import { t } from '../../shared/texts/index.ts'
import { formatCount } from '../kit/formats/days.ts'
import type { Session } from './session.ts'

/** The main tabs, in the order of the bar and of the keys Ctrl 1 to 9. */
const TABS = ['sale', 'till', 'credit', 'stock', 'exceptions', 'manage'] as const
export type TabId = (typeof TABS)[number]

const TAB_SCREENS = {
  sale: ['sale', 'returns', 'receipts', 'dispensing'],
  till: ['till'],
  credit: ['credit', 'patients'],
  stock: [
    'products',
    'prices',
    'packLevels',
    'merges',
    'deliveries',
    'suppliers',
    'counts',
    'expired',
    'analytics',
    'import',
  ],
  exceptions: ['exceptions', 'activity', 'tax'],
  manage: ['staff', 'groups', 'settings', 'pcs', 'hardware', 'setup'],
} as const satisfies Record<TabId, readonly string[]>

export type ScreenId = (typeof TAB_SCREENS)[TabId][number]

/** The counts that are shown as badges, before any has been read. */
export const NOTHING_TO_LOOK_AT = {
  expiryChecks: 0,
  expired: 0,
  unseen: 0,
  registrations: 0,
  pricesToReview: 0,
  packLevelChanges: 0,
  productMerges: 0,
  setupLeft: 0,
}

export type BadgeCounts = typeof NOTHING_TO_LOOK_AT

type MayOpen = (session: Session) => boolean

const anyOf =
  (...permissions: Permission[]): MayOpen =>
  session =>
    permissions.some(permission => session.permissions.includes(permission))

const allOf =
  (...permissions: Permission[]): MayOpen =>
  session =>
    permissions.every(permission => session.permissions.includes(permission))

const anOwner: MayOpen = session => session.owner

const SCREENS: Record<ScreenId, { mayOpen: MayOpen; badges?: readonly (keyof BadgeCounts)[] }> = {
  sale: { mayOpen: anyOf('sell') },
  returns: { mayOpen: anyOf('sell') },
  receipts: { mayOpen: anyOf('sell') },
  dispensing: { mayOpen: session => session.readsDispensing },
  till: { mayOpen: anyOf('sell') },
  credit: { mayOpen: anyOf('sellOnCredit') },
  patients: { mayOpen: allOf('sell', 'sellOnCredit') },
  products: { mayOpen: anyOf('receiveStock', 'editStockItems'), badges: ['packLevelChanges', 'productMerges'] },
  prices: { mayOpen: anyOf('editStockItems'), badges: ['pricesToReview'] },
  packLevels: { mayOpen: anyOf('editStockItems') },
  merges: { mayOpen: anyOf('editStockItems') },
  deliveries: { mayOpen: anyOf('receiveStock') },
  suppliers: { mayOpen: anyOf('editStockItems') },
  counts: { mayOpen: anyOf('receiveStock', 'approveStockChanges') },
  expired: { mayOpen: anyOf('receiveStock', 'approveStockChanges'), badges: ['expiryChecks', 'expired'] },
  analytics: { mayOpen: anyOf('viewStockAnalytics') },
  import: { mayOpen: allOf('editStockItems', 'receiveStock') },
  exceptions: { mayOpen: anyOf('exportData'), badges: ['unseen'] },
  activity: { mayOpen: anyOf('exportData') },
  tax: { mayOpen: anyOf('exportData') },
  staff: { mayOpen: anyOf('manageStaff'), badges: ['registrations'] },
  groups: { mayOpen: anyOf('editStockItems') },
  settings: { mayOpen: anOwner },
  pcs: { mayOpen: anOwner },
  hardware: { mayOpen: anOwner },
  setup: { mayOpen: anOwner, badges: ['setupLeft'] },
}

/** Screens without a tab of their own: they are reached from the products, whose tab stays marked while they show. */
export const FOLDED_SCREENS: readonly ScreenId[] = ['packLevels', 'merges']

export const mayOpenScreen = (screen: ScreenId, session: Session): boolean => SCREENS[screen].mayOpen(session)

const screensOfTab = (tab: TabId): readonly ScreenId[] => TAB_SCREENS[tab]

const permittedScreensOfTab = (tab: TabId, session: Session): ScreenId[] =>
  screensOfTab(tab).filter(screen => mayOpenScreen(screen, session))

export const tabOfScreen = (screen: ScreenId): TabId => {
  const tab = TABS.find(candidate => screensOfTab(candidate).includes(screen))
  if (!tab) throw new Error(`No tab holds the screen ${screen}`)
  return tab
}

export interface VisibleTab {
  id: TabId
  screens: ScreenId[]
}

/** The tabs in which there is something for this person. */
export const visibleTabs = (session: Session): VisibleTab[] =>
  TABS.map(id => ({ id, screens: permittedScreensOfTab(id, session) })).filter(({ screens }) => screens.length > 0)

/** Picking a tab opens the screen it showed last, but "Sale" always leads back to selling. */
export const screenForTab = (tab: TabId, remembered: ScreenId | undefined, session: Session): ScreenId | null => {
  const screens = permittedScreensOfTab(tab, session)
  const again = tab === 'sale' ? undefined : screens.find(screen => screen === remembered)
  return again ?? screens[0] ?? null
}

/** The screen to show instead, for a person who may not open this one. */
export const permittedScreen = (screen: ScreenId, session: Session): ScreenId | null =>
  [screen, 'sale' as const].find(candidate => mayOpenScreen(candidate, session)) ??
  visibleTabs(session)[0]?.screens[0] ??
  null

export const badgeCount = (screen: ScreenId, counts: BadgeCounts): number =>
  (SCREENS[screen].badges ?? []).reduce((sum, badge) => sum + counts[badge], 0)

/** What the number on the tab counts, in words; null when there is nothing to look at. */
export const badgeTexts = (screen: ScreenId, counts: BadgeCounts): string | null => {
  const texts = (SCREENS[screen].badges ?? [])
    .filter(badge => counts[badge] > 0)
    .map(badge =>
      counts[badge] === 1 ? t(`nav.badge.${badge}One`) : t(`nav.badge.${badge}`, { count: formatCount(counts[badge]) }),
    )
  return texts.length > 0 ? texts.join(t('list.separator')) : null
}

export const tabBadgeCount = (tab: TabId, session: Session, counts: BadgeCounts): number =>
  permittedScreensOfTab(tab, session).reduce((sum, screen) => sum + badgeCount(screen, counts), 0)

/** The digit of the tab's key, from 1. */
export const tabDigit = (tab: TabId): number => TABS.indexOf(tab) + 1

type KeyPress = Pick<KeyboardEvent, 'code' | 'ctrlKey' | 'altKey' | 'shiftKey' | 'metaKey'>

/** Reads the physical key, so that a digit works in every keyboard layout and on the number pad. */
export const tabFromCtrlDigit = ({ code, ctrlKey, altKey, shiftKey, metaKey }: KeyPress): TabId | null => {
  const digit = /^(?:Digit|Numpad)([1-9])$/.exec(code)?.[1]
  if (!digit || !ctrlKey || altKey || shiftKey || metaKey) return null
  return TABS[Number(digit) - 1] ?? null
}

/** Where a key moves the focus in a row of tabs; null when the key is none of the row's. */
export const tabKeyMove = (key: string, index: number, count: number): number | null => {
  if (count === 0) return null
  if (key === 'ArrowRight') return (index + 1) % count
  if (key === 'ArrowLeft') return (index - 1 + count) % count
  if (key === 'Home') return 0
  return key === 'End' ? count - 1 : null
}

/** A tab, a screen's tab or a menu item, as it is drawn. */
export interface TabItem<Id extends string = string> {
  id: Id
  label: string
  badge: number
  badgeText: string | null
}

/** What a screen reader calls the tab. */
export const tabLabelWithBadge = ({ label, badgeText }: Pick<TabItem, 'label' | 'badgeText'>): string =>
  badgeText === null ? label : t('nav.withBadge', { label, badge: badgeText })
