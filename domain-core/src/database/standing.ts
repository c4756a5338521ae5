import { type Prepared, prepared } from './prepared.ts'
import type { Row, Table } from './table.ts'
import type { Db } from './tables.ts'

/**
 * Rows of several PCs compete for one key, and come in any order. The latest stands, or the earliest, by the column that
 * holds their position.
 *
 *   const setLevel = latestStands(reorderLevels, 'set_at')
 *   await setLevel(trx, { pharmacy_id, stock_item_id, level, set_at: position })
 */
export const latestStands = <T extends Table>(made: T, by: keyof T['columns'] & string): Prepared<Row<T>, unknown> =>
  put(made, by, '<')

export const earliestStands = <T extends Table>(made: T, by: keyof T['columns'] & string): Prepared<Row<T>, unknown> =>
  put(made, by, '>')

const put = <T extends Table>({ name, key }: T, by: string, held: '<' | '>'): Prepared<Row<T>, unknown> =>
  prepared((db: Db, row: Row<T>) =>
    db
      .insertInto(name as never)
      .values(row as never)
      .onConflict(conflict =>
        conflict
          .columns(key as never)
          .doUpdateSet(row as never)
          .whereRef(`${name}.${by}` as never, held, `excluded.${by}` as never),
      ),
  )
