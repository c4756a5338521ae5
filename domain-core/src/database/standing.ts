import { type Prepared, prepared } from './prepared.ts'
import type { Row, Table } from './table.ts'
import type { Db } from './tables.ts'

/**
 * Rows of several PCs compete for one key, and come in any order. The latest stands, or the earliest, by the column that
 * holds their position.
 *
 *   const setAttribute = latestStands(productSettings, 'set_at')
 *   await setAttribute(trx, { product_id, field, value, set_at: position })
 *
 * By position alone, a change of what came from a PC with a fast clock changes nothing. What people change is therefore a
 * setting, whose rules have the last word, or one of the `changes` of standing-changes.ts, which write by `put`.
 */
export const latestStands = <T extends Table>(made: T, by: keyof T['columns'] & string): Prepared<Row<T>, unknown> =>
  putWhere(made, by, '<')

export const earliestStands = <T extends Table>(made: T, by: keyof T['columns'] & string): Prepared<Row<T>, unknown> =>
  putWhere(made, by, '>')

/** Writes the row over whatever has its key. */
export const put = <T extends Table>({ name, key }: T): Prepared<Row<T>, unknown> =>
  prepared((db: Db, row: Row<T>) =>
    db
      .insertInto(name as never)
      .values(row as never)
      .onConflict(conflict => conflict.columns(key as never).doUpdateSet(besidesKey(row, key) as never)),
  )

/** What is set is written anew in every index that holds it, also when it stays the same. */
const besidesKey = (row: object, key: readonly string[]): object =>
  Object.fromEntries(Object.entries(row).filter(([column]) => !key.includes(column)))

const putWhere = <T extends Table>({ name, key }: T, by: string, held: '<' | '>'): Prepared<Row<T>, unknown> =>
  prepared((db: Db, row: Row<T>) =>
    db
      .insertInto(name as never)
      .values(row as never)
      .onConflict(conflict =>
        conflict
          .columns(key as never)
          .doUpdateSet(besidesKey(row, key) as never)
          .whereRef(`${name}.${by}` as never, held, `excluded.${by}` as never),
      ),
  )
