import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Db } from '../../database/tables.ts'

const voidedOf = preparedForTexts((db, _: object, ids) =>
  db.selectFrom('sale_voids').select('sale_id').where('sale_id', 'in', ids),
)

/** Which of the sales are voided. */
export const readVoided = async (db: Db, saleIds: readonly string[]): Promise<ReadonlySet<string>> =>
  new Set((await voidedOf(db, {}, saleIds)).map(({ sale_id }) => sale_id))

export const isVoided = async (db: Db, saleId: string): Promise<boolean> => (await readVoided(db, [saleId])).has(saleId)
