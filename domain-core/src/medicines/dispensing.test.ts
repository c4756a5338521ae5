/*
 * Sells medicines on two simulated PCs and checks which records, entries and exceptions come out.
 * `openCounters` prepares the shared stock, registrations and tills, and gives each PC a `sold`
 * and an `authorise` helper that the tests drive. The two tables cover sales that go through and
 * sales that are refused; the tests after them follow PINs, permissions, exchange between PCs and
 * the register's search. Each test opens its own counters, so nothing carries over from one to the
 * next. Where both PCs matter, `exchange` must run before one can know what the other wrote.
 */
import { ghanaCountryPack as countryPack, type MasterCatalogueCopy } from '@corvessa/country-pack-ghana'
import { exchange, OPENING_TIME, openStaffedPcs, openTill, type StaffedPc, sell, type Who } from '@corvessa/testing'
import { expect, test } from 'vitest'
import type { Sale } from '../selling/sales/sales.ts'
import type { DispensingRequest } from './dispensing-at-sale.ts'
import { readSpans } from './medicine-flags.ts'

/**
 * The keys serve as product ids and names too. The cosmetic has every mark that would call for a
 * record, so that a sale without one shows that its kind takes it out of the rules.
 */
const MEDICINES = {
  A: { medicineClass: 'A' },
  B: { medicineClass: 'B' },
  C: { medicineClass: 'C' },
  unclassed: {},
  controlled: { medicineClass: 'C', controlled: true },
  precursor: { medicineClass: 'C', precursor: true },
  cosmetic: { medicineClass: 'A', controlled: true, precursor: true, kind: 'cosmetic' },
}

type Medicine = keyof typeof MEDICINES

/**
 * The marks are spread last, so they replace the defaults: a product without marks keeps a null
 * class and both flags false.
 */
const catalogue: MasterCatalogueCopy = {
  version: 'one',
  products: Object.entries(MEDICINES).map(([name, marks]) => ({
    productId: name,
    name,
    strength: '5mg',
    form: null,
    baseUnit: 'tablet',
    barcodes: [],
    taxCategory: null,
    packLevels: [{ name: 'strip', baseUnits: 10 }],
    medicineClass: null,
    controlled: false,
    precursor: false,
    ...marks,
  })),
}

/** Two PCs that sell each of the medicines, where the owner is pharmacist PC 1 and the manager PC 2. */
const openCounters = async () => {
  const pcs = await openStaffedPcs('a', 'b')
  const [{ core, people }] = pcs
  // Each PC loads the catalogue itself, whereas the stock items and registrations below are
  // written on the first PC only.
  for (const pc of pcs) await pc.core.loadMasterCatalogue(catalogue)
  const items = new Map<string, string>()
  for (const productId of Object.keys(MEDICINES)) {
    const prices = [{ packLevel: 'strip', price: 500 }]
    items.set(productId, (await core.execute({ type: 'addStockItem', productId, prices })).stockItemId)
  }
  // Only these two get a registration. The seller has none, so a pharmacist on a sale is never the
  // one who sells it, unless a test signs in somebody else.
  for (const [who, number] of [
    ['owner', 'PC 1'],
    ['manager', 'PC 2'],
  ] as const) {
    const { staffMemberId } = people[who]
    await core.execute({ type: 'setPharmacistRegistration', staffMemberId, number })
  }
  // Brings the stock items and registrations to the second PC, which must have them before its
  // counter can sell or stamp anything.
  await exchange(...pcs)
  const openCounter = async (pc: StaffedPc) => {
    await openTill(pc)
    await pc.signIn('seller')
    // Each medicine becomes one line, in the order given, of two strips or 20 tablets. The tests
    // rely on that order when they read the stamps.
    const sold = async (medicines: readonly Medicine[], dispensing?: DispensingRequest | null) => {
      const lines = medicines.map(name => ({ stockItemId: items.get(name)!, packLevel: 'strip', quantity: 2 }))
      return sell(pc, lines, { dispensing: dispensing ?? null })
    }
    // A refused PIN comes back as an outcome, so it is thrown here; otherwise a test would go on
    // without an authorisation and fail somewhere less clear.
    const authorise = async (who: Who = 'manager') => {
      const { staffMemberId: pharmacistId, pin } = people[who]
      const answer = await pc.core.execute({ type: 'authoriseDispensing', pharmacistId, pin })
      if (answer.outcome !== 'authorised') throw new Error(answer.outcome)
      return answer.authorisationId
    }
    return { ...pc, sold, authorise }
  }
  return [await openCounter(pcs[0]), await openCounter(pcs[1])] as const
}

