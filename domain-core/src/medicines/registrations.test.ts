import { openStaffedPcs } from '@corvessa/testing'
import { expect, test } from 'vitest'

const openRegister = async () => {
  const [pc] = await openStaffedPcs('a')
  const { core, people } = pc
  const register = (who: keyof typeof people, number: string | null, expiry?: string) => {
    const { staffMemberId } = people[who]
    return core.execute({ type: 'setPharmacistRegistration', staffMemberId, number, ...(expiry ? { expiry } : {}) })
  }
  return { ...pc, register, pharmacists: () => core.query({ type: 'pharmacists' }) }
}

test.each([
  ['2026-09-01', 'expiring', 0],
  ['2026-10-01', 'expiring', 30],
  ['2026-10-02', 'valid', 31],
  ['2026-08-31', 'expired', -1],
  [undefined, 'valid', null],
])('a registration until %s is %s', async (expiry, state, daysLeft) => {
  const { core, people, signIn, register, pharmacists } = await openRegister()
  await register('seller', ' PC   12 ', expiry)
  expect(await pharmacists()).toEqual([
    {
      staffMemberId: people.seller.staffMemberId,
      name: 'Esi Owusu',
      registration: { number: 'PC 12', expiry: expiry ?? null, state, daysLeft },
      lockedUntil: null,
      superintendent: false,
      onDuty: false,
      mustChangePin: false,
    },
  ])
  await signIn('seller')
  expect(await core.query({ type: 'session' })).toMatchObject({ readsDispensing: state !== 'expired' })
})

test('a number is held by one person, until it is cleared or they are gone', async () => {
  const { core, people, register, pharmacists } = await openRegister()
  await register('seller', 'pc 12', '2027-01-01')
  const entries = (await core.query({ type: 'entries' })).length
  await register('seller', 'pc 12', '2027-01-01')
  expect(await core.query({ type: 'entries' })).toHaveLength(entries)

  await expect(register('manager', 'PC 12')).rejects.toThrow('Esi Owusu already holds registration PC 12.')
  await register('seller', null)
  expect(await pharmacists()).toEqual([])
  await register('manager', 'PC 12')
  await core.execute({ type: 'removeStaffMember', staffMemberId: people.manager.staffMemberId })
  await register('seller', 'PC 12')
  expect(await pharmacists()).toMatchObject([{ name: 'Esi Owusu' }])
})

test.each([
  [{ number: ' ' }, 'A Pharmacist Registration needs its number (or clear it).'],
  [{ number: undefined }, 'A Pharmacist Registration needs its number (or clear it).'],
  [{ number: '1'.repeat(31) }, 'A registration number is at most 30 characters.'],
  [{ number: '1', expiry: '2027-02-30' }, 'An expiry is a real date, written YYYY-MM-DD.'],
  [{ number: '1', staffMemberId: 'nobody' }, 'No Staff Member nobody here.'],
])('%o is refused', async (wrong, sentence) => {
  const { core, people } = await openRegister()
  // As it may come from a page.
  const set = { staffMemberId: people.seller.staffMemberId, ...wrong } as { staffMemberId: string; number: string }
  await expect(core.execute({ type: 'setPharmacistRegistration', ...set })).rejects.toThrow(sentence)
})
