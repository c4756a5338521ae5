/**
 * By which names the activity log and the exceptions register find what their rows name: a stock item or a product. It is
 * the name of today, whatever it was called then.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import type { Db } from '../database/tables.ts'

const namesIn = (table: 'activity' | 'exceptions', column: 'goods_id' | 'product_id') =>
  prepared((db, p: { business: string }) => {
    const named = sql<{ id: string }>`(select distinct ${sql.ref(column)} as id from ${sql.table(table)}
      where ${sql.ref(column)} is not null)`
    const productId = sql<string>`coalesce(item.product_id, named.id)`
    return db
      .selectFrom(named.as('named'))
      .leftJoin('stock_items as item', 'item.id', 'named.id')
      .leftJoin('products as local', join =>
        join.on('local.id', '=', productId).on('local.business_id', '=', p.business),
      )
      .leftJoin('catalogue_products as listed', join => join.on('listed.id', '=', productId))
      .select(['named.id', 'local.name as own', 'listed.name'])
  })

const namedIn = { activity: namesIn('activity', 'goods_id'), exceptions: namesIn('exceptions', 'product_id') }

export const readNamedGoods = async (
  db: Db,
  table: keyof typeof namedIn,
  business: string,
): Promise<Map<string, string>> =>
  new Map((await namedIn[table](db, { business })).map(({ id, own, name }) => [id, own ?? name ?? '']))