type Counter = Awaited<ReturnType<typeof openCounters>>[number]

const ownerOnDuty = ({ core, people }: Counter) => core.execute({ type: 'goOnDuty', ...people.owner })

/** The lines of the newest sale, and the entries after it, without its payments. */
const newestSale = async ({ core }: Counter) => {
  // Entries are in the order of the log, so what the sale brought about stands after it. Payments
  // are left out because every sale has them and they say nothing about medicines.
  const entries = await core.query({ type: 'entries' })
  const at = entries.findLastIndex(({ type }) => type === 'sale')
  const { lines } = entries[at]!.payload as Sale
  return { lines, others: entries.slice(at + 1).filter(({ type }) => type !== 'salePayment') }
}

/**
 * Names a new patient, so each sale that goes through with it also writes a `patientAdded` entry.
 */
const prescription: DispensingRequest = { newPatient: { name: 'Adwoa Sarpong' }, prescriber: 'Dr Ofori' }
const none: DispensingRequest = { noPrescription: true }

/**
 * Expected are the pharmacist of each line that needs a record, how the record was authorised, and the sale's other entries.
 */
test.each<[Medicine[], DispensingRequest | null, { onDuty?: boolean; pin?: boolean }, string]>([
  [['C', 'cosmetic'], null, {}, '- -'],
  [['precursor'], null, {}, '- precursorSold'],
  [['B'], null, { onDuty: true }, 'PC 1'],
  [['B'], null, {}, 'nobody noPharmacistOnDuty'],
  [['A', 'unclassed'], prescription, { onDuty: true }, 'PC 1 PC 1 patientAdded onDuty'],
  [['A'], prescription, {}, 'nobody patientAdded null noPharmacistOnDuty'],
  [['A', 'B'], prescription, { pin: true, onDuty: true }, 'PC 2 PC 1 patientAdded pin'],
  [['A', 'B'], prescription, { pin: true }, 'PC 2 nobody patientAdded pin noPharmacistOnDuty'],
  [['controlled'], prescription, { pin: true }, 'PC 2 patientAdded pin'],
  [['A', 'C'], none, { onDuty: true }, 'PC 1 - onDuty noPrescriptionDay'],
  [['A'], { ...none, patientName: 'Kojo' }, {}, 'nobody null noPharmacistOnDuty noPrescriptionDay'],
])('%j with %j, and %j: %s', async (medicines, request, { pin = false, onDuty = false }, expected) => {
  const [counter] = await openCounters()
  if (onDuty) await ownerOnDuty(counter)
  // Asked for while the seller is signed in, as the authorisation holds only for the person who
  // was signed in when it was given.
  const vouched = pin ? { authorisationId: await counter.authorise() } : {}
  // A null request stays null, so the rows without one test a sale that says nothing about
  // dispensing.
  await counter.sold(medicines, request && { ...request, ...vouched })
  const { lines, others } = await newestSale(counter)
  // A dash means that the line needed no record, and "nobody" that it needed one but had no
  // pharmacist. With a PIN and the owner on duty, A and B give "PC 2 PC 1": the PIN covers the
  // Class A line, and the one on duty the Class B line.
  const stamps = lines.map(({ medicine }) =>
    medicine?.record ? (medicine.pharmacist?.registrationNumber ?? 'nobody') : '-',
  )
  // A dispensing entry is shown by how it was authorised, so one without a pharmacist reads
  // "null". Other entries show their type.
  const written = others.map(({ type, payload }) =>
    type === 'dispensing' ? String((payload as { authorisedBy: unknown }).authorisedBy) : type,
  )
  // Stamps come first, then entries. A and C without a prescription, with the owner on duty, give
  // "PC 1 -" and then "onDuty noPrescriptionDay".
  expect([...stamps, ...written].join(' ')).toBe(expected)
})

