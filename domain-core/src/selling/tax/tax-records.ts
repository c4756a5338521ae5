/**
 * The taxes in the prices of what was sold and returned, as they were worked out at the sale. Whether a sale was charged at
 * all is decided when it is read, by the pharmacy's registrations.
 *
 * However much is returned of a line, and on however many PCs, no more tax counts back than the sale recorded. The returns of
 * a line are counted anew, in the order of their positions, whenever another one or the sale itself comes.
 */
import { prepared } from '../../database/prepared.ts'
import { bigint, index, integer, type Row, table, text } from '../../database/table.ts'
import type { Db, Transaction } from '../../database/tables.ts'
import type { Entry } from '../../log/entry.ts'
import { flagDerived, unflagDerivedMany } from '../../oversight/exceptions.ts'
import { isWholeNumber } from '../../vocabulary/checks.ts'
import type { Sale } from '../sales/sales.ts'
import { isLineTax, taxMatchesLine, taxOf } from './tax-back-out.ts'

/**
 * The tax of each sale line whose entry has a tax record that adds up to the line. The rows lie by time, as reports read
 * them; `taxesOfSales` finds those of one sale.
 */
export const saleTaxes = table(
  'sale_taxes',
  {
    sale_id: text,
    line: bigint,
    pharmacy_id: text,
    position: text,
    completed_at: bigint,
    receipt_number: text,
    category: text,
    /** 1 when nobody had confirmed the product's tax category. */
    unconfirmed: integer,
    taxed: integer,
    gross: bigint,
    tax: bigint,
  },
  ['pharmacy_id', 'completed_at', 'sale_id', 'line'],
)

/** Joins sales with the tax of their lines. It needs the sale's time, with which the key of `sale_taxes` begins. */
export const taxesOfSales = (db: Db) =>
  db
    .selectFrom('sales')
    .innerJoin('sale_taxes as sold', join =>
      join
        .onRef('sold.pharmacy_id', '=', 'sales.pharmacy_id')
        .onRef('sold.completed_at', '=', 'sales.completed_at')
        .onRef('sold.sale_id', '=', 'sales.id'),
    )

export const saleTaxLevies = table(
  'sale_tax_levies',
  {
    sale_id: text,
    line: bigint,
    code: text,
    /** In hundredths of a percent. */
    rate: bigint,
    amount: bigint,
  },
  ['sale_id', 'line', 'code'],
)

/** The tax of each line that was returned. */
export const returnTaxes = table(
  'return_taxes',
  {
    return_id: text,
    /** The line of the sale. */
    line: bigint,
    sale_id: text,
    pharmacy_id: text,
    returned_at: bigint,
    return_number: text,
    receipt_number: text,
    position: text,
    taxed: integer,
    gross: bigint,
    tax: bigint,
    /** The part of `gross` that the sale line still held, returns taken in the order of their positions. */
    counted_gross: bigint,
    counted_tax: bigint,
  },
  ['return_id', 'line'],
  {
    indexes: [
      index('return_taxes_line', ['sale_id', 'line', 'position', 'return_id']),
      index('return_taxes_time', ['pharmacy_id', 'returned_at', 'return_id']),
    ],
  },
)

export const returnTaxLevies = table(
  'return_tax_levies',
  {
    return_id: text,
    line: bigint,
    sale_id: text,
    code: text,
    amount: bigint,
    counted: bigint,
    pharmacy_id: text,
    returned_at: bigint,
  },
  ['return_id', 'line', 'code'],
)

/** For the projection of a sale. A line whose tax is not what its own rates give is flagged, and left out. */
export const recordSaleTax = async (trx: Transaction, entry: Entry<Sale>, position: string): Promise<void> => {
  const { pharmacyId, correctedTime: completedAt, payload } = entry
  const { saleId, receiptNumber, staffMemberId = null } = payload
  for (const [line, { lineTotal, tax }] of payload.lines.entries()) {
    if (!isLineTax(tax)) continue
    if (!taxMatchesLine(tax, lineTotal)) {
      await flagDerived(trx, mismatchId(saleId, line), entry, position, {
        kind: 'taxMismatch',
        staffMemberId,
        amount: lineTotal,
        receiptNumber,
        saleId,
      })
      continue
    }
    const { category, unconfirmed, levies } = tax
    await insertSaleTax(trx, {
      sale_id: saleId,
      line,
      pharmacy_id: pharmacyId,
      position,
      completed_at: completedAt,
      receipt_number: receiptNumber,
      category,
      unconfirmed: Number(unconfirmed),
      taxed: Number(levies.length > 0),
      gross: lineTotal,
      tax: taxOf(levies),
    })
    for (const { code, rate, amount } of levies)
      await insertSaleLevy(trx, { sale_id: saleId, line, code, rate, amount })
    await recountReturns(trx, saleId, line)
  }
}

const mismatchId = (saleId: string, line: number): string => `taxMismatch|${saleId}|${line}`

/** Deletes the taxes of a sale that is taken back. */
export const takeBackSaleTax = async (
  trx: Transaction,
  { pharmacyId, correctedTime: completedAt, payload: { saleId, lines } }: Entry<Sale>,
): Promise<void> => {
  await forgetSaleTaxes(trx, { pharmacyId, completedAt, saleId })
  await forgetSaleLevies(trx, { saleId })
  await unflagDerivedMany(
    trx,
    lines.map((_, line) => mismatchId(saleId, line)),
  )
}

/** The fields of a return's entry that its taxes are made from. */
export interface ReturnedTaxes {
  returnId: string
  saleId: string
  returnNumber: string
  /** The sale's. */
  receiptNumber: string
  /** `line` is that of the sale. */
  lines: readonly { line: number; lineTotal: number; tax?: unknown }[]
}

