import type { Deed } from '../deed.ts'
import { byWhoeverIsThere } from './people.ts'
import { approvedBySomeone } from './tills.ts'
import { someGoods } from './trading.ts'

/**
 * Batch numbers and expiries that were typed wrongly are corrected, and stock items get a level at which they are ordered
 * again.
 */
const deeds: Deed[] = [
  async (pc, chance) => {
    const batches = await pc.db.selectFrom('batches').select(['id', 'batch_number']).orderBy('id').execute()
    if (batches.length === 0) return
    const { id: batchId, batch_number } = chance.pick(batches)
    const batchNumber = chance.below(3) === 0 ? `N${chance.below(50)}` : batch_number
    const correction = { batchId, batchNumber, expiry: `2026-${chance.pick(['08', '09', '11', '12'])}-30` }
    const approvalId = await approvedBySomeone(pc, chance, { kind: 'batchCorrection', ...correction }, 'misreadPack')
    await pc.core.execute({ type: 'correctBatch', ...correction, approvalId })
  },
  async (pc, chance) => {
    const [goods] = await someGoods(pc, chance)
    if (!goods) return
    const reorderLevel = chance.pick([null, 10, 50])
    await pc.core.execute({ type: 'setReorderLevel', stockItemId: goods.stockItemId, reorderLevel })
  },
]

export const stockDeeds: Deed[] = deeds.map(byWhoeverIsThere)
