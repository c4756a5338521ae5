import { setImmediate as nextTurn } from 'node:timers/promises'
import { openPc } from './pharmacy-pc.ts'
import { openSqlite } from './sqlite.ts'

/** Records into the given file until it is killed, and writes the id of each entry once it is confirmed. */
const pc = await openPc('a', { db: openSqlite(process.argv[2]) })
for (;;) {
  const id = await pc.write(async (_, add) => {
    await add('packLevelAdded', { productId: 'p', packLevel: { name: 'box', baseUnits: 1 }, by: 'ama' })
    return add('packLevelAdded', { productId: 'p', packLevel: { name: 'strip', baseUnits: 1 }, by: 'ama' })
  })
  process.stdout.write(`${id}\n`)
  // So that it ends when nobody listens any more.
  await nextTurn()
}
