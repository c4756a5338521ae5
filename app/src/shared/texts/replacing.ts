import type { Family } from './family.ts'

export const replacing = {
  'replacing.title': 'Replacing {name}',
  'replacing.titleNamed': 'Replacing {name} ({called})',
  'replacing.offline': 'Corvessa can’t be reached just now to finish. You can sell here meanwhile; it tries again.',
  'replacing.retiring': 'Retiring it now.',
  'replacing.reachable': '{name} is sending the sales it still holds. You can sell here meanwhile.',
  'replacing.unreachable':
    '{name} isn’t on. It is retired in a minute or two; anything it hadn’t sent is noted for you to check.',
  'replacing.dontWait': 'Don’t wait',
  'replacing.confirmTitle': 'Retire {name} without waiting?',
  'replacing.confirmBody':
    '{name} stops at once. Any sales it hasn’t sent yet are recorded as a Data Loss, with what to do about them. If they turn up later, they are still taken.',
  'replacing.confirm': 'Retire it now',
  'replacing.keepWaiting': 'Keep waiting',
} as const satisfies Family<'replacing'>
