import type { Family } from './family.ts'

export const packLevels = {
  'packLevels.title': 'Pack Level changes',
  'packLevels.back': 'Back to Products',
  'packLevels.search': 'Find a Stock Item',
  'packLevels.searchPlaceholder': 'Product name',
  'packLevels.filter': 'Pack Level changes shown',
  'packLevels.filter.waiting': 'Waiting',
  'packLevels.filter.kept': 'Kept ours',
  'packLevels.none': 'No Pack Level changes to choose',
  'packLevels.caption': '{count} Stock Items with Pack Level changes',
  'packLevels.col.product': 'Product',
  'packLevels.col.kept': 'Sells now',
  'packLevels.col.proposed': 'The catalogue lists',
  'packLevels.col.actions': 'Actions',
  'packLevels.level': '{name}: {count} {unit}',
  'packLevels.gone': 'no longer listed',
  'packLevels.was': 'was {count}',
  'packLevels.use': "Use the catalogue's",
  'packLevels.useFor': "Use the catalogue's Pack Levels for {name}",
  'packLevels.keep': 'Keep ours',
  'packLevels.keepFor': 'Keep the Pack Levels {name} sells now',
  'packLevels.used':
    "{name} now follows the catalogue's Pack Levels. A pack that changed is priced again at its next Sale.",
  'packLevels.kept': '{name} keeps its own Pack Levels.',
} as const satisfies Family<'packLevels'>
