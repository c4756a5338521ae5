import { randomUUID } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { openPc } from './pharmacy-pc.ts'
import { openSqlite } from './sqlite.ts'
import { sell } from './trading.ts'

/**
 * Sells from the stock in the given file until it is killed, and writes each receipt number once the sale is answered. The ids
 * of the sales are numbers, beginning with the given one.
 */
const [file, staffMemberId, pin, first] = process.argv.slice(2) as [string, string, string, string]
const pc = await openPc('a', { db: openSqlite(file), ids: { next: randomUUID } })
await pc.core.execute({ type: 'signIn', staffMemberId, pin })
const goods = await pc.db.selectFrom('stock_items').select('id').execute()
for (let number = Number(first); ; number++) {
  const lines = goods.map(({ id: stockItemId }) => ({ stockItemId, packLevel: 'strip', quantity: 1 }))
  const { receiptNumber } = await sell(pc, lines, { saleId: `sale-${number}` })
  process.stdout.write(`${receiptNumber}\n`)
  // So that it ends when nobody listens any more.
  await nextTurn()
}
