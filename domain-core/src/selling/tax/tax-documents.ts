/**
 * Every taxed sale, or every return of one, by itself: what a tax export lists.
 */
import { sql } from 'kysely'
import { textsOf } from '../../database/dialect.ts'
import { asOfOneMoment } from '../../database/one-moment.ts'
import { calendarDateAt, nextCalendarDate, startOfDay, timeOfDayAt } from '../../vocabulary/calendar.ts'
import { isOneOf, type ListPage, pageSize } from '../../vocabulary/lists.ts'
import {
  countRows,
  type Keyset,
  keysetPage,
  keysetSelect,
  numberKey,
  readKeyset,
  textKey,
} from '../../vocabulary/paging.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import { readBuyers } from '../sales/buyers.ts'
import {
  CHARGED_SUMS,
  chargedLevies,
  chargedLines,
  checkTaxRange,
  TAX_DOCUMENT_KINDS,
  type TaxDocumentKind,
  type TaxRange,
} from './charged-tax.ts'
import { amountsOf, type TaxAmounts } from './receipt-tax.ts'
import type { Buyer } from './tax.ts'
import type { TaxReportsDeps } from './tax-days.ts'

/** What a return took back stands below zero. */
export interface TaxDocument extends TaxAmounts {
  kind: TaxDocumentKind
  id: string
  number: string
  /** Of a return: its sale's. */
  saleReceiptNumber: string | null
  at: number
  /** In the pharmacy's zone. */
  date: string
  time: string
  /** Of a return: its sale's. */
  buyer: Buyer | null
}

export const openTaxDocuments = ({ db, scope: { pharmacyId }, countryPack, requireActor }: TaxReportsDeps) => ({
  queries: {
    taxDocuments: async (question: TaxRange & { kind: TaxDocumentKind }): Promise<ListPage<TaxDocument>> => {
      await requireActor(db, 'exportData')
      const { kind } = question
      if (!isOneOf(TAX_DOCUMENT_KINDS, kind)) return refuse('invalidFilter', 'No such kind.')
      const { from, to } = checkTaxRange(question)
      const limit = pageSize(question.limit, 100, 500)
      readKeyset(question.after, BY_TIME)
      const { timeZone } = countryPack

      return asOfOneMoment(db, async db => {
        const charged = (await chargedLines(db, pharmacyId, timeZone))(kind)
        const lines = db
          .selectFrom(charged)
          .where('at', '>=', startOfDay(from, timeZone))
          .where('at', '<', startOfDay(nextCalendarDate(to), timeZone))
        const documents = lines
          .select(['at', 'id', 'number', 'sale_id', 'receipt_number', ...CHARGED_SUMS])
          .groupBy(['at', 'id', 'number', 'sale_id', 'receipt_number'])
        const rows = await keysetSelect(documents, BY_TIME, question.after, limit).execute()
        const shown = rows.slice(0, limit)
        const buyers = await readBuyers(
          db,
          shown.map(row => row.sale_id),
        )
        const levies = await db
          .selectFrom(chargedLevies(kind))
          .select(['id', 'code', sql<number>`sum(amount)`.as('amount')])
          .where(
            'id',
            'in',
            textsOf(
              db,
              shown.map(({ id }) => id),
            ),
          )
          .groupBy(['id', 'code'])
          .orderBy('code')
          .execute()
        const leviesOf = Map.groupBy(levies, ({ id }) => id)
        return keysetPage(
          rows,
          limit,
          ({ at, id }) => [at, id],
          ({ at, id, number, sale_id, receipt_number, taxable, exempt, tax }) => ({
            kind,
            id,
            number,
            saleReceiptNumber: kind === 'return' ? receipt_number : null,
            at,
            date: calendarDateAt(at, timeZone),
            time: timeOfDayAt(at, timeZone),
            buyer: buyers.get(sale_id) ?? null,
            ...amountsOf(
              { taxable: Number(taxable), exempt: Number(exempt), tax: Number(tax) },
              new Map(leviesOf.get(id)?.map(({ code, amount }) => [code, Number(amount)])),
              countryPack,
              kind === 'sale' ? 1 : -1,
            ),
          }),
          await countRows(db.selectFrom(lines.select(['at', 'id']).distinct().as('document'))),
        )
      })
    },
  },
})

const BY_TIME: Keyset = { direction: 'asc', keys: [numberKey(sql.ref('at')), textKey(sql.ref('id'))] }
