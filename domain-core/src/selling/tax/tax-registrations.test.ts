/*
 * Checks on simulated PCs with clocks the tests can move how a tax registration is set, which one
 * stands, and which sales it makes taxed. Most tests set registrations through the command and
 * read back the standing one. `chargedOn` then asks about chosen days, both in memory and by the
 * SQL condition, and fails if the two disagree. The last two tests move one PC's clock a year
 * ahead before the entries are exchanged, so that order by position and order of making differ.
 */
import { bring, exchange, openStaffedPcs, openTill, type StaffedPc, sell, stockShelves } from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'
import { chargedAt, chargedWhere, readRegistrations } from './tax-registrations.ts'

/**
 * Accra keeps UTC, so `Date.parse` of a bare date is exactly the start of that day here.
 */
const ZONE = 'Africa/Accra'
const DAY_MS = 86_400_000

let a: StaffedPc
let b: StaffedPc

beforeEach(async () => {
  ;[a, b] = await openStaffedPcs('a', 'b')
  // Vitest runs the returned function after each test, which closes both PCs.
  return () => Promise.all([a.close(), b.close()])
})

const set = ({ core }: StaffedPc, tin: string | null, from = '2026-01-01') =>
  core.execute({ type: 'setTaxRegistration', vatRegistered: tin !== null, from, tin })
const standing = ({ core }: StaffedPc) => core.query({ type: 'taxRegistration' })

test('an owner says whether the pharmacy charges tax, and saying it again records nothing', async () => {
  expect(await standing(a)).toBe(null)
  await set(a, ' c000-123 4 ')
  const entries = (await a.core.query({ type: 'entries' })).length
  // The command compares the tidied TIN, without spaces and in capitals, so this equals the
  // standing registration and adds no entry.
  await set(a, 'C000-1234')
  expect(await a.core.query({ type: 'entries' })).toHaveLength(entries)
  expect(await standing(a)).toEqual({
    tin: 'C000-1234',
    vatRegistered: true,
    from: '2026-01-01',
    setAt: a.clock.now,
    byName: 'Ama Mensah',
  })
  await a.signIn('manager')
  await expect(set(a, null)).rejects.toThrow('Only an Owner can do that.')
})

test.each([
  [{ vatRegistered: 1 }, 'Say whether the Pharmacy is VAT-registered.'],
  [{ from: '2026-02-30' }, 'The day it holds from is a calendar date, written YYYY-MM-DD.'],
  [{ tin: '-1' }, 'A TIN is letters, digits and dashes, up to 20 characters.'],
  [{ tin: '1'.repeat(21) }, 'A TIN is letters, digits and dashes, up to 20 characters.'],
  [{ tin: 5 }, 'A TIN is letters, digits and dashes, up to 20 characters.'],
  [{ tin: ' ' }, 'A VAT-registered Pharmacy needs its TIN.'],
])('a registration with %j is refused', async (wrong, sentence) => {
  const registration = { vatRegistered: true, from: '2026-01-01', tin: 'C1', ...wrong } as {
    vatRegistered: boolean
    from: string
  }
  await expect(a.core.execute({ type: 'setTaxRegistration', ...registration })).rejects.toThrow(sentence)
})

/**
 * Answers the TIN under which a sale made on each of the days is charged tax; null for none. The condition for lists must
 * agree.
 */
const chargedOn = async ({ db, core }: StaffedPc, days: readonly string[]) => {
  // '~' sorts after digits and letters, so these sales come after every registration and only the
  // day decides.
  const registrations = await readRegistrations(db, core.device.pharmacyId)
  const rows = days.map(day => ({ position: '~', time: Date.parse(day) }))
  const read = rows.map(({ position, time }) => chargedAt(registrations, position, time, ZONE)?.tin ?? null)
  for (const [place, { position, time }] of rows.entries()) {
    // A one-row table stands in for a sale, so the condition runs in the database itself.
    const row = db.selectNoFrom(eb => [eb.val(position).as('position'), eb.val(time).as('time')]).as('row')
    const condition = chargedWhere(db, registrations, { position: 'row.position', time: 'row.time' }, ZONE)
    const found = await db.selectFrom(row).selectAll().where(condition).execute()
    expect(found.length === 1, days[place]).toBe(read[place] !== null)
  }
  return read
}

test('a registration holds from its day on, and leaves the earlier one in force until then', async () => {
  expect(await chargedOn(a, ['2026-01-01'])).toEqual([null])
  await set(a, 'C1', '2026-01-01')
  await set(a, null, '2026-03-01')
  // The first null is a day before any registration holds; the last is the unregistered one taking
  // over on its own day.
  expect(await chargedOn(a, ['2025-12-31', '2026-01-01', '2026-02-28', '2026-03-01'])).toEqual([null, 'C1', 'C1', null])
  const [first] = await readRegistrations(a.db, a.core.device.pharmacyId)
  // February lies within C1's days, but a sale at the registration's own position isn't after it,
  // so it isn't charged.
  expect(chargedAt([first!], first!.position, Date.parse('2026-02-01'), ZONE)).toBe(null)
})

test('a registration from a PC whose clock was a year ahead reaches the sales of now once an owner says it again', async () => {
  b.clock.now += 365 * DAY_MS
  await set(b, 'C2')
  await exchange(a, b)
  const [soap] = await stockShelves(a, ['Soap'])
  await openTill(a)
  const taxed = async () => {
    const { saleId } = await sell(a, [{ ...soap, quantity: 1 }])
    return (await a.core.query({ type: 'saleReceipt', saleId })).tax?.tin ?? null
  }
  expect(await taxed()).toBe(null)
  await set(a, 'C2')
  expect(await taxed()).toBe('C2')
  const entries = (await a.core.query({ type: 'entries' })).length
  // The standing registration is now the one made on `a`, no longer ahead of the clock, so
  // repeating it records nothing.
  await set(a, 'C2')
  expect(await a.core.query({ type: 'entries' })).toHaveLength(entries)
})

test('what an owner sets stands, also over what came from a PC whose clock was a year ahead', async () => {
  b.clock.now += 365 * DAY_MS
  await set(b, 'C2')
  await exchange(a, b)
  await set(a, 'C1')
  await set(a, 'C3')
  // By position C2 would come last, but C1 replaced it and C3 came after C1, so the order is C2,
  // C1, C3.
  expect((await standing(a))?.tin).toBe('C3')
  expect(await chargedOn(a, ['2026-06-01'])).toEqual(['C3'])
  await bring(a, b)
  expect((await standing(b))?.tin).toBe('C3')
  await b.core.rebuildProjections()
  expect((await standing(b))?.tin).toBe('C3')
})
