import type { Family } from './family.ts'

export const analytics = {
  'analytics.title.reorderSuggestions': 'Reorder suggestions',
  'analytics.title.demand': 'Demand and Days of Cover',
  'analytics.title.stockOuts': 'Stock-outs',
  'analytics.title.expiryRisk': 'Expiry Risk',
  'analytics.title.deadStock': 'Dead stock',
} as const satisfies Family<'analytics'>
