import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import { openPc } from '@corvessa/testing'
import { expect, test } from 'vitest'
import { seedBusyDemo } from './busy-demo.ts'
import { DEMO_STAFF } from './demo-people.ts'
import { seedDemo } from './plain-demo.ts'

test('the busy demo leaves a whole day’s trade of every kind, and the till open', async () => {
  const device = { id: 'pc', businessId: 'local-business-1', pharmacyId: 'local-pharmacy-1', receiptPrefix: 'KQX' }
  const { core, clock } = await openPc('a', { device })
  await core.loadMasterCatalogue(ghanaCatalogueFixture)
  await seedDemo(core, clock.now)
  await seedBusyDemo(core, clock.now)
  expect(await core.query({ type: 'session' })).toBeNull()

  const recorded: Record<string, number> = {}
  for (const { type } of await core.query({ type: 'entries' })) recorded[type] = (recorded[type] ?? 0) + 1
  expect(recorded).toMatchObject({
    staffMemberAdded: 43,
    creditAccountAdded: 73,
    supplierAdded: 43,
    purchaseOrderCreated: 45,
    supplierPayment: 14,
    sale: 330,
    saleReturned: 45,
    saleVoided: 7,
    cashPayout: 45,
    repayment: 40,
    expiryChecked: 4,
    dispensing: 70,
    dispensingAuthorised: 8,
    dutyStarted: 10,
    dutyEnded: 10,
  })

  const owner = (await core.query({ type: 'staff' })).find(person => person.owner)!
  await core.execute({ type: 'signIn', staffMemberId: owner.staffMemberId, pin: DEMO_STAFF.owner.pin })
  expect(await core.query({ type: 'tillSession' })).not.toBeNull()
  expect(await core.query({ type: 'expiredBatches' })).toMatchObject({ total: 61 })
  expect(await core.query({ type: 'expiringSoon', withinDays: 120 })).toMatchObject({ total: 63 })
  expect(await core.query({ type: 'unknownExpiry' })).toMatchObject({ total: 32 })
})
