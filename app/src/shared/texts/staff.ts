import type { Family } from './family.ts'

export const staff = {
  'staff.owner': 'Owner',
  'staff.permissionCountOne': '1 Permission',
  'staff.permissionCount': '{count} Permissions',
} as const satisfies Family<'staff'>
