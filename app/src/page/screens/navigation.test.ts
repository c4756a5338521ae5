/*
 * Checks the rules of navigation as plain functions, without drawing a page: which screens a
 * session may open, where a tab leads, what badges count and which keys move between tabs. The
 * sessions are built from someone, who has no permissions, so each case names just the permissions
 * it depends on.
 */
import { expect, test } from 'vitest'
import {
  badgeTexts,
  mayOpenScreen,
  NOTHING_TO_LOOK_AT,
  permittedScreen,
  screenForTab,
  tabBadgeCount,
  tabFromCtrlDigit,
  tabKeyMove,
  visibleTabs,
} from './navigation.ts'
import type { Session } from './session.ts'

const someone: Session = {
  staffMemberId: 'ama',
  name: 'Ama Mensah',
  owner: false,
  roleNames: [],
  permissions: [],
  readsDispensing: false,
  mustChangePin: false,
}
const stockKeeper: Session = { ...someone, permissions: ['sell', 'receiveStock', 'editStockItems'] }

test('everyone finds the screens that they may open, and only those', () => {
  const creditClerk: Session = { ...someone, permissions: ['sellOnCredit'] }
  expect(visibleTabs(creditClerk)).toEqual([{ id: 'credit', screens: ['credit'] }])
  expect(mayOpenScreen('patients', { ...someone, permissions: ['sell', 'sellOnCredit'] })).toBe(true)
  // A screen that isn't permitted gives way to one that is, or to null if there is none.
  expect(permittedScreen('sale', creditClerk)).toBe('credit')
  expect(permittedScreen('sale', someone)).toBeNull()
  expect(permittedScreen('tax', stockKeeper)).toBe('sale')
  // Editing stock items isn't enough for the import; stockKeeper, who also sells and receives
  // stock, may open it.
  expect(mayOpenScreen('import', { ...someone, permissions: ['editStockItems'] })).toBe(false)
  expect(mayOpenScreen('import', stockKeeper)).toBe(true)
})

test('a tab opens where it was left, but "Sale" opens the sale', () => {
  expect(screenForTab('sale', 'receipts', stockKeeper)).toBe('sale')
  expect(screenForTab('stock', 'merges', stockKeeper)).toBe('merges')
  // The screen left last isn't taken blindly: merges is opened again above, but analytics gives
  // way to products.
  expect(screenForTab('stock', 'analytics', stockKeeper)).toBe('products')
  expect(screenForTab('manage', undefined, someone)).toBeNull()
})

test('badges say what they count', () => {
  const counts = { ...NOTHING_TO_LOOK_AT, expiryChecks: 2, expired: 1, unseen: 7 }
  expect(badgeTexts('expired', counts)).toBe('2 Expiry Checks due, 1 expired')
  expect(badgeTexts('expired', NOTHING_TO_LOOK_AT)).toBeNull()
  // 2 checks due and 1 expired make 3; the 7 unseen aren't added.
  expect(tabBadgeCount('stock', stockKeeper, counts)).toBe(3)
  expect(tabBadgeCount('exceptions', stockKeeper, counts)).toBe(0)
})

test.each([
  ['Digit2', {}, 'till'],
  ['Numpad2', {}, 'till'],
  ['Digit7', {}, null],
  ['Digit0', {}, null],
  ['Digit2', { shiftKey: true }, null],
  ['Digit2', { ctrlKey: false }, null],
])('Ctrl with %s %o picks %s', (code, keys, tab) => {
  expect(tabFromCtrlDigit({ code, ctrlKey: true, altKey: false, shiftKey: false, metaKey: false, ...keys })).toBe(tab)
})

test('the arrows go round a row of tabs', () => {
  // From the last of three tabs, index 2, right wraps to 0 and left goes to 1. Enter isn't a key
  // that moves, so it gives null.
  expect(['ArrowRight', 'ArrowLeft', 'Home', 'End', 'Enter'].map(key => tabKeyMove(key, 2, 3))).toEqual([
    0,
    1,
    0,
    2,
    null,
  ])
  // With no tabs there is no index to go to, even for Home.
  expect(tabKeyMove('Home', 0, 0)).toBeNull()
})
