import { exchange, openStaffedPcs, type StaffedPc } from '@corvessa/testing'
import { expect, test } from 'vitest'
import type { PurchaseOrdersQuestion } from './purchase-orders.ts'

const openOrdering = async ({ core }: StaffedPc) => {
  const { supplierId } = await core.execute({ type: 'addSupplier', name: 'Osu Wholesale', phone: '030 222' })
  const packLevels = [{ name: 'strip', baseUnits: 10 }]
  const product = { name: 'Paracetamol', strength: '500mg', baseUnit: 'tablet', packLevels }
  const { productId } = await core.execute({ type: 'addLocalProduct', ...product })
  return { supplierId, line: { productId, packLevel: 'strip', quantity: 3 } }
}

test('each PC numbers its own orders, and goes on after its records were worked out anew', async () => {
  const [a, b] = await openStaffedPcs('ab', 'cd')
  const { supplierId, line } = await openOrdering(a)
  await exchange(a, b)
  const order = async ({ core }: StaffedPc) =>
    (await core.execute({ type: 'createPurchaseOrder', supplierId, lines: [line] })).number
  expect([await order(a), await order(a), await order(b)]).toEqual(['AB-P000001', 'AB-P000002', 'CD-P000001'])
  await exchange(a, b)
  await a.core.rebuildProjections()
  expect(await order(a)).toBe('AB-P000003')
})

test('an order keeps its products as they were, and shows and is found by what its supplier is called now', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core, people } = pc
  const { supplierId, line } = await openOrdering(pc)
  const lines = [{ ...line, packLevel: ' Strips ' }, line]
  const { purchaseOrderId, number } = await core.execute({ type: 'createPurchaseOrder', supplierId, lines, note: ' ' })
  await core.execute({ type: 'changeSupplier', supplierId, name: 'Élan Chemists' })

  const ordered = {
    productId: line.productId,
    name: 'Paracetamol',
    strength: '500mg',
    packLevel: 'strip',
    baseUnitsPerPack: 10,
    baseUnit: 'tablet',
    quantity: 3,
  }
  const shown = { purchaseOrderId, number, supplierId, supplierName: 'Élan Chemists', staffName: 'Ama Mensah' }
  const createdAt = pc.clock.now
  expect(await core.query({ type: 'purchaseOrder', purchaseOrderId })).toEqual({
    ...shown,
    createdAt,
    supplierPhone: '030 222',
    note: null,
    lines: [ordered, ordered],
  })
  const recorded = (await core.query({ type: 'entries' })).find(({ type }) => type === 'purchaseOrderCreated')
  expect(recorded?.payload).toMatchObject({ supplierName: 'Osu Wholesale', by: people.owner.staffMemberId })

  const found = async (question: PurchaseOrdersQuestion) =>
    (await core.query({ type: 'purchaseOrders', ...question })).rows
  expect(await found({})).toEqual([{ ...shown, createdAt, lineCount: 2 }])
  for (const text of ['000001', 'cetamol 500', 'chem ÉL', number]) expect(await found({ text }), text).toHaveLength(1)
  for (const question of [{ text: 'hemists' }, { text: 'osu' }, { supplierId: 'x' }]) {
    expect(await found(question), JSON.stringify(question)).toEqual([])
  }
})

test('an order that cannot be is refused whole', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core } = pc
  const { supplierId, line } = await openOrdering(pc)
  const order = (asked: object) => core.execute({ type: 'createPurchaseOrder', supplierId, lines: [line], ...asked })
  await order({ lines: Array(100).fill(line), note: ` ${'a'.repeat(200)} ` })
  for (const [asked, refusal] of [
    [{ lines: [] }, 'A Purchase Order lists 1 to 100 Products.'],
    [{ lines: Array(101).fill(line) }, 'A Purchase Order lists 1 to 100 Products.'],
    [{ note: 'a'.repeat(201) }, 'A note is at most 200 characters.'],
    [{ supplierId: 'x' }, 'No Supplier x here.'],
    [{ lines: [line, { ...line, quantity: 1.5 }] }, 'Quantities are whole numbers above zero.'],
    [{ lines: [{ ...line, quantity: 5_012_345_678_900 }] }, 'look at the quantity again'],
    [{ lines: [{ ...line, productId: 'x' }] }, 'No Product x.'],
    [{ lines: [{ ...line, packLevel: 'pallet' }] }, 'The Product has no Pack Level "pallet".'],
  ] as const) {
    await expect(order(asked), refusal).rejects.toThrow(refusal)
  }
  expect(await core.query({ type: 'purchaseOrders' })).toMatchObject({ total: 1 })
  await expect(core.query({ type: 'purchaseOrder', purchaseOrderId: 'x' })).rejects.toThrow('No Purchase Order x.')
})

test('a form that is sent again makes one order, and never another', async () => {
  const [pc] = await openStaffedPcs('a')
  const { supplierId, line } = await openOrdering(pc)
  const order = (more: object) =>
    pc.core.execute({ type: 'createPurchaseOrder', purchaseOrderId: 'form-1', supplierId, lines: [line], ...more })
  const made = await order({})
  expect(await order({ note: ' ' })).toEqual(made)
  for (const more of [{ note: 'Soon' }, { lines: [line, line] }, { lines: [{ ...line, quantity: 4 }] }]) {
    await expect(order(more)).rejects.toMatchObject({ code: 'purchaseOrderMade' })
  }
  expect(await pc.core.query({ type: 'purchaseOrders' })).toMatchObject({ total: 1 })
})
