import { type Prepared, prepared } from './prepared.ts'
import type { Row, Table } from './table.ts'
import type { Db } from './tables.ts'

/**
 * Writes a row, unless the row with its key has a later position. So the latest stands, in whatever order entries come:
 *
 *   const setAttribute = latestStands(productSettings, 'set_at')
 *   await setAttribute(trx, { product_id, field, value, set_at: position })
 *
 * Not for what people change: after an entry of a PC with a fast clock, their change would have no effect. For that there
 * are settings, and the `changes` of standing-changes.ts, which write by `put`.
 */
export const latestStands = <T extends Table>(made: T, by: keyof T['columns'] & string): Prepared<Row<T>, unknown> =>
  putWhere(made, by, '<')

export const earliestStands = <T extends Table>(made: T, by: keyof T['columns'] & string): Prepared<Row<T>, unknown> =>
  putWhere(made, by, '>')

/** Writes a row, over the one that has its key. */
export const put = <T extends Table>({ name, key }: T): Prepared<Row<T>, unknown> =>
  prepared((db: Db, row: Row<T>) =>
    db
      .insertInto(name as never)
      .values(row as never)
      .onConflict(conflict => conflict.columns(key as never).doUpdateSet(besidesKey(row, key) as never)),
  )

/** Without the key: a column that is set is written anew in every index that holds it, even if it stays the same. */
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
