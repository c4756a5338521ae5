import type { Family } from './family.ts'

export const prices = {
  'prices.title': 'Prices to review',
  'prices.intro':
    'First prices a cashier set at a Sale, with no PIN. They stay: where one is wrong, a manager approves the right one at each Sale.',
  'prices.search': 'Find a price to review',
  'prices.searchPlaceholder': 'Product name',
  'prices.sort.newest': 'Newest first',
  'prices.sort.name': 'By name',
  'prices.none': 'Nothing to review. Every first price has been looked over.',
  'prices.caption': '{count} prices to review',
  'prices.col.product': 'Product',
  'prices.col.price': 'Priced at',
  'prices.col.by': 'Set by',
  'prices.col.when': 'When',
  'prices.col.actions': 'Actions',
  'prices.others': 'Another PC priced it {prices}',
  'prices.unknownPerson': 'someone',
  'prices.okay': 'Looked over',
  'prices.okayFor': 'Mark the price of {name} ({packLevel}) as looked over',
  'prices.okayAll': 'Mark this page as looked over',
  'prices.reviewed': 'Marked as looked over.',
  'prices.reviewedMany': '{count} prices marked as looked over.',
  'prices.changedSince': 'That price has changed, or was looked over already. The list now shows what is left.',
} as const satisfies Family<'prices'>
