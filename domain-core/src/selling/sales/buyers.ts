/**
 * Whom a sale was made to, where its receipt says so: the buyer named at the sale, or else the credit account that it
 * went on.
 */
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Db } from '../../database/tables.ts'
import { isRecord } from '../../vocabulary/checks.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Buyer } from '../tax/tax.ts'
import { buyerNameOf, optionalTin, tinOf } from './sale-texts.ts'

/** Checks the buyer that was typed in at the sale; null when none was. */
export const checkBuyer = (given: unknown): Buyer | null => {
  if (given === undefined || given === null) return null
  const { name: asked, tin: number } = isRecord(given) ? given : {}
  const name = buyerNameOf(asked)
  if (name === null) return refuse('invalidBuyer', "A buyer's name is 1 to 80 characters, on one line.")
  const tin = optionalTin(number)
  if (tin === undefined) return refuse('invalidBuyer', 'A TIN is letters, digits and dashes, up to 20 characters.')
  return { name, tin }
}

/** The buyer in a sale's entry; null when there is none, or it isn't written as `checkBuyer` writes it. */
export const buyerOf = (carried: unknown): Buyer | null => {
  if (!isRecord(carried)) return null
  const name = buyerNameOf(carried.name)
  if (name === null || name !== carried.name) return null
  if (carried.tin === undefined || carried.tin === null) return { name, tin: null }
  const tin = tinOf(carried.tin)
  return tin === null ? null : { name, tin }
}

interface BuyerColumns {
  buyer_name: string | null
  buyer_tin: string | null
}

/** The buyer named at the sale, or else the credit account that one of its payments went on. */
export const saleBuyer = (sale: BuyerColumns, payments: readonly BuyerColumns[]): Buyer | null => {
  const named = [sale, ...payments].find(({ buyer_name }) => buyer_name !== null)
  return named ? { name: named.buyer_name!, tin: named.buyer_tin } : null
}

const ofSales = preparedForTexts((db, _: object, ids) =>
  db
    .selectFrom('sales')
    .select(['id', 'buyer_name', 'buyer_tin'])
    .where('id', 'in', ids)
    .where('buyer_name', 'is not', null),
)

const ofPayments = preparedForTexts((db, _: object, ids) =>
  db
    .selectFrom('sale_payments')
    .select(['sale_id as id', 'buyer_name', 'buyer_tin'])
    .where('sale_id', 'in', ids)
    .where('buyer_name', 'is not', null),
)

/** The buyers of many sales at once. A sale without one is left out. */
export const readBuyers = async (db: Db, saleIds: readonly string[]): Promise<Map<string, Buyer>> => {
  if (saleIds.length === 0) return new Map()
  const rows = [...(await ofPayments(db, {}, saleIds)), ...(await ofSales(db, {}, saleIds))]
  return new Map(rows.map(({ id, buyer_name, buyer_tin }) => [id, { name: buyer_name!, tin: buyer_tin }]))
}
