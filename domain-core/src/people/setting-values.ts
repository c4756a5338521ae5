import { isWholeNumber, trimmedOrNull, type Unchecked, unchecked } from '../vocabulary/checks.ts'
import {
  COVER_TARGET_DEFAULT_DAYS,
  COVER_TARGET_MAX_DAYS,
  EXPIRING_SOON_DEFAULT_DAYS,
  EXPIRING_SOON_MAX_DAYS,
  EXPIRY_CHECK_LEAD_DEFAULT_DAYS,
  EXPIRY_CHECK_LEAD_MAX_DAYS,
  isOneOf,
} from '../vocabulary/lists.ts'
import { DomainError, refuse } from '../vocabulary/refusal.ts'

/** The settings of a pharmacy: the allowed values of each, and the one that it has at first. */
const PAYMENT_LAYOUTS = ['drawer', 'inline'] as const
const RECEIPT_PRINTINGS = ['asked', 'always'] as const

/** The longest name that fits at the top of a receipt. */
export const PHARMACY_NAME_MAX = 48
export const PHARMACY_ADDRESS_MAX = 122
export const PHARMACY_PHONE_MAX = 32

export interface PharmacySettings {
  /** A till is handed over when somebody else than its opener signs in. */
  splitTillAtHandover: boolean
  paymentLayout: (typeof PAYMENT_LAYOUTS)[number]
  expiringSoonDays: number
  /** How long before a batch expires it is to be looked at; never longer than the days above. */
  expiryCheckLeadDays: number
  /** For how many days the stock on the shelf should last. */
  coverTargetDays: number
  requirePharmacistForClassA: boolean
  superintendentPharmacistId: string | null
  receiptPrinting: (typeof RECEIPT_PRINTINGS)[number]
  pharmacyName: string | null
  pharmacyAddress: string | null
  pharmacyPhone: string | null
  /** The PC that is the others' hub whenever it is on. */
  mainPc: string | null
}

export type SettingName = keyof PharmacySettings

export const DEFAULT_PHARMACY_SETTINGS: Readonly<PharmacySettings> = {
  splitTillAtHandover: false,
  paymentLayout: 'drawer',
  expiringSoonDays: EXPIRING_SOON_DEFAULT_DAYS,
  expiryCheckLeadDays: Math.min(EXPIRY_CHECK_LEAD_DEFAULT_DAYS, EXPIRING_SOON_DEFAULT_DAYS),
  coverTargetDays: COVER_TARGET_DEFAULT_DAYS,
  requirePharmacistForClassA: false,
  superintendentPharmacistId: null,
  receiptPrinting: 'asked',
  pharmacyName: null,
  pharmacyAddress: null,
  pharmacyPhone: null,
  mainPc: null,
}

const NAMES = Object.keys(DEFAULT_PHARMACY_SETTINGS) as SettingName[]

/** The names of the settings that are there, in their order. */
export const settingNames = (settings: Partial<PharmacySettings>): SettingName[] =>
  NAMES.filter(name => settings[name] !== undefined)

/** Settings that people who approve stock changes may change too. */
const MANAGER_SETTINGS = ['expiringSoonDays', 'expiryCheckLeadDays', 'coverTargetDays'] as const

export const isManagerSetting = (name: string): boolean => isOneOf(MANAGER_SETTINGS, name)

const PC_ID = /^[A-Za-z0-9_-]{1,64}$/

const invalid = (sentence: string): never => refuse('invalidSetting', sentence)

/** One of the pharmacy's details as it was typed. `notText` is the refusal of a value that is neither text nor null. */
export const receiptText = (value: unknown, what: string, most: number, notText: string): string | null => {
  if (value !== null && typeof value !== 'string') return invalid(notText)
  const text = trimmedOrNull(value)
  return text !== null && text.length > most
    ? invalid(`The Pharmacy's ${what} prints on receipts: ${most} characters at most.`)
    : text
}

const orNothing = (what: string) => `The Pharmacy's ${what} is text, or nothing.`

const wholeDays = (most: number, sentence: string) => (value: unknown) =>
  isWholeNumber(value, 1) && value <= most ? value : invalid(sentence)

const onOrOff = (sentence: string) => (value: unknown) => (typeof value === 'boolean' ? value : invalid(sentence))

/** The checks in their order: a refusal names the first setting that is invalid. */
const CHECKS: { readonly [Name in SettingName]: (value: unknown) => PharmacySettings[Name] } = {
  mainPc: value =>
    value === null || (typeof value === 'string' && PC_ID.test(value))
      ? value
      : invalid("The Main PC is one of the Pharmacy's PCs, or none."),
  receiptPrinting: value =>
    isOneOf(RECEIPT_PRINTINGS, value) ? value : invalid('A receipt prints when asked, or always.'),
  pharmacyName: value => receiptText(value, 'name', PHARMACY_NAME_MAX, orNothing('name')),
  pharmacyAddress: value => receiptText(value, 'address', PHARMACY_ADDRESS_MAX, orNothing('address')),
  pharmacyPhone: value => receiptText(value, 'phone number', PHARMACY_PHONE_MAX, orNothing('phone number')),
  requirePharmacistForClassA: onOrOff('Requiring a pharmacist for Class A is on or off.'),
  superintendentPharmacistId: value =>
    value === null || typeof value === 'string'
      ? value
      : invalid('The Superintendent Pharmacist is a Staff Member, or nobody.'),
  splitTillAtHandover: onOrOff('Splitting Till Sessions at handovers is on or off.'),
  paymentLayout: value =>
    isOneOf(PAYMENT_LAYOUTS, value) ? value : invalid('The payment step is a drawer or inline.'),
  expiringSoonDays: wholeDays(EXPIRING_SOON_MAX_DAYS, 'Expiring soon looks 1 to 365 days ahead, in whole days.'),
  expiryCheckLeadDays: wholeDays(
    EXPIRY_CHECK_LEAD_MAX_DAYS,
    'An Expiry Check falls due 1 to 365 days before expiry, in whole days.',
  ),
  coverTargetDays: wholeDays(COVER_TARGET_MAX_DAYS, 'The Cover Target is 1 to 90 days, in whole days.'),
}

/** Checks the settings in a command, and answers them as they are kept. */
export const checkSettings = (command: Partial<PharmacySettings>): Partial<PharmacySettings> => {
  const given: Unchecked<PharmacySettings> = unchecked(command)
  const present = Object.entries(CHECKS).filter(([name]) => given[name as SettingName] !== undefined)
  return Object.fromEntries(present.map(([name, check]) => [name, check(given[name as SettingName])]))
}

/**
 * A setting as it was stored; empty when there is no such setting, or when its value is invalid, as another PC may have set
 * it.
 */
export const storedSetting = (name: string, value: unknown): Partial<PharmacySettings> => {
  try {
    return checkSettings({ [name]: value })
  } catch (error) {
    if (error instanceof DomainError) return {}
    throw error
  }
}
