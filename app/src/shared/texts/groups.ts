import type { Family } from './family.ts'

export const groups = {
  'groups.label': 'Product Groups',
  'groups.favourites': 'Favourites',
  'groups.more': 'More',
  'groups.moreLabel': 'More Product Groups',
  'groups.keyCap': 'Alt {digit}',
  'groups.keys': 'Alt + number picks a group',
  'groups.countOne': '1 Product',
  'groups.count': '{count} Products',
  'groups.empty': 'Nothing in {name} yet. Put Products in it under Products, then Product Groups.',
  'groups.noPermission': 'Only staff who can edit Stock Items can change Product Groups.',
  'groups.saveFailed': 'The change couldn’t be saved. Please try again.',
} as const satisfies Family<'groups'>
