import type { Transaction } from '../../database/tables.ts'
import { newestOf } from '../../log/reads.ts'

const newestSeen = newestOf<{ returnSequence: number }>('saleReturned')
const newestUnseen = newestOf<{ returnSequence: number }>('unseenSaleReturned')

/** A PC numbers its returns in one series, whether their sale was at hand or not. */
export const nextReturnNumber = async (
  trx: Transaction,
  { id, receiptPrefix }: { id: string; receiptPrefix: string },
): Promise<{ returnSequence: number; returnNumber: string }> => {
  const newest = [await newestSeen(trx, id), await newestUnseen(trx, id)]
  const returnSequence = 1 + Math.max(...newest.map(made => made?.returnSequence ?? 0))
  return { returnSequence, returnNumber: `${receiptPrefix}-R${String(returnSequence).padStart(6, '0')}` }
}
