import type { Family } from './family.ts'

export const unknown = {
  'unknown.title': 'Stock with an unknown expiry',
  'unknown.intro':
    'Opening stock counted without an expiry. It is sold before any dated batch and left out of Expiring soon until its expiry is added: the month and year on the pack is enough.',
  'unknown.search': 'Find stock with an unknown expiry',
  'unknown.sort.name': 'By name',
  'unknown.sort.quantity': 'Most stock first',
  'unknown.none': 'Every batch on record has an expiry.',
  'unknown.caption': '{count} batches with an unknown expiry',
  'unknown.add': 'Add expiry',
  'unknown.addFor': 'Add the expiry of batch {batch} of {name}',
  'unknown.added': 'Batch {batch} of {name} expires {date}.',
} as const satisfies Family<'unknown'>
