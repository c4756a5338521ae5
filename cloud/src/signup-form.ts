/**
 * The two forms that an owner fills in on a new PC, and their rules. The page checks a form by them, and then sends it as
 * typed. The cloud names the problems that it finds in the same words. Nothing here needs Node.js.
 *
 * Lengths are in UTF-16 code units.
 */
import { ghanaCountryPack } from '@corvessa/country-pack-ghana'
import { isCalendarDate, isWeakPin, unsafeInName } from '@corvessa/domain-core/rules'

export interface AddPharmacyForm {
  pharmacyName: string
  town: string
  region: string
  /** What tells the pharmacy from another branch in its town. */
  area: string
  phone: string
  /** Null when the pharmacy isn't VAT-registered. */
  vat: { tin: string; registeredOn: string } | null
  /** Null when the owner is no pharmacist. */
  pharmacist: { registrationNumber: string } | null
}

export interface SignupForm extends AddPharmacyForm {
  businessName: string
  ownerName: string
  /** With the password, how the owner signs in to the cloud. */
  email: string
  password: string
  /** For the counter. */
  pin: string
  country: 'GH'
}

export type FormField =
  Exclude<keyof SignupForm, 'vat' | 'pharmacist'> | 'vatTin' | 'vatRegisteredOn' | 'registrationNumber'

export type FormProblem =
  | 'required'
  | 'tooLong'
  | 'invalidCharacters'
  | 'unknownRegion'
  | 'invalidPhone'
  | 'invalidEmail'
  | 'passwordTooShort'
  | 'passwordTooLong'
  | 'invalidPin'
  | 'weakPin'
  | 'countryFixed'
  | 'invalidTin'
  | 'invalidDate'
  | 'futureDate'

/** At most one problem a field. */
export type FormProblems = { [Field in FormField]?: FormProblem }

/** The form with its texts cleaned. */
export type CleanForm<Form> = Omit<Form, 'area'> & { area: string | null }

export type CheckedForm<Form> = { ok: true; form: CleanForm<Form> } | { ok: false; problems: FormProblems }

type Typed<Form> = { readonly [Field in keyof Form]?: unknown }

const typed = <Form>(value: unknown): Typed<Form> => (typeof value === 'object' && value !== null ? value : {})

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

/** `today` is the latest day on which the pharmacy can have been registered for VAT. */
export const validateSignupForm = (value: unknown, today: string): CheckedForm<SignupForm> => {
  const fields = typed<SignupForm>(value)
  const problems: FormProblems = {}
  const businessName = freeText(fields.businessName, 80, 'businessName', problems)
  const pharmacy = validatePharmacyFields(fields, today, problems)
  const ownerName = freeText(fields.ownerName, 60, 'ownerName', problems)
  const email = textOf(fields.email).trim().toLowerCase()
  const password = textOf(fields.password)
  const pin = textOf(fields.pin)
  note(problems, 'email', emailProblem(email))
  note(problems, 'password', passwordProblem(password))
  note(problems, 'pin', pinProblem(pin))
  note(problems, 'country', fields.country === 'GH' ? null : 'countryFixed')
  if (!pharmacy || hasAny(problems)) return { ok: false, problems }
  return { ok: true, form: { businessName, ...pharmacy, ownerName, email, password, pin, country: 'GH' } }
}

export const validateAddPharmacyForm = (value: unknown, today: string): CheckedForm<AddPharmacyForm> => {
  const problems: FormProblems = {}
  const form = validatePharmacyFields(typed(value), today, problems)
  return form && !hasAny(problems) ? { ok: true, form } : { ok: false, problems }
}

