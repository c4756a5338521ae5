import type { Entry } from '@corvessa/domain-core'
import { entriesOf, type Happening, openCountedSqlite, openPc, type StaffedPc, staffPcs } from '@corvessa/testing'
import { expect, test } from 'vitest'

type Change = (pc: StaffedPc, productId: string, time: number) => Happening['does']

const turns = [['sell'], ['sell', 'receiveStock']]

const changes: Record<string, Change> = {
  "a person's PIN": ({ people }, _, time) => ({
    type: 'pinChanged',
    version: 1,
    payload: { staffMemberId: people.seller.staffMemberId, pinHash: `PIN ${time}` },
  }),
  'what a role allows, by someone who has it': ({ people }, _, time) => ({
    type: 'roleChanged',
    version: 2,
    payload: {
      roleId: 'manager',
      permissions: turns[time % 2],
      previousPermissions: turns[(time + 1) % 2],
      by: people.manager.staffMemberId,
    },
  }),
  'what a role was defined with, by someone who has it': ({ people, core }, _, time) => ({
    type: 'roleDefined',
    version: 1,
    payload: {
      roleId: 'manager',
      businessId: core.device.businessId,
      name: 'Manager',
      permissions: turns[time % 2],
      by: people.manager.staffMemberId,
    },
  }),
  "a person's own roles": ({ people, core }, _, time) => ({
    type: 'staffRolesSet',
    version: 2,
    payload: {
      staffMemberId: people.seller.staffMemberId,
      pharmacyId: core.device.pharmacyId,
      roleIds: [`role ${time}`],
      previousRoleIds: [`role ${time - 1}`],
      by: people.seller.staffMemberId,
    },
  }),
  "a product's packs": (_, productId, time) => ({
    type: 'packLevelAdded',
    version: 1,
    payload: { productId, packLevel: { name: time % 2 ? 'strip' : `pack ${time}`, baseUnits: 100 + time } },
  }),
}

test.each(Object.entries(changes))('%s: one more change takes no longer after many', async (_, change) => {
  const { db, work } = openCountedSqlite()
  const [pc] = await staffPcs(await openPc('a', { db }))
  const { core } = pc
  const packLevels = [{ name: 'strip', baseUnits: 10 }]
  const product = { name: 'Zinc', baseUnit: 'tablet', packLevels }
  const { productId } = await core.execute({ type: 'addLocalProduct', ...product })
  const prices = [{ packLevel: 'strip', price: 500 }]
  await core.execute({ type: 'addStockItem', productId, prices })

  const happenings = Array.from({ length: 200 }, (_, time): Happening => {
    return { pc: 'b', at: time, does: change(pc, productId, time) }
  })
  const entries = entriesOf(happenings, core.device.pharmacyId)
  const workFor = async (from: number, upTo: number): Promise<number> => {
    const before = work()
    for (const entry of entries.slice(from, upTo)) await core.log.receive([entry])
    return work() - before
  }
  await workFor(0, 10)
  const early = await workFor(10, 20)
  await workFor(20, 190)
  expect(await workFor(190, 200)).toBeLessThan(1.5 * early)
  await pc.close()
})

test('what was done since is judged once for a batch of changes, not for each of them', async () => {
  const { db, work } = openCountedSqlite()
  const [pc] = await staffPcs(await openPc('a', { db }))
  const approval = { approvalId: '', approvedBy: '', approvedAt: 0, reason: 'other', note: null }
  const requestedBy = pc.people.manager.staffMemberId
  pc.clock.now += 86_400_000
  await pc.write(async (_, add) => {
    for (let payout = 0; payout < 200; payout++) {
      const paid = { payoutId: `${payout}`, tillSessionId: 'till', amount: 5 }
      await add('cashPayout', { ...paid, approval: { ...approval, requestedBy } })
    }
  })
  const flagged = async () =>
    (await db.selectFrom('exceptions').select('entry_id').where('kind', '=', 'actionAfterRemoval').execute()).length

  const happenings = Array.from({ length: 41 }, (_, time): Happening => {
    const permissions = time % 2 === 0 ? ['receiveStock'] : ['sell', 'receiveStock']
    const payload = { roleId: 'manager', permissions, by: pc.people.owner.staffMemberId }
    return { pc: 'b', at: time, does: { type: 'roleChanged', version: 2, payload } }
  })
  const [first, ...others] = entriesOf(happenings, pc.core.device.pharmacyId)
  const workFor = async (batch: readonly Entry[]): Promise<number> => {
    const before = work()
    await pc.core.log.receive(batch)
    return work() - before
  }
  const forOne = await workFor([first!])
  expect(await flagged()).toBe(200)
  expect(await workFor(others.slice(0, -1))).toBeLessThan(10 * forOne)
  expect(await flagged()).toBe(0)
  await pc.close()
})

const approval = { approvalId: 'x', requestedBy: 'r', approvedBy: 'm', approvedAt: 1, reason: 'notNeeded', note: null }
const units = { packLevel: 'strip', baseUnitsPerPack: 10, quantity: 1, baseUnitQuantity: 10 }
const tax = { category: 'standard', unconfirmed: false, levies: [{ code: 'vat', rate: 1500, amount: 65 }] }

const manyOfOne: Record<string, (time: number) => Happening['does']> = {
  'deliveries of one stock item': time => ({
    type: 'delivery',
    version: 2,
    payload: {
      deliveryId: `delivery ${time}`,
      supplierInvoiceNumber: 'INV',
      lines: [
        {
          ...units,
          batchId: `batch ${time}`,
          stockItemId: 'i',
          batchNumber: 'B',
          expiry: '2028-01-31',
          costPerPack: 5,
        },
      ],
    },
  }),
  'returns of one receipt': time => ({
    type: 'saleReturned',
    version: 2,
    payload: {
      returnId: `return ${time}`,
      receiptNumber: 'AX-000001',
      tillSessionId: 't',
      returnSequence: time + 1,
      returnNumber: `BX-R${time}`,
      saleId: 's',
      currency: 'GHS',
      countryPackVersion: '1',
      total: 500,
      lines: [
        { ...units, line: 0, stockItemId: 'i', unitPrice: 500, lineTotal: 500, restock: true, batchId: null, tax },
      ],
      refund: { cash: 500, credit: 0, creditAccountId: null },
      approval,
    },
  }),
}

test.each(Object.entries(manyOfOne))('%s: each costs no more among many than among few', async (_, make) => {
  const workFor = async (count: number): Promise<number> => {
    const { db, work } = openCountedSqlite()
    const pc = await openPc('a', { db })
    // What is heard of last changes what stands after it.
    const happenings = Array.from({ length: count }, (_, time): Happening => {
      return { pc: time % 2 === 0 ? 'a' : 'b', at: time, does: make(time) }
    })
    const entries = entriesOf(happenings, pc.core.device.pharmacyId)
    const before = work()
    for (const from of ['b', 'a']) await pc.core.log.receive(entries.filter(({ deviceId }) => deviceId === from))
    expect(await db.selectFrom('exceptions').select('entry_id').where('kind', '=', 'unprojectable').execute()).toEqual(
      [],
    )
    await pc.close()
    return (work() - before) / count
  }
  expect(await workFor(300)).toBeLessThan(1.2 * (await workFor(30)))
})
