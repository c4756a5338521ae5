import type { Family } from './family.ts'

export const registration = {
  'registration.title': 'Pharmacist Registration',
  'registration.help':
    'A Pharmacy Council registration number lets them go on duty and authorise Dispensing. No Role can grant that.',
  'registration.number': 'Registration number',
  'registration.numberPlaceholder': 'e.g. PC-01234',
  'registration.numberNeeded': 'Type the registration number.',
  'registration.expiry': 'Valid until',
  'registration.validUntil': '{number}, valid until {date}',
  'registration.noExpiry': '{number}, with no expiry recorded',
  'registration.save': 'Save the registration',
  'registration.clear': 'Clear it',
  'registration.saved': '{name}’s Pharmacist Registration was saved.',
  'registration.cleared': '{name}’s Pharmacist Registration was cleared.',
  'registration.ownerOnly': 'Only an Owner records a Pharmacist Registration.',
  'registration.tag': 'Pharmacist',
  'registration.tagExpiring': 'Registration expires in {count} days',
  'registration.tagExpiringOne': 'Registration expires in 1 day',
  'registration.tagExpiringToday': 'Registration expires today',
  'registration.tagExpired': 'Registration expired',
  'registration.warningsLabel': 'Pharmacist Registrations to renew',
  'registration.warnExpired':
    '{name}’s Pharmacist Registration expired on {date}: they can’t go on duty or authorise until the renewed one is recorded.',
  'registration.warnExpiring': '{name}’s Pharmacist Registration expires on {date}, in {count} days.',
  'registration.warnExpiringOne': '{name}’s Pharmacist Registration expires on {date}, in 1 day.',
  'registration.warnExpiringToday': '{name}’s Pharmacist Registration expires today.',
  'registration.show': 'Show {name}',
} as const satisfies Family<'registration'>
