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
