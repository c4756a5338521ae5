import { type Compilable, type RawBuilder, sql } from 'kysely'
import { textsIn } from './dialect.ts'
import { prepared } from './prepared.ts'
import type { Db } from './tables.ts'

/**
 * A prepared query for a list of texts of any length:
 *
 *   const rowsOf = preparedForTexts((db, _: object, ids) => db.selectFrom('products').selectAll().where('id', 'in', ids))
 *   const rows = await rowsOf(db, {}, [productId])
 *
 * Mostly there is one text, as for a scan. It is compared directly, which takes half the time.
 */
export const preparedForTexts = <P extends object, R>(
  build: (db: Db, values: P, texts: RawBuilder<string>) => Compilable<R>,
) => {
  const forOne = prepared((db, p: P & { texts: string }) => build(db, p, sql`(${p.texts})`))
  const forList = prepared((db, p: P & { texts: string }) => build(db, p, textsIn(db, p.texts)))
  return (db: Db, values: P, texts: readonly string[]): Promise<R[]> => {
    const [first] = texts
    return first !== undefined && texts.length === 1
      ? forOne(db, { ...values, texts: first })
      : forList(db, { ...values, texts: JSON.stringify(texts) })
  }
}
