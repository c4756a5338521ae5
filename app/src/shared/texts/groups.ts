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
} as const satisfies Family<'groups'>
