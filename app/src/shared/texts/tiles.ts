import type { Family } from './family.ts'

export const tiles = {
  'tiles.title': 'Best sellers, last {days} days',
  'tiles.starterTitle': 'Common medicines',
  'tiles.nextUpdate': 'The best sellers next update on {date}.',
  'tiles.takeOver': 'Your own best sellers take over from the starter tiles on {date}.',
  'tiles.none': 'Tiles for your best sellers appear here after a week of selling. Type or scan to find any product.',
  'tiles.pinned': 'Pinned',
  'tiles.inStock': '{quantity} {baseUnit} in stock',
  'tiles.noneOnRecord': 'None on record',
  'tiles.per': '/ {packLevel}',
  'tiles.addFirst': '{name}, add one {packLevel}',
  'tiles.packLevels': 'Add {name} by Pack Level',
  'tiles.enterKey': 'Enter',
} as const satisfies Family<'tiles'>
