import { prepared } from '../database/prepared.ts'
import { table, text } from '../database/table.ts'
import type { Db } from '../database/tables.ts'

/** Single facts that the core remembers, by name. */
export const coreMeta = table('core_meta', { key: text, value: text }, ['key'])

const held = prepared((db, p: { key: string }) => db.selectFrom('core_meta').select('value').where('key', '=', p.key))

const put = prepared((db, p: { key: string; value: string }) =>
  db
    .insertInto('core_meta')
    .values(p)
    .onConflict(conflict => conflict.column('key').doUpdateSet({ value: p.value })),
)

export const readMeta = async (db: Db, key: string): Promise<string | null> =>
  (await held.first(db, { key }))?.value ?? null

export const writeMeta = async (db: Db, key: string, value: string): Promise<void> => {
  await put(db, { key, value })
}

const remove = prepared((db, p: { key: string }) => db.deleteFrom('core_meta').where('key', '=', p.key))

export const deleteMeta = async (db: Db, key: string): Promise<void> => {
  await remove(db, { key })
}
