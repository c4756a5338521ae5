import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import { openPc } from '@corvessa/testing'
import { expect, test } from 'vitest'
import { DEMO_STAFF } from './demo-people.ts'
import { seedDemo } from './plain-demo.ts'

const selfNamed = { id: 'pc', businessId: 'local-business-1', pharmacyId: 'local-pharmacy-1', receiptPrefix: 'KQX' }

test('the demo is a pharmacy with people, stock near and past its expiry, and debts both ways, added once', async () => {
  const { core, clock } = await openPc('a', { device: selfNamed })
  await core.loadMasterCatalogue(ghanaCatalogueFixture)
  expect(await seedDemo(core, clock.now)).toBe(true)
  const seeded = await core.query({ type: 'entries' })
  expect(await seedDemo(core, clock.now)).toBe(false)
  expect(await core.query({ type: 'entries' })).toEqual(seeded)
  expect(await core.query({ type: 'session' })).toBeNull()

  const staff = await core.query({ type: 'staff' })
  const { owner, manager, counterStaff } = DEMO_STAFF
  for (const { name, pin } of [manager, counterStaff, owner]) {
    const { staffMemberId } = staff.find(person => person.name === name)!
    const signedIn = { outcome: 'signedIn', mustChangePin: name !== owner.name }
    expect(await core.execute({ type: 'signIn', staffMemberId, pin })).toEqual(signedIn)
  }
  expect(await core.query({ type: 'pharmacists' })).toMatchObject([{ name: owner.name, superintendent: true }])

  const { rows: items } = await core.query({ type: 'countItems' })
  const onRecord = items.map(async ({ name, stockItemId, counted }) => [
    name,
    await core.query({ type: 'stockItemQuantity', stockItemId }),
    counted,
  ])
  expect(await Promise.all(onRecord)).toEqual([
    ['Amoxicillin', 220, true],
    ['Artemether + Lumefantrine', 60, true],
    ['Oral rehydration salts', 50, false],
    ['Paracetamol', 1300, true],
    ['Vitamin C effervescent', 20, true],
  ])
  const expired = await core.query({ type: 'expiredBatches' })
  expect(expired.rows).toMatchObject([{ batchNumber: 'AX0921', quantity: 20, expiry: '2026-08-17' }])
  const expiring = await core.query({ type: 'expiringSoon' })
  expect(expiring.rows).toMatchObject([
    { batchNumber: 'PC2291', daysLeft: 60, check: { due: true } },
    { batchNumber: 'AL4401', daysLeft: 90, check: { due: false } },
  ])

  const { rows: accounts } = await core.query({ type: 'creditAccounts' })
  expect(accounts.map(({ balance, creditLimit }) => [balance, creditLimit])).toEqual([
    [145_000, 150_000],
    [12_000, 30_000],
    [3_500, null],
  ])
  const { rows: suppliers } = await core.query({ type: 'suppliers' })
  expect(suppliers.map(({ balance }) => balance).toSorted()).toEqual([0, 0, 63_700])
})

test('a pharmacy of the cloud gets no demo', async () => {
  const { core } = await openPc()
  expect(await seedDemo(core)).toBe(false)
  expect(await core.query({ type: 'entries' })).toEqual([])
})
