/** A pharmacy in which much has happened that its owner should look at: two PCs, of which one is lost with its till open. */
import {
  checkedWith,
  exchange,
  openCloudKey,
  openPc,
  openTill,
  type StaffedPc,
  sell,
  staffPcs,
  stockShelves,
} from '@corvessa/testing'
import type { PcList } from '../src/shared/writer-requests.ts'

const MINUTE = 60_000

export const openEventfulPharmacy = async (): Promise<{ pc: StaffedPc; pcs: PcList; close: () => Promise<void> }> => {
  const cloud = openCloudKey()
  const timeProofs = checkedWith([cloud])
  const [pc, lost] = await staffPcs(await openPc('ka', { timeProofs }), await openPc('kb', { timeProofs }))
  const { core } = pc
  const [soap, gauze] = await stockShelves(pc, ['Soap', 'Artemether + Lumefantrine 20/120mg'])
  await exchange(pc, lost)

  await openTill(lost)
  await sell(lost, [{ ...soap, quantity: 3 }])
  lost.clock.now += 10 * MINUTE
  await exchange(pc, lost)
  lost.clock.now += 50 * MINUTE
  const lostId = lost.core.device.id
  const statement = { pharmacyId: core.device.pharmacyId, deviceId: lostId, retiredAt: lost.clock.now, held: null }
  pc.clock.now = lost.clock.now
  await core.recordRetirements([
    cloud.retirement({ ...statement, reason: 'lost', replacedBy: null, dataLoss: true, by: null }),
  ])

  await openTill(pc)
  for (let sale = 1; sale <= 5; sale++) {
    pc.clock.now += MINUTE
    await sell(pc, [{ ...soap, quantity: sale }], { payments: [{ method: 'momo' }] })
  }
  const { saleId } = await sell(pc, [{ ...gauze, quantity: 4 }])
  const approvalId = await pc.approve({ kind: 'void', saleId }, { reason: 'wrongItem', note: 'Wanted the soap' })
  await core.execute({ type: 'voidSale', saleId, approvalId })
  const changed = { ...gauze, unitPrice: 450 }
  const price = await pc.approve({ kind: 'priceChange', ...changed }, { reason: 'regularCustomer' })
  await sell(pc, [{ ...gauze, quantity: 1, priceChange: { unitPrice: 450, approvalId: price } }])
  pc.clock.now += 5 * MINUTE
  await core.execute({ type: 'closeTillSession', countedCash: 5900 })
  await pc.signIn('owner')

  const { countId } = await core.execute({ type: 'startStockCount' })
  for (const { stockItemId } of [soap, gauze]) {
    await core.execute({ type: 'countStockItem', countId, stockItemId, parts: [{ packLevel: 'strip', quantity: 50 }] })
  }
  await core.execute({ type: 'finishStockCount', countId })
  const counted = await pc.approve({ kind: 'stockCount', countId, override: true })
  await core.execute({ type: 'approveStockCount', countId, approvalId: counted, override: true })

  const here = { deviceId: core.device.id, prefix: 'KA', name: 'Back office', thisPc: true, on: true, lastSeenAt: null }
  const gone = { deviceId: lostId, prefix: 'KB', name: 'Front counter', retiredAt: statement.retiredAt }
  const retired = [{ ...gone, reason: 'lost', replacedBy: null, dataLoss: true }]
  return { pc, pcs: { registered: true, pcs: [here], retired, checkedAt: pc.clock.now }, close: lost.close }
}
