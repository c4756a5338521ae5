/*
 * Feeds untidy, borderline and broken forms to the two validators and compares the cleaned form,
 * or the problems by field. Each row of the table overrides a few fields of one form that passes,
 * so a problem reported for a field that the row leaves alone fails it too. The day is passed in,
 * so no result depends on the clock.
 */
import { expect, test } from 'vitest'
import { localPhone, validateAddPharmacyForm, validateSignupForm } from './signup-form.ts'

/**
 * The form below is registered for VAT on this very day, the latest that is allowed; 2026-03-02 in
 * the table is already refused.
 */
const TODAY = '2026-03-01'

const form = {
  businessName: ' Adom \u00a0 Health  Ltd ',
  pharmacyName: 'Adom Pharmacy',
  town: 'Kumasi',
  region: 'ashanti',
  area: ' ',
  phone: '(024) 123-45.67',
  ownerName: 'Ama Mensah',
  email: ' Ama@Adom.COM ',
  password: ' kumasi2026',
  pin: '4071',
  country: 'GH',
  vat: { tin: ' p 0012345678', registeredOn: TODAY },
  pharmacist: null,
}

test('a form as people type it is taken, with its texts made clean', () => {
  // Whatever isn't overridden here must come back as typed: the password keeps its leading space,
  // while a blank area becomes null and is no problem.
  expect(validateSignupForm(form, TODAY)).toEqual({
    ok: true,
    form: {
      ...form,
      businessName: 'Adom Health Ltd',
      area: null,
      phone: '+233241234567',
      email: 'ama@adom.com',
      vat: { tin: 'P0012345678', registeredOn: TODAY },
    },
  })
  expect(localPhone('+233241234567')).toBe('024 123 4567')
})

/**
 * Spreading replaces a nested object whole. Without this merge, a row that changes only the date
 * would lose the number and report it as required.
 */
const vat = (changed: object) => ({ vat: { ...form.vat, ...changed } })

// Lengths count after NFC: 60 times "e" with a combining accent is 120 code units as typed but 60
// composed, so it fits. A pill emoji takes two units, so 25 of them make 50, over the 48 for a
// pharmacy's name. The long email has 250 + 5 = 255 characters, one too many.
test.each<[changed: object, problems: object]>([
  [
    { businessName: 'a'.repeat(80), area: 'a'.repeat(60), pharmacyName: 'a'.repeat(48), town: 'e\u0301'.repeat(60) },
    {},
  ],
  [
    { businessName: 'a'.repeat(81), area: 'a'.repeat(61) },
    { businessName: 'tooLong', area: 'tooLong' },
  ],
  [
    { pharmacyName: '💊'.repeat(25), ownerName: 'a'.repeat(61) },
    { pharmacyName: 'tooLong', ownerName: 'tooLong' },
  ],
  [
    { town: 'Ku\tmasi', area: 'A\u202edum' },
    { town: 'invalidCharacters', area: 'invalidCharacters' },
  ],
  [
    { town: 7, area: 7, region: '' },
    { town: 'required', area: 'required', region: 'required' },
  ],
  [{ region: 'Ashanti' }, { region: 'unknownRegion' }],
  [{ phone: '+233 24 123 4567' }, {}],
  [{ phone: '0141234567' }, { phone: 'invalidPhone' }],
  [{ phone: ' ' }, { phone: 'required' }],
  [{ email: 'ama@adom' }, { email: 'invalidEmail' }],
  [{ email: `${'a'.repeat(250)}@b.co` }, { email: 'invalidEmail' }],
  [
    { password: 'a'.repeat(9), pin: '40711234' },
    { password: 'passwordTooShort', pin: 'invalidPin' },
  ],
  [
    { password: 'a'.repeat(129), pin: '1234' },
    { password: 'passwordTooLong', pin: 'weakPin' },
  ],
  [
    { pin: '４０７１', country: 'NG' },
    { pin: 'invalidPin', country: 'countryFixed' },
  ],
  [vat({ tin: 'gha-123456789-0', registeredOn: '2024-02-29' }), {}],
  [
    vat({ tin: 'GHA-12345678-0', registeredOn: '2025-02-29' }),
    { vatTin: 'invalidTin', vatRegisteredOn: 'invalidDate' },
  ],
  [vat({ registeredOn: '1899-12-31' }), { vatRegisteredOn: 'invalidDate' }],
  [vat({ registeredOn: '2026-03-02' }), { vatRegisteredOn: 'futureDate' }],
  [{ vat: 'yes' }, { vatTin: 'required', vatRegisteredOn: 'required' }],
  [{ pharmacist: { registrationNumber: 'a'.repeat(31) } }, { registrationNumber: 'tooLong' }],
])('a form with %j has the problems %j', (changed, problems) => {
  const checked = validateSignupForm({ ...form, ...changed }, TODAY)
  // A form that passes counts as one without problems, so limits that are just met can stand in
  // the same table.
  expect(checked.ok ? {} : checked.problems).toEqual(problems)
})

test('a form for another pharmacy says nothing of its owner', () => {
  const { pharmacyName, town, region, area, phone, vat, pharmacist } = form
  const typed = { pharmacyName, town, region, area, phone, vat, pharmacist }
  const checked = validateAddPharmacyForm(form, TODAY)
  // Arrays compare in order, so this pins the order of the keys as well as the absence of the
  // owner's fields.
  expect(checked.ok && Object.keys(checked.form)).toEqual(Object.keys(typed))
  // Null is read as a form without fields. Area, VAT and pharmacist may be left out, so they are
  // missing from the problems.
  expect(validateAddPharmacyForm(null, TODAY)).toEqual({
    ok: false,
    problems: { pharmacyName: 'required', town: 'required', region: 'required', phone: 'required' },
  })
})
