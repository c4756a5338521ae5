import { openStaffedPcs, stockShelves } from '@corvessa/testing'
import { expect, test } from 'vitest'

test('expired batches are listed while they hold something, from the day after their expiry', async () => {
  const [pc] = await openStaffedPcs('a')
  const [soap, gauze] = await stockShelves(pc, ['Soap', 'Gauze'], { quantity: 0 })
  const stock = [
    [soap, 'BX-7', '2026-08-31', 1],
    [soap, 'today', '2026-09-01', 9],
    [gauze, 'bx-8', '2026-08-30', 3],
    [gauze, '7%', '2026-08-30', 1],
  ] as const
  const lines = stock.map(([goods, batchNumber, expiry, quantity]) => ({
    ...goods,
    batchNumber,
    expiry,
    quantity,
    costPerPack: 1,
  }))
  await pc.core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'INV 2', lines })
  const listed = async (question: object) => {
    const { rows } = await pc.core.query({ type: 'expiredBatches', ...question })
    return rows.map(({ name, batchNumber }) => `${name} ${batchNumber}`)
  }
  expect(await listed({})).toEqual(['Gauze 7%', 'Gauze bx-8', 'Soap BX-7'])
  expect(await listed({ sort: 'quantity' })).toEqual(['Gauze bx-8', 'Gauze 7%', 'Soap BX-7'])
  expect(await listed({ sort: 'name', text: ' bx-' })).toEqual(['Gauze bx-8', 'Soap BX-7'])
  expect(await listed({ text: 'SOA' })).toEqual(['Soap BX-7'])
  expect(await listed({ text: '%' })).toEqual([])
  await pc.close()
})

test('what a batch cost is told only to who may see costs', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core } = pc
  const [{ stockItemId }] = await stockShelves(pc, ['Soap'], { expiry: '2026-09-30', costPerPack: 300 })
  await stockShelves(pc, ['Gauze'], { expiry: '2026-08-31', costPerPack: 300 })
  const costs = async () => {
    const lists = [(await core.query({ type: 'stockItemBatches', stockItemId })).batches]
    lists.push((await core.query({ type: 'expiredBatches' })).rows)
    const soon = await core.query({ type: 'expiringSoon' }).catch(() => null)
    return [...lists, soon?.rows ?? []].flat().map(({ costPerPack }) => costPerPack)
  }
  expect(await costs()).toEqual([300, 300, 300])
  await pc.signIn('storekeeper')
  expect(await costs()).toEqual([undefined, undefined, undefined])
  await core.execute({ type: 'signOut' })
  expect(await costs()).toEqual([undefined, undefined])
  await pc.close()
})
