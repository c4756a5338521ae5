/** The views and lists at which a screen is opened by another one: `onGoTo('counts', leave(COUNTS_VIEW, 'opening'))`. */
import { remembers } from '../kit/reads/screen-memory.ts'

export const COUNTS_VIEWS = ['counts', 'opening', 'missing'] as const
export const COUNTS_VIEW = remembers<(typeof COUNTS_VIEWS)[number]>('stock.view', 'counts')

export const EXPIRY_VIEWS = ['expiring', 'unknown', 'expired', 'writeOff'] as const
export const EXPIRY_VIEW = remembers<(typeof EXPIRY_VIEWS)[number]>('expiry.view', 'expiring')

export const ANALYTICS_VIEWS = [
  'reorderSuggestions',
  'demand',
  'stockOuts',
  'expiryRisk',
  'abc',
  'movers',
  'deadStock',
  'asked',
] as const
export const ANALYTICS_VIEW = remembers<(typeof ANALYTICS_VIEWS)[number]>('analytics.view', 'reorderSuggestions')

/** The setting that a link leads to; null when somebody just opens the settings. */
export const SETTINGS_QUESTION = remembers<'receipts' | 'mainPc' | null>('settings.question', null)

/** The list of the activity log. */
export const ACTIVITY_LIST = 'oversight.activity'