/** Adds what it finds to the problems. Gives the cleaned fields, or null without a phone number or a region. */
export const validatePharmacyFields = (
  fields: Typed<AddPharmacyForm>,
  today: string,
  problems: FormProblems,
): CleanForm<AddPharmacyForm> | null => {
  const pharmacyName = freeText(fields.pharmacyName, 48, 'pharmacyName', problems)
  const town = freeText(fields.town, 60, 'town', problems)
  const region = regionOf(fields.region, problems)
  const area = isLeftOut(fields.area) ? null : freeText(fields.area, 60, 'area', problems) || null
  const phone = internationalPhone(fields.phone)
  if (phone === null) problems.phone = textOf(fields.phone).trim() === '' ? 'required' : 'invalidPhone'
  const vat = fields.vat == null ? null : vatOf(typed(fields.vat), today, problems)
  const pharmacist = fields.pharmacist == null ? null : pharmacistOf(typed(fields.pharmacist), problems)
  return phone === null || region === null ? null : { pharmacyName, town, region, area, phone, vat, pharmacist }
}

const note = (problems: FormProblems, field: FormField, problem: FormProblem | null): void => {
  if (problem) problems[field] = problem
}

const hasAny = (problems: FormProblems): boolean => Object.keys(problems).length > 0

const freeText = (value: unknown, most: number, field: FormField, problems: FormProblems): string => {
  const written = textOf(value).normalize('NFC')
  if (unsafeInName(written)) {
    problems[field] = 'invalidCharacters'
    return ''
  }
  const text = written.trim().replace(/\s+/g, ' ')
  if (text === '') problems[field] = 'required'
  else if (text.length > most) problems[field] = 'tooLong'
  return text
}

const isLeftOut = (value: unknown): boolean => value == null || (typeof value === 'string' && value.trim() === '')

const regionOf = (value: unknown, problems: FormProblems): string | null => {
  const region = ghanaCountryPack.regions.find(({ key }) => key === value)
  if (region) return region.key
  problems.region = value == null || value === '' ? 'required' : 'unknownRegion'
  return null
}

const vatOf = (
  { tin, registeredOn }: Typed<{ tin: string; registeredOn: string }>,
  today: string,
  problems: FormProblems,
) => {
  const vat = { tin: textOf(tin).toUpperCase().replace(/\s/g, ''), registeredOn: textOf(registeredOn) }
  note(problems, 'vatTin', tinProblem(vat.tin))
  note(problems, 'vatRegisteredOn', dateProblem(vat.registeredOn, today))
  return vat
}

const pharmacistOf = ({ registrationNumber }: Typed<{ registrationNumber: string }>, problems: FormProblems) => ({
  registrationNumber: freeText(registrationNumber, 30, 'registrationNumber', problems),
})

/** A taxpayer's number, or that of a Ghana Card. */
const TIN = /^([PCGQV]\d{10}|GHA-\d{9}-\d)$/

const tinProblem = (tin: string): FormProblem | null => {
  if (tin === '') return 'required'
  return TIN.test(tin) ? null : 'invalidTin'
}

const dateProblem = (date: string, today: string): FormProblem | null => {
  if (date === '') return 'required'
  if (!isCalendarDate(date) || date < '1900') return 'invalidDate'
  return date > today ? 'futureDate' : null
}

const EMAIL = /^[^\s@]+@[^\s@.]+(\.[^\s@.]+)+$/

const emailProblem = (email: string): FormProblem | null => {
  if (email === '') return 'required'
  return email.length <= 254 && !unsafeInName(email) && EMAIL.test(email) ? null : 'invalidEmail'
}

const passwordProblem = ({ length }: string): FormProblem | null => {
  if (length === 0) return 'required'
  if (length < 10) return 'passwordTooShort'
  return length > 128 ? 'passwordTooLong' : null
}

const pinProblem = (pin: string): FormProblem | null => {
  if (pin === '') return 'required'
  if (!/^[0-9]{4,6}$/.test(pin)) return 'invalidPin'
  return isWeakPin(pin) ? 'weakPin' : null
}

/** A Ghana phone number as people type it, as "+233241234567"; null for what is none. */
export const internationalPhone = (value: unknown): string | null => {
  const [, digits] = /^(?:\+?233|0)([2-5]\d{8})$/.exec(textOf(value).replace(/[\s().-]/g, '')) ?? []
  return digits === undefined ? null : `+233${digits}`
}

/** "+233241234567" as people in Ghana write it: "024 123 4567". */
export const localPhone = (international: string): string =>
  international.replace(/^\+233(\d{2})(\d{3})(\d{4})$/, '0$1 $2 $3')
