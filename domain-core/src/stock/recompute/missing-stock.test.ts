import { exchange, openStaffedPcs, openTill, sell, stockShelves } from '@corvessa/testing'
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
  for (const { db, close } of pcs) {
    const missing = db.selectFrom('exceptions').select(['count', 'detail']).where('kind', '=', 'missingStock')
    expect(await missing.execute()).toEqual([{ count: 10, detail: 'afterSync' }])
    await close()
  }
})