// Requests are typed as plain objects so that malformed ones, such as a prescriber that is a
// number, can be passed in. The reference of 41 characters is one over the limit.
test.each<[Medicine, object | null, string]>([
  ['B', none, 'No line of this Sale needs a Dispensing record.'],
  ['A', null, 'Who is this medicine for? Its Dispensing record needs the prescription, or No prescription.'],
  ['A', { prescriber: 5 }, 'A prescriber is text.'],
  ['A', { prescriptionReference: '1'.repeat(41) }, 'A prescription number is at most 40 characters.'],
  ['controlled', none, 'Controlled medicines need a prescription: a patient and a prescriber.'],
  ['A', { ...none, prescriber: 'Dr' }, 'With no prescription there is no prescriber or prescription number.'],
  ['A', { ...prescription, patientId: 'p' }, 'Pick a Patient or add a new one, not both.'],
  ['A', { patientId: 'p' }, 'No Patient p here.'],
  ['A', { newPatient: 'Kojo' }, 'A Patient needs a name.'],
  [
    'A',
    { ...prescription, patientName: 'K' },
    'A name alone is only for No prescription; a prescription names a Patient.',
  ],
  ['A', { prescriber: 'Dr', noPrescription: 'true' }, 'Who is this medicine for? A prescription names the patient.'],
  ['A', { ...prescription, prescriber: '  ' }, 'Which doctor or clinic wrote the prescription?'],
  ['controlled', prescription, 'A pharmacist must enter their PIN for this Sale.'],
  ['A', { ...prescription, authorisationId: 'never given' }, 'A pharmacist must enter their PIN for this Sale.'],
])('%s with %j is refused, and leaves nothing', async (medicine, request, sentence) => {
  // The C line could be sold by itself, so the refusal has to stop the whole sale and not just the
  // line at fault.
  const [{ core, sold }] = await openCounters()
  // Taken after the setup. Equal heads afterwards mean that no entry was written, not even the new
  // patient's.
  const before = await core.log.heads()
  await expect(sold(['C', medicine], request)).rejects.toThrow(sentence)
  expect(await core.log.heads()).toEqual(before)
})

test("a pharmacist's PIN serves one sale, of the one person it was given to, and outlives one that fails", async () => {
  const [counter] = await openCounters()
  const { core, sold, authorise, people } = counter
  const needsPin = 'A pharmacist must enter their PIN for this Sale.'
  const request = { ...prescription, authorisationId: await authorise() }
  // Fails on the empty prescriber, and must leave the authorisation unused: the next sale needs
  // the same one.
  await expect(sold(['controlled'], { ...request, prescriber: '' })).rejects.toThrow('Which doctor')
  // Both start before either has finished, so this shows that two sales at once can't share a PIN.
  // The later attempt shows that it stays used.
  const both = await Promise.allSettled([sold(['controlled'], request), sold(['controlled'], request)])
  expect(both.map(({ status }) => status)).toEqual(['fulfilled', 'rejected'])
  await expect(sold(['controlled'], request)).rejects.toThrow(needsPin)

  // Given while the seller was signed in, so it is of no use to the owner, who signs in next.
  const another = { ...prescription, authorisationId: await authorise() }
  await counter.signIn('owner')
  await expect(sold(['A'], another)).rejects.toThrow(needsPin)
  const last = { ...prescription, authorisationId: await authorise() }
  const { staffMemberId } = people.manager
  const register = (number: string, expiry: string | null) =>
    core.execute({ type: 'setPharmacistRegistration', staffMemberId, number, expiry })
  await register('PC 2', '2026-08-31')
  // The registration is checked again at the sale, although it was in order when the PIN was
  // entered. This refusal does not use up the authorisation either.
  await expect(sold(['A'], last)).rejects.toThrow("expired on 2026-08-31, so they can't authorise.")
  await register('PC 3', null)
  await sold(['A'], last)
  const { lines } = await newestSale(counter)
  // The stamp has the number at the time of the sale, PC 3, and not PC 2, which held when the PIN
  // was entered.
  expect(lines[0]!.medicine!.pharmacist).toEqual({ staffMemberId, registrationNumber: 'PC 3' })
})

test('where Class A takes a pharmacist, being on duty is not enough; and who may not add patients picks one', async () => {
  const [counter] = await openCounters()
  const { core, people, sold, authorise } = counter
  // Puts a pharmacist on duty, so the refusals below can't come from nobody being there.
  await ownerOnDuty(counter)
  await counter.signIn('owner')
  await core.execute({ type: 'setPharmacySettings', requirePharmacistForClassA: true })
  const { patientId } = await core.execute({ type: 'addPatient', name: 'Kojo Antwi' })
  // The new role takes the place of the seller's roles and allows selling only, which is why
  // adding a patient fails further down. The owner makes these changes, and the seller signs in
  // again after them.
  const { roleId } = await core.execute({ type: 'defineRole', name: 'Cashier', permissions: ['sell'] })
  await core.execute({ type: 'setStaffRoles', staffMemberId: people.seller.staffMemberId, roleIds: [roleId] })
  await counter.signIn('seller')
  await expect(sold(['A'], none)).rejects.toThrow('This Pharmacy requires a pharmacist and a prescription for Class A')
  await expect(sold(['A'], { patientId, prescriber: 'Dr' })).rejects.toThrow('must enter their PIN for this Sale.')
  const authorisationId = await authorise()
  // Refused for the missing permission, not for the PIN, so the same authorisation still works for
  // the sale that picks the existing patient.
  const adding = sold(['A'], { ...prescription, authorisationId })
  await expect(adding).rejects.toThrow("You don't have permission to add a Patient")
  expect(await sold(['A'], { patientId, prescriber: 'Dr Ofori', authorisationId })).toMatchObject({
    dispensing: { patientId, patientName: 'Kojo Antwi', pharmacistName: 'Kofi Boateng' },
  })
})

