import { exchange, openStaffedPcs } from '@corvessa/testing'
import { expect, test } from 'vitest'
import type { PharmacySettings } from './setting-values.ts'

const openSettings = async () => {
  const [pc] = await openStaffedPcs('a')
  const { core } = pc
  const read = () => core.query({ type: 'pharmacySettings' })
  /** What the entry of the change holds; null when none was written. */
  const set = async (settings: Partial<PharmacySettings>) => {
    const before = (await core.query({ type: 'entries' })).length
    await core.execute({ type: 'setPharmacySettings', ...settings })
    const [entry] = (await core.query({ type: 'entries' })).slice(before)
    if (!entry) return null
    const { pharmacyId: _, by: __, seen: ___, ...set } = entry.payload as Record<string, unknown>
    return set
  }
  return { ...pc, read, set }
}

test('the expiry check is never due earlier than the list looks ahead', async () => {
  const { read, set } = await openSettings()
  expect(await read()).toMatchObject({ expiringSoonDays: 90, expiryCheckLeadDays: 60 })
  expect(await set({ expiringSoonDays: 30 })).toEqual({ expiringSoonDays: 30 })
  expect(await read()).toMatchObject({ expiringSoonDays: 30, expiryCheckLeadDays: 30 })
  expect(await set({ expiryCheckLeadDays: 30 })).toEqual({ expiryCheckLeadDays: 30 })
  expect(await set({ expiryCheckLeadDays: 30 })).toBeNull()

  await set({ expiringSoonDays: 90, expiryCheckLeadDays: 45 })
  await expect(set({ expiringSoonDays: 30 })).rejects.toThrow(
    "The Expiring soon window can't be shorter than the Expiry Check lead time (45 days): lower the lead time too.",
  )
  await expect(set({ expiryCheckLeadDays: 100 })).rejects.toThrow(
    "The Expiry Check lead time can't be longer than the Expiring soon window (90 days).",
  )
  expect(await set({ expiringSoonDays: 30, expiryCheckLeadDays: 20 })).toEqual({
    expiringSoonDays: 30,
    expiryCheckLeadDays: 20,
  })
})

test('a lead time and a window that PCs apart set against each other hold up no other setting', async () => {
  const [a, b] = await openStaffedPcs('a', 'b')
  await a.core.execute({ type: 'setPharmacySettings', expiryCheckLeadDays: 80 })
  await b.core.execute({ type: 'setPharmacySettings', expiringSoonDays: 30 })
  await exchange(a, b)
  await a.core.execute({ type: 'setPharmacySettings', pharmacyName: 'Mensah Pharmacy' })
  expect(await a.core.query({ type: 'pharmacySettings' })).toMatchObject({
    pharmacyName: 'Mensah Pharmacy',
    expiringSoonDays: 30,
    expiryCheckLeadDays: 30,
  })
})

test('who approves stock changes sets what stock is managed by, and nothing else', async () => {
  const { set, signIn } = await openSettings()
  await signIn('manager')
  expect(await set({ coverTargetDays: 21 })).toEqual({ coverTargetDays: 21 })
  await expect(set({ coverTargetDays: 7, pharmacyName: 'Mine' })).rejects.toThrow('Only an Owner can do that.')
  await signIn('storekeeper')
  await expect(set({ coverTargetDays: 7 })).rejects.toThrow('Only an Owner can do that.')
})

test('the Superintendent Pharmacist works here and holds a valid registration', async () => {
  const { core, clock, people, set } = await openSettings()
  const { staffMemberId } = people.seller
  const appoint = () => set({ superintendentPharmacistId: staffMemberId })
  const register = (expiry: string) =>
    core.execute({ type: 'setPharmacistRegistration', staffMemberId, number: 'PC 1', expiry })
  await expect(set({ superintendentPharmacistId: 'nobody' })).rejects.toThrow('No Staff Member nobody here.')
  await expect(appoint()).rejects.toThrow('Esi Owusu holds no Pharmacist Registration.')
  await register('2026-09-01')
  clock.now += 86_400_000
  await expect(appoint()).rejects.toThrow("Esi Owusu's Pharmacist Registration has expired.")
  await register('2026-09-02')
  expect(await appoint()).toEqual({ superintendentPharmacistId: staffMemberId })
  expect(await core.query({ type: 'pharmacists' })).toMatchObject([{ name: 'Esi Owusu', superintendent: true }])
  expect(await set({ superintendentPharmacistId: null })).toEqual({ superintendentPharmacistId: null })
})

test.each([
  [{ pharmacyName: '   ' }, { pharmacyName: null }],
  [{ pharmacyName: ` ${'n'.repeat(48)} ` }, { pharmacyName: 'n'.repeat(48) }],
  [{ pharmacyName: 'n'.repeat(49) }, "The Pharmacy's name prints on receipts: 48 characters at most."],
  [{ pharmacyPhone: 30 }, "The Pharmacy's phone number is text, or nothing."],
  [{ mainPc: 'the big one' }, "The Main PC is one of the Pharmacy's PCs, or none."],
  [{ expiringSoonDays: 1.5 }, 'Expiring soon looks 1 to 365 days ahead, in whole days.'],
  [{ expiryCheckLeadDays: 0 }, 'An Expiry Check falls due 1 to 365 days before expiry, in whole days.'],
  [{ coverTargetDays: '14' }, 'The Cover Target is 1 to 90 days, in whole days.'],
  [{ coverTargetDays: 91, receiptPrinting: 'never' }, 'A receipt prints when asked, or always.'],
])('%o', async (given, expected) => {
  const { set } = await openSettings()
  await set({ pharmacyName: 'Before' })
  // As it may come from a page.
  const change = set(given as Partial<PharmacySettings>)
  if (typeof expected === 'string') await expect(change).rejects.toThrow(expected)
  else expect(await change).toEqual(expected)
})
