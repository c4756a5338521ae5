/*
 * Checks against Ghana's rules which record a product calls for and whether a pharmacist is
 * needed, first for single products and then for the lines of a whole sale. The functions are
 * called directly, without a database or a PC.
 */
import { ghanaCountryPack } from '@corvessa/country-pack-ghana'
import { expect, test } from 'vitest'
import { dispensingNeeds, medicineAttributesOf, medicineRecordOf, needsPharmacist } from './medicine-rules.ts'

const rules = ghanaCountryPack.medicineRules

/**
 * What a row leaves out becomes a catalogue product without a class that isn't controlled.
 * `precursor` is true throughout, so the rows that expect null also show that it calls for no
 * record by itself.
 */
const attributesOf = (product: { kind?: string; medicineClass?: string; local?: true; controlled?: true }) =>
  medicineAttributesOf(ghanaCountryPack, {
    kind: product.kind,
    medicineClass: product.medicineClass ?? null,
    source: product.local ? 'local' : 'catalogue',
    controlled: product.controlled ?? false,
    precursor: true,
  })

// `toString` is a name that plain objects inherit, so a careless lookup by class would find
// something there.
test.each([
  ['a cosmetic, whatever is marked on it', { kind: 'cosmetic', medicineClass: 'A', controlled: true }, null, 'never'],
  ['controlled, over the counter', { medicineClass: 'C', controlled: true }, 'dispensing', 'always'],
  ['controlled, without a class, local', { local: true, controlled: true }, 'dispensing', 'always'],
  ['prescription only', { medicineClass: 'A' }, 'dispensing', 'ifRequired'],
  ['of a kind nobody knows: a medicine', { kind: 'potion', medicineClass: 'A' }, 'dispensing', 'ifRequired'],
  ['from the catalogue without a class', {}, 'dispensing', 'ifRequired'],
  ['pharmacy only', { medicineClass: 'B' }, 'signOff', 'never'],
  ['over the counter', { medicineClass: 'C' }, null, 'never'],
  ['local without a class', { local: true }, null, 'never'],
  ['of a class that the country does not know', { medicineClass: 'toString' }, null, 'never'],
] as const)('%s', (_what, product, record, pharmacist) => {
  const attributes = attributesOf(product)
  expect(medicineRecordOf(attributes, rules)).toBe(record)
  // `ifRequired` gives false here and true on the next line; `always` and `never` give the same
  // answer on both.
  expect(needsPharmacist(attributes, rules, false)).toBe(pharmacist === 'always')
  expect(needsPharmacist(attributes, rules, true)).toBe(pharmacist !== 'never')
})

test('a sale needs what its most demanding line needs', () => {
  const [a, b, c] = [
    attributesOf({ medicineClass: 'A' }),
    attributesOf({ medicineClass: 'B' }),
    attributesOf({ local: true }),
  ]
  expect(dispensingNeeds([], rules, true)).toEqual({ dispensing: false, pharmacist: false })
  // Class B calls for a sign-off, which counts neither as dispensing nor as a need for a
  // pharmacist.
  expect(dispensingNeeds([b, c], rules, true)).toEqual({ dispensing: false, pharmacist: false })
  // The class A line stands in the middle, so neither the first nor the last line alone decides.
  expect(dispensingNeeds([c, a, b], rules, false)).toEqual({ dispensing: true, pharmacist: false })
  expect(dispensingNeeds([c, a, b], rules, true)).toEqual({ dispensing: true, pharmacist: true })
})