test('a stretch without a pharmacist and a day without prescriptions are one exception each, on however many PCs', async () => {
  const [a, b] = await openCounters()
  // Both PCs sell before they exchange anything, so each raises its exceptions without knowing of
  // the other's. The sales are one and two minutes after opening on either clock.
  for (const { clock, sold } of [b, a]) {
    clock.now += 60_000
    await sold(['A', 'B', 'C'], none)
    clock.now += 60_000
    await sold(['A'], none)
  }
  await exchange(a, b)
  for (const { db } of [a, b]) {
    const raised = await db
      .selectFrom('exceptions')
      .select(['entry_id as entryId', 'kind', 'span_key as spanKey'])
      .where('category', '=', 'medicines')
      .orderBy('kind')
      .execute()
    // Each PC had raised both kinds, yet after the exchange one of each is left, on both PCs.
    expect(raised.map(({ kind }) => kind)).toEqual(['noPharmacistOnDuty', 'noPrescriptionDay'])
    const spans = await readSpans(db, countryPack.timeZone, raised)
    // Four sales in all, two from each PC. Without a pharmacist, A and B and then A lack one, so 3
    // lines on each PC make 6. Only the Class A lines count as lacking a prescription, 2 on each
    // PC, which makes 4; C counts in neither.
    const reached = { from: OPENING_TIME + 60_000, to: OPENING_TIME + 120_000, sales: 4 }
    expect([...spans.values()]).toEqual([
      { ...reached, lines: 6 },
      { ...reached, lines: 4 },
    ])
  }
})

test('each stretch is told of by itself, also after a PC that is a year ahead had someone on duty', async () => {
  const [a, b] = await openCounters()
  // A clock that runs a year ahead gives this PC's duty entries a later time than anything the
  // other one writes.
  b.clock.now += 365 * 86_400_000
  // The PC that is ahead goes first, so its duty is already known to the other one at both of its
  // sales. Each of those sales follows a duty that has just ended, and so falls in a stretch of
  // its own.
  for (const counter of [b, a, a]) {
    await ownerOnDuty(counter)
    await counter.core.execute({ type: 'goOffDuty' })
    await exchange(a, b)
    if (counter === a) await a.sold(['B'])
  }
  const entries = await a.core.query({ type: 'entries' })
  // If the latest time on duty decided the stretch, the year ahead would win both times and the
  // two sales would share one entry.
  expect(entries.filter(({ type }) => type === 'noPharmacistOnDuty')).toHaveLength(2)
})

test('the register tells what was dispensed, and finds it by its words and by the names of today', async () => {
  const [counter] = await openCounters()
  const { core, sold } = counter
  const { dispensing } = await sold(['A'], { ...prescription, prescriptionReference: 'RX/7' })
  await sold(['A'], { noPrescription: true, patientName: 'Kojo' })
  // Changes the patient after the sale; the record keeps the name it was made with.
  await core.execute({ type: 'changePatient', patientId: dispensing!.patientId!, name: 'Adwoa Antwi' })
  await counter.signIn('owner')
  // Returns the names as recorded, so a match through the present name still shows the old one.
  const found = async (text: string) => {
    const { rows } = await core.query({ type: 'dispensingRecords', text })
    return rows.map(({ patientName }) => patientName)
  }
  expect(await found('')).toEqual(['Kojo', 'Adwoa Sarpong'])
  // The first text matches only the present name, in any case of letters. The second needs two
  // word starts in different fields, and the third finds RX/7 because the slash parts it into two
  // words.
  for (const text of ['ANTWI', 'sarp ofori', 'rx 7']) expect(await found(text)).toEqual(['Adwoa Sarpong'])
  expect(await found('ntwi')).toEqual([])
  await sold(['A'], { ...prescription, prescriber: 'Dr Addo' })
  await sold(['A'], { ...prescription, prescriber: ' Dr  Ofori' })
  // The extra blanks are tidied before the name is counted, so both spellings are one prescriber
  // with 2 records, ahead of the other with 1. The sale without a prescription adds none.
  expect(await core.query({ type: 'prescribers', limit: 20 })).toEqual(['Dr Ofori', 'Dr Addo'])
})
