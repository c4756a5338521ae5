import type { Family } from './family.ts'

export const activity = {
  'activity.anyone': 'Anyone',
  'activity.approvedBy': 'Approved by {name}',
  'activity.device': 'PC',
  'activity.anyDevice': 'Any PC',
  'activity.thisDevice': 'This PC ({prefix})',
  'activity.thisDeviceNoPrefix': 'This PC',
  'activity.thisDeviceNamed': '{name} (this PC)',
  'activity.device.named': 'PC {prefix}',
} as const satisfies Family<'activity'>