/**
 * For the projection of a return. Its tax is a share of what the sale line held, and no sum of its own. How much of it counts
 * follows with `countReturnedTaxes`, once for all returns that came together.
 */
export const recordReturnTax = async (
  trx: Transaction,
  { pharmacyId, correctedTime: returnedAt, payload }: Entry<ReturnedTaxes>,
  position: string,
): Promise<void> => {
  const { returnId, saleId, returnNumber, receiptNumber } = payload
  const ofReturn = { return_id: returnId, sale_id: saleId, pharmacy_id: pharmacyId, returned_at: returnedAt }
  for (const { line, lineTotal, tax } of payload.lines) {
    if (!isLineTax(tax) || !isWholeNumber(line, 0)) continue
    const { levies } = tax
    await insertReturnTax(trx, {
      ...ofReturn,
      line,
      return_number: returnNumber,
      receipt_number: receiptNumber,
      position,
      taxed: Number(levies.length > 0),
      gross: lineTotal,
      tax: taxOf(levies),
      counted_gross: 0,
      counted_tax: 0,
    })
    for (const { code, amount } of levies) await insertReturnLevy(trx, { ...ofReturn, line, code, amount, counted: 0 })
  }
}

export const countReturnedTaxes = async (trx: Transaction, saleId: string): Promise<void> => {
  for (const { line } of await linesReturned(trx, { saleId })) await recountReturns(trx, saleId, line)
}

const recountReturns = async (trx: Transaction, saleId: string, line: number): Promise<void> => {
  const sold = { sale: saleId, line }
  const returns = await returnsOf(trx, sold)
  if (returns.length === 0) return
  const held = new Map((await leviesSold(trx, sold)).map(({ code, amount }) => [code, amount]))
  const returned = Map.groupBy(await leviesReturned(trx, sold), levy => levy.return_id)
  let grossLeft = (await grossSold.first(trx, sold))?.gross ?? 0
  for (const { return_id, gross, counted_gross, counted_tax } of returns) {
    const countedGross = Math.min(gross, grossLeft)
    grossLeft -= countedGross
    let countedTax = 0
    for (const { code, amount, counted: countedBefore } of returned.get(return_id) ?? []) {
      const left = held.get(code) ?? 0
      const counted = Math.min(amount, left)
      held.set(code, left - counted)
      countedTax += counted
      if (counted !== countedBefore) await countLevy(trx, { return_id, line, code, counted })
    }
    if (countedGross === counted_gross && countedTax === counted_tax) continue
    await countReturn(trx, { return_id, line, counted_gross: countedGross, counted_tax: countedTax })
  }
}

const insertSaleTax = prepared((db, row: Row<typeof saleTaxes>) => db.insertInto('sale_taxes').values(row))
const insertSaleLevy = prepared((db, row: Row<typeof saleTaxLevies>) => db.insertInto('sale_tax_levies').values(row))
const insertReturnTax = prepared((db, row: Row<typeof returnTaxes>) => db.insertInto('return_taxes').values(row))
const insertReturnLevy = prepared((db, row: Row<typeof returnTaxLevies>) =>
  db.insertInto('return_tax_levies').values(row),
)

const forgetSaleTaxes = prepared((db, p: { pharmacyId: string; completedAt: number; saleId: string }) =>
  db
    .deleteFrom('sale_taxes')
    .where('pharmacy_id', '=', p.pharmacyId)
    .where('completed_at', '=', p.completedAt)
    .where('sale_id', '=', p.saleId),
)
const forgetSaleLevies = prepared((db, p: { saleId: string }) =>
  db.deleteFrom('sale_tax_levies').where('sale_id', '=', p.saleId),
)

interface SoldLine {
  sale: string
  line: number
}

const linesReturned = prepared((db, p: { saleId: string }) =>
  db.selectFrom('return_taxes').select('line').distinct().where('sale_id', '=', p.saleId),
)

const returnsOf = prepared((db, p: SoldLine) =>
  db
    .selectFrom('return_taxes')
    .select(['return_id', 'gross', 'counted_gross', 'counted_tax'])
    .where('sale_id', '=', p.sale)
    .where('line', '=', p.line)
    .orderBy('position')
    .orderBy('return_id'),
)

const grossSold = prepared((db, p: SoldLine) =>
  taxesOfSales(db).select('sold.gross').where('sales.id', '=', p.sale).where('sold.line', '=', p.line),
)

const leviesSold = prepared((db, p: SoldLine) =>
  db.selectFrom('sale_tax_levies').select(['code', 'amount']).where('sale_id', '=', p.sale).where('line', '=', p.line),
)

const leviesReturned = prepared((db, p: SoldLine) =>
  db
    .selectFrom('return_taxes as returned')
    .innerJoin('return_tax_levies as levy', join =>
      join.onRef('levy.return_id', '=', 'returned.return_id').onRef('levy.line', '=', 'returned.line'),
    )
    .select(['levy.return_id', 'levy.code', 'levy.amount', 'levy.counted'])
    .where('returned.sale_id', '=', p.sale)
    .where('returned.line', '=', p.line),
)

const countLevy = prepared((db, p: { return_id: string; line: number; code: string; counted: number }) =>
  db
    .updateTable('return_tax_levies')
    .set({ counted: p.counted })
    .where('return_id', '=', p.return_id)
    .where('line', '=', p.line)
    .where('code', '=', p.code),
)

const countReturn = prepared((db, p: { return_id: string; line: number; counted_gross: number; counted_tax: number }) =>
  db
    .updateTable('return_taxes')
    .set({ counted_gross: p.counted_gross, counted_tax: p.counted_tax })
    .where('return_id', '=', p.return_id)
    .where('line', '=', p.line),
)
