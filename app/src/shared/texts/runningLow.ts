import type { Family } from './family.ts'

export const runningLow = {
  'runningLow.title': 'Running low',
  'runningLow.search': 'Find a Stock Item running low',
  'runningLow.searchPlaceholder': 'Name or strength',
  'runningLow.empty': 'Nothing is running low just now.',
  'runningLow.noneFromSupplier': 'Nothing running low was last delivered by {supplier}.',
  'runningLow.fromSupplier': 'Last delivered by {supplier}',
  'runningLow.others': 'Other Stock Items running low',
  'runningLow.addAll': 'Add all from this Supplier',
  'runningLow.addingAll': 'Adding…',
  'runningLow.addAllTrouble': 'Those couldn’t all be read just now. Try Add all again.',
  'runningLow.onHand': '{quantity} on hand',
  'runningLow.belowLevel': 'Below its reorder level',
  'runningLow.coverOne': '1 day of cover',
  'runningLow.cover': '{days} days of cover',
  'runningLow.suggested': 'Order {packs} {pack}',
  'runningLow.add': 'Add',
  'runningLow.added': 'Added',
  'runningLow.addLabel': 'Add {name} to the order: {packs} {pack}',
  'runningLow.addedLabel': '{name} is on the order',
} as const satisfies Family<'runningLow'>
