import type { Family } from './family.ts'

export const oversight = {
  'oversight.exceptionsIntro':
    'Things Corvessa flags for the owner: money, stock, medicines, staff and PCs. Mark each seen once you have looked into it.',
} as const satisfies Family<'oversight'>
