/**
 * The lines of sales or returns as lists show them, each with what its goods are called today.
 */
import { readStockItemNames } from '../../catalogue/stock-item-names.ts'
import type { Db } from '../../database/tables.ts'
import type { Scope } from '../../vocabulary/scope.ts'

/** Reads the names once for all rows of a page. Answers the lines of a row by its id. */
export const readNamedLines = async <Line extends { stockItemId: string }>(
  db: Db,
  scope: Scope,
  rows: readonly { id: string; lines: string }[],
): Promise<(id: string) => (Line & { name: string })[]> => {
  const lines = new Map(rows.map(row => [row.id, JSON.parse(row.lines) as Line[]]))
  const goods = [...lines.values()].flat().map(({ stockItemId }) => stockItemId)
  const names = await readStockItemNames(db, scope, goods)
  return id => lines.get(id)!.map(line => ({ ...line, name: names.get(line.stockItemId) ?? line.stockItemId }))
}
