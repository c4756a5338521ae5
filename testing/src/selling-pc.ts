import { randomUUID } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { openPc } from './pharmacy-pc.ts'
import { openSqlite } from './sqlite.ts'
import { sell } from './trading.ts'

/** Sells what the pharmacy in the file given stocks until it is killed, and says each receipt number once it is answered. */
const [file, staffMemberId, pin] = process.argv.slice(2) as [string, string, string]
const pc = await openPc('a', { db: openSqlite(file), ids: { next: randomUUID } })
await pc.core.execute({ type: 'signIn', staffMemberId, pin })
const goods = await pc.db.selectFrom('stock_items').select('id').execute()
for (;;) {
  const lines = goods.map(({ id: stockItemId }) => ({ stockItemId, packLevel: 'strip', quantity: 1 }))
  const { receiptNumber } = await sell(pc, lines)
  process.stdout.write(`${receiptNumber}\n`)
  // So that it ends when nobody listens any more.
  await nextTurn()
}
