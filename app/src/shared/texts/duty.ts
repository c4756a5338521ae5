import type { Family } from './family.ts'

export const duty = {
  'duty.statusLabel': 'Pharmacist on Duty',
  'duty.statusNone': 'No pharmacist on duty',
  'duty.statusNoneHint': 'Go on duty',
  'duty.statusExpired': 'Registration expired',
  'duty.statusDue': 'Still on duty?',
  'duty.statusSince': 'On duty since {time}',
} as const satisfies Family<'duty'>
