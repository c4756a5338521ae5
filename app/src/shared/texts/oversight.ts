import type { Family } from './family.ts'

export const oversight = {
  'oversight.exceptionsIntro':
    'Things Corvessa flags for the owner: money, stock, medicines, staff and PCs. Mark each seen once you have looked into it.',
  'oversight.activityIntro':
    'Everything recorded at this Pharmacy, newest first. Filter by who, which PC, when and what.',
  'oversight.activityIntroAlone': 'Everything recorded at this Pharmacy, newest first. Filter by who, when and what.',
} as const satisfies Family<'oversight'>
