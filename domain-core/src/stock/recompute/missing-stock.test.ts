import {
  compareRows,
  exchange,
  openPc,
  openStaffedPcs,
  openTill,
  type PharmacyPc,
  projectedRows,
  sell,
  stockShelves,
} from '@corvessa/testing'
import { expect, test } from 'vitest'

test('the last pack sold on two PCs apart is missed once they meet', async () => {
  const pcs = await openStaffedPcs('a', 'b')
  const [pc, other] = pcs
  const [soap] = await stockShelves(pc, ['Soap'], { quantity: 1 })
  const { stockItemId } = soap
  await pc.core.execute({ type: 'recordOpeningCount', stockItemId, batches: [{ parts: [{ quantity: 10 }] }] })
  await exchange(pc, other)
  for (const at of pcs) {
    at.clock.now += 60_000
    await openTill(at)
    await sell(at, [{ ...soap, quantity: 1 }])
  }
  await exchange(pc, other)
  const missing = ({ db }: PharmacyPc) =>
    db
      .selectFrom('exceptions')
      .select(['count', 'detail'])
      .where('kind', '=', 'missingStock')
      .orderBy('position')
      .execute()
  for (const at of pcs) expect(await missing(at)).toEqual([{ count: 10, detail: 'afterSync' }])

  // A broken PC records missing stock for another PC's sales.
  const broken = await openPc('broken')
  await exchange(pc, broken)
  const sales = await broken.db.selectFrom('sales').select(['id', 'receipt_number']).execute()
  await broken.write(async (_, add) => {
    for (const { id: saleId, receipt_number: receiptNumber } of sales) {
      await add('missingStock', { stockItemId, quantity: -1, saleId, receiptNumber, by: 'nobody' })
    }
  })
  await exchange(broken, ...pcs)
  for (const at of pcs) {
    const shown = await projectedRows(at)
    expect(await missing(at)).toContainEqual({ count: 10, detail: 'afterSync' })
    await at.core.rebuildProjections()
    compareRows('Worked out anew, and as heard', await projectedRows(at), shown)
  }
  for (const { close } of [broken, ...pcs]) await close()
})
