/**
 * The lines of sales and returns that count in a pharmacy's tax reports. Only lines that were charged tax do, going by the
 * registrations that are known when the report is read, and none of a voided sale. A return counts with no more than its sale
 * still held.
 */
import { type AliasedRawBuilder, sql } from 'kysely'
import { joinInOrder } from '../../database/dialect.ts'
import type { Db } from '../../database/tables.ts'
import { daysBetween, isCalendarDate } from '../../vocabulary/calendar.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import { chargedWhere, readRegistrations } from './tax-registrations.ts'

export const TAX_DOCUMENT_KINDS = ['sale', 'return'] as const

export type TaxDocumentKind = (typeof TAX_DOCUMENT_KINDS)[number]

/** Calendar days, both counted. */
export interface TaxRange {
  from: string
  to: string
  limit?: number
  after?: string | null
}

const MOST_DAYS = 3660

export const checkTaxRange = ({ from, to }: { from?: unknown; to?: unknown }): { from: string; to: string } => {
  const invalid = (sentence: string) => refuse('invalidFilter', sentence)
  if (!isCalendarDate(from) || !isCalendarDate(to)) {
    return invalid('An export runs from one calendar day to another, written YYYY-MM-DD.')
  }
  if (to < from) return invalid("An export's last day can't be before its first.")
  return daysBetween(from, to) < MOST_DAYS ? { from, to } : invalid('An export covers ten years at most.')
}

export interface ChargedLine {
  at: number
  /** The sale's or the return's. */
  id: string
  line: number
  number: string
  sale_id: string
  /** The sale's. */
  receipt_number: string
  /** 1 where the sale line carried levies. */
  taxed: number
  gross: number
  tax: number
}

type Read<Name extends string, Row> = (kind: TaxDocumentKind) => AliasedRawBuilder<Row, Name>

export const chargedLines = async (
  db: Db,
  pharmacyId: string,
  timeZone: string,
): Promise<Read<'charged', ChargedLine>> => {
  const registrations = await readRegistrations(db, pharmacyId)
  const counts = sql`${chargedWhere(db, registrations, { position: 'sold.position', time: 'sold.completed_at' }, timeZone)}
    and not exists (select 1 from sale_voids where sale_voids.sale_id = sold.sale_id)`
  const lines = {
    sale: sql<ChargedLine>`(
      select completed_at as at, sale_id as id, line, receipt_number as number, sale_id, receipt_number, taxed, gross, tax
      from sale_taxes as sold where pharmacy_id = ${pharmacyId} and ${counts})`,
    return: sql<ChargedLine>`(
      select returned_at as at, return_id as id, made.line, return_number as number, made.sale_id, sold.receipt_number,
        sold.taxed, counted_gross as gross, counted_tax as tax
      from return_taxes as made ${joinInOrder(db)} sales on sales.id = made.sale_id
        ${joinInOrder(db)} sale_taxes as sold on sold.pharmacy_id = sales.pharmacy_id and sold.completed_at = sales.completed_at
          and sold.sale_id = made.sale_id and sold.line = made.line
      where made.pharmacy_id = ${pharmacyId} and ${counts})`,
  }
  return kind => lines[kind].as('charged')
}

export interface ChargedLevy extends Pick<ChargedLine, 'id' | 'line'> {
  code: string
  amount: number
}

const LEVIES = {
  sale: sql<ChargedLevy>`(select sale_id as id, line, code, amount from sale_tax_levies)`,
  return: sql<ChargedLevy>`(select return_id as id, line, code, counted as amount from return_tax_levies)`,
}

/** The amount of each levy on these lines. */
export const chargedLevies: Read<'levy', ChargedLevy> = kind => LEVIES[kind].as('levy')

/** The sums that every report shows, of lines grouped in whatever way. */
export const CHARGED_SUMS = [
  sql<number>`sum(case when taxed = 1 then gross else 0 end)`.as('taxable'),
  sql<number>`sum(case when taxed = 1 then 0 else gross end)`.as('exempt'),
  sql<number>`sum(tax)`.as('tax'),
] as const
