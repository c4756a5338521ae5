/**
 * Every taxed sale, or every return of one, by itself: what a tax export lists. A page costs its own documents, however long
 * the days asked for.
 */
import { sql } from 'kysely'
import { textsOf } from '../../database/dialect.ts'
import { asOfOneMoment } from '../../database/one-moment.ts'
import type { Db } from '../../database/tables.ts'
import { nextTurn, overTime, type TimeSpan } from '../../database/turns.ts'
import { calendarDateAt, nextCalendarDate, startOfDay, timeOfDayAt } from '../../vocabulary/calendar.ts'
import type { Unchecked } from '../../vocabulary/checks.ts'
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

/** Amounts of a return are below zero. */
export interface TaxDocument extends TaxAmounts {
  kind: TaxDocumentKind
  id: string
  number: string
  /** For a return: the receipt number of its sale. */
  saleReceiptNumber: string | null
  at: number
  /** In the pharmacy's time zone. */
  date: string
  time: string
  /** For a return: the buyer of its sale. */
  buyer: Buyer | null
}

export interface TaxDocumentsQuestion extends TaxRange {
  kind: TaxDocumentKind
}

interface Asked extends TimeSpan {
  kind: TaxDocumentKind
}

const MOST = 500

export const openTaxDocuments = ({ db, scope: { pharmacyId }, countryPack, requireActor }: TaxReportsDeps) => {
  const { timeZone } = countryPack

  const askedOf = async (question: Unchecked<TaxDocumentsQuestion>): Promise<Asked> => {
    await requireActor(db, 'exportData')
    const { kind } = question
    if (!isOneOf(TAX_DOCUMENT_KINDS, kind)) return refuse('invalidFilter', 'No such kind.')
    const { from, to } = checkTaxRange(question)
    return { kind, from: startOfDay(from, timeZone), before: startOfDay(nextCalendarDate(to), timeZone) }
  }

  const chargedWithin = async (db: Db, { kind, from, before }: Asked) =>
    db
      .selectFrom((await chargedLines(db, pharmacyId, timeZone))(kind))
      .where('at', '>=', from)
      .where('at', '<', before)

  const readPage = (asked: Asked, after: unknown, limit: number, total: number) =>
    asOfOneMoment(db, async db => {
      const { kind } = asked
      // From the page before on, and not from the first day.
      const [at = asked.from] = readKeyset(after, BY_TIME) ?? []
      const documents = (await chargedWithin(db, { ...asked, from: Math.max(asked.from, Number(at)) }))
        .select(['at', 'id', ...NAMES, ...CHARGED_SUMS])
        .groupBy(['at', 'id'])
      const rows = await keysetSelect(documents, BY_TIME, after, limit).execute()
      const shown = rows.slice(0, limit)
      const buyers = await readBuyers(
        db,
        shown.map(row => row.sale_id),
      )
      const ids = shown.map(({ id }) => id)
      const levies = await db
        .selectFrom(chargedLevies(kind))
        .select(['id', 'code', sql<number>`sum(amount)`.as('amount')])
        .where('id', 'in', textsOf(db, ids))
        .groupBy(['id', 'code'])
        .orderBy('code')
        .execute()
      const leviesOf = Map.groupBy(levies, ({ id }) => id)
      return keysetPage(
        rows,
        limit,
        ({ at, id }) => [at, id],
        ({ at, id, number, sale_id, receipt_number, taxable, exempt, tax }): TaxDocument => ({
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
        total,
      )
    })

  /** The total of the list that was counted last, so that its later pages don't count it again. */
  let counted = { list: '', total: 0 }

  const totalOf = async (asked: Asked, after: unknown): Promise<number> => {
    const list = JSON.stringify(asked)
    if (readKeyset(after, BY_TIME) && counted.list === list) return counted.total
    const counts = await overTime(asked, async stretch => {
      const documents = (await chargedWithin(db, { ...asked, ...stretch })).select(['at', 'id']).distinct()
      return [await countRows(db.selectFrom(documents.as('document')))]
    })
    counted = { list, total: counts.reduce((sum, count) => sum + count, 0) }
    return counted.total
  }

  return {
    queries: {
      taxDocuments: async (question: TaxDocumentsQuestion): Promise<ListPage<TaxDocument>> => {
        const asked = await askedOf(question)
        const total = await totalOf(asked, question.after)
        return readPage(asked, question.after, pageSize(question.limit, 100, MOST), total)
      },
    },

    /**
     * All documents, for a file. They aren't counted, which would take time, and sales at the counter go first between the
     * pages.
     */
    taxDocumentPages: async function* (question: TaxDocumentsQuestion): AsyncGenerator<TaxDocument[], void> {
      const asked = await askedOf(question)
      for (let after: string | null = ''; after !== null; ) {
        const { rows, next }: ListPage<TaxDocument> = await readPage(asked, after, MOST, 0)
        yield rows
        after = next
        await nextTurn()
      }
    },
  }
}

/** Columns that are the same on each line of a document. */
const NAMES = [
  sql<string>`min(number)`.as('number'),
  sql<string>`min(sale_id)`.as('sale_id'),
  sql<string>`min(receipt_number)`.as('receipt_number'),
] as const

const BY_TIME: Keyset = { direction: 'asc', keys: [numberKey(sql.ref('at')), textKey(sql.ref('id'))] }
