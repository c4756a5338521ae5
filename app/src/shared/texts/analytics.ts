import type { Family } from './family.ts'

export const analytics = {
  'analytics.title.reorderSuggestions': 'Reorder suggestions',
  'analytics.title.demand': 'Demand and Days of Cover',
  'analytics.title.stockOuts': 'Stock-outs',
  'analytics.title.expiryRisk': 'Expiry Risk',
  'analytics.title.deadStock': 'Dead stock',
  'analytics.freshness.upTo': 'Includes every PC up to {when}.',
  'analytics.freshness.dayAndTime': '{date}, {time}',
  'analytics.freshness.pcNever': '{pc} (not synced yet)',
  'analytics.freshness.pcPrefixNever': '{pc} ({prefix}, not synced yet)',
  'analytics.freshness.pcSince': '{pc} (last synced {when})',
  'analytics.freshness.pcPrefixSince': '{pc} ({prefix}, last synced {when})',
  'analytics.freshness.behindOne': '{pcs} is behind, so its latest sales may be missing from these figures.',
  'analytics.freshness.behindMany': '{pcs} are behind, so their latest sales may be missing from these figures.',
  'analytics.expiringLink': 'See what is expected to expire unsold',
} as const satisfies Family<'analytics'>
