/** The exceptions register as owners and managers read it, page by page, and how many exceptions nobody has seen yet. */
import { sql } from 'kysely'
import { readNamesOfGoods } from '../catalogue/stock-item-names.ts'
import { asOfOneMoment } from '../database/one-moment.ts'
import { prepared } from '../database/prepared.ts'
import { preparedForTexts } from '../database/prepared-for-texts.ts'
import type { Row } from '../database/table.ts'
import type { Db } from '../database/tables.ts'
import { readSpans, type Span } from '../medicines/medicine-flags.ts'
import type { RequireActor } from '../people/actor.ts'
import { readStaffNames } from '../people/staff-members.ts'
import { type ClosePayment, readCloseMomoPayments } from '../selling/payments/momo-close-payments.ts'
import {
  dayRange,
  EXCEPTION_SORTS,
  type ListPage,
  optionalText,
  pageSize,
  readChoice,
  typedWords,
} from '../vocabulary/lists.ts'
import { type Keyset, keysetPage, keysetSelect, numberKey, readKeyset, textKey } from '../vocabulary/paging.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import {
  EXCEPTION_CATEGORIES,
  EXCEPTION_LIST,
  type ExceptionCategory,
  type ExceptionKind,
  isExceptionCategory,
  isExceptionKind,
} from './exception-kinds.ts'
import { findExceptions } from './exception-search.ts'
import type { exceptions } from './exceptions.ts'
import { RETIREMENT_KINDS, type RetiredRecords, readRetiredRecords } from './retired-records.ts'

export interface ExceptionsQuestion {
  category?: ExceptionCategory | null
  kind?: ExceptionKind | null
  exceptKind?: ExceptionKind | null
  /** Left out, seen or not. */
  seen?: boolean | null
  /** Calendar days. */
  from?: string | null
  to?: string | null
  staffMemberId?: string | null
  deviceId?: string | null
  text?: string | null
  sort?: (typeof EXCEPTION_SORTS)[number] | null
  limit?: number
  after?: string | null
}

export interface ExceptionView {
  entryId: string
  /** The type of the entry that raised it; null for a flag that a rule derived. */
  raisedBy: string | null
  kind: string
  category: string
  at: number
  deviceId: string
  staffMemberId: string | null
  staffName: string | null
  by: string | null
  byName: string | null
  amount: number | null
  percent: number | null
  count: number | null
  receiptNumber: string | null
  subject: string | null
  batchNumber: string | null
  reason: string | null
  note: string | null
  detail: string | null
  seen: { by: string; byName: string | null; at: number; fromOwnerApp: { markedAt: number } | null } | null
  /** For a till's close without MoMo references. */
  momoPayments: ClosePayment[] | null
  /** For medicines sold without a pharmacist or a prescription. */
  span: Span | null
  /** For a PC that is retired. */
  retirement: RetiredRecords | null
}

export interface ExceptionReadsDeps {
  db: Db
  scope: Scope
  countryPack: { timeZone: string }
  requireActor: RequireActor
}

export const openExceptionReads = ({ db, scope, countryPack, requireActor }: ExceptionReadsDeps) => {
  const readPage = async (question: ExceptionsQuestion): Promise<ListPage<ExceptionView>> => {
    const category = question.category ?? null
    if (category !== null && !isExceptionCategory(category)) refuse('invalidFilter', 'No such group of Exceptions.')
    const kind = readKind(question.kind)
    const exceptKind = readKind(question.exceptKind)
    const sort = readChoice(EXCEPTION_SORTS, question.sort, 'newest', 'order of Exceptions')
    const { from, before } = dayRange(question, countryPack.timeZone)
    const staffMemberId = optionalText(question.staffMemberId, 'A Staff Member')
    const deviceId = optionalText(question.deviceId, 'A Device')
    const words = typedWords(question.text)
    const limit = pageSize(question.limit)
    readKeyset(question.after, KEYSETS[sort])

    return asOfOneMoment(db, async db => {
      const staffNames = await readStaffNames(db, scope.businessId)
      const asked = {
        category,
        kind,
        exceptKind,
        seen: question.seen ?? null,
        from,
        before,
        staffMemberId,
        deviceId,
        words,
        sort,
      }
      const { found, total } = await findExceptions(db, scope.businessId, staffNames, asked)
      const rows = await keysetSelect(found.selectAll('exceptions'), KEYSETS[sort], question.after, limit).execute()
      const viewOf = await exceptionViews(db, scope, countryPack.timeZone, rows.slice(0, limit), staffNames)
      return keysetPage(
        rows,
        limit,
        ({ amount, position }) =>
          sort === 'amount' ? [amount === null ? -1 : Math.abs(amount), position] : [position],
        viewOf,
        total,
      )
    })
  }

  const exceptionSummary = async () => {
    const counts = new Map((await unseenOf(db, {})).map(({ kind, unseen }) => [kind, Number(unseen)]))
    const unseenIn = (category: ExceptionCategory) =>
      EXCEPTION_LIST[category].reduce((sum, kind) => sum + (counts.get(kind) ?? 0), 0)
    const byCategory = Object.fromEntries(
      EXCEPTION_CATEGORIES.map(category => [category, unseenIn(category)]),
    ) as Record<ExceptionCategory, number>
    return { unseen: Object.values(byCategory).reduce((sum, unseen) => sum + unseen, 0), byCategory }
  }

  return {
    queries: {
      exceptions: async (question: ExceptionsQuestion) => {
        await requireActor(db, 'exportData')
        return readPage(question)
      },
      /** One exception as it is now; null when it is no exception any more. */
      exception: async ({ entryId }: { entryId: string }): Promise<ExceptionView | null> => {
        await requireActor(db, 'exportData')
        const id = optionalText(entryId, 'An Exception') ?? ''
        return asOfOneMoment(db, async db => {
          const row = await oneOf.first(db, { id })
          if (!row) return null
          const staffNames = await readStaffNames(db, scope.businessId)
          return (await exceptionViews(db, scope, countryPack.timeZone, [row], staffNames))(row)
        })
      },
      exceptionSummary: async () => {
        await requireActor(db, 'exportData')
        return exceptionSummary()
      },
    },
    /** For an owner outside the desktop program. */
    ownerReads: {
      exceptions: readPage,
      exceptionSummary,
      /** For each id that is an exception, whether it has been seen. */
      exceptionStates: async (ids: readonly string[]): Promise<Map<string, { seen: boolean }>> =>
        new Map((await statesOf(db, {}, ids)).map(row => [row.entry_id, { seen: row.seen_by !== null }])),
    },
  }
}

const readKind = (kind: unknown): ExceptionKind | null => {
  if (kind === undefined || kind === null) return null
  return isExceptionKind(kind) ? kind : refuse('invalidFilter', 'No such kind of Exception.')
}

const position = textKey(sql.ref('exceptions.position'))

const KEYSETS: Record<(typeof EXCEPTION_SORTS)[number], Keyset> = {
  newest: { direction: 'desc', keys: [position] },
  oldest: { direction: 'asc', keys: [position] },
  // Written as in the index: it is used only then.
  amount: { direction: 'desc', keys: [numberKey(sql`(coalesce(abs("amount"), -1))`), position] },
}

const unseenOf = prepared((db, _: object) =>
  db
    .selectFrom('exceptions')
    .select(({ fn }) => ['kind', fn.countAll<number>().as('unseen')])
    .where('kind', 'in', Object.values(EXCEPTION_LIST).flat())
    .where('seen_by', 'is', null)
    .groupBy('kind'),
)

export const countUnseen = async (db: Db): Promise<number> =>
  (await unseenOf(db, {})).reduce((sum, { unseen }) => sum + Number(unseen), 0)

const statesOf = preparedForTexts((db, _: object, ids) =>
  db.selectFrom('exceptions').select(['entry_id', 'seen_by']).where('entry_id', 'in', ids),
)

const oneOf = prepared((db, p: { id: string }) => db.selectFrom('exceptions').selectAll().where('entry_id', '=', p.id))

const besides = preparedForTexts((db, _: object, ids) =>
  db
    .selectFrom('exceptions')
    .leftJoin('exceptions_seen as mark', 'mark.entry_id', 'exceptions.entry_id')
    .leftJoin('sales', 'sales.id', 'exceptions.sale_id')
    .leftJoin('entries as raiser', 'raiser.id', 'exceptions.entry_id')
    .select(['exceptions.entry_id', 'mark.seen_at', 'mark.owner_app_marked_at', 'sales.receipt_number as sold_as'])
    .select('raiser.type as raised_by')
    .where('exceptions.entry_id', 'in', ids),
)

const carriesRetirement = (kind: string): boolean => RETIREMENT_KINDS.some(one => one === kind)

const exceptionViews = async (
  db: Db,
  scope: Scope,
  timeZone: string,
  rows: readonly Row<typeof exceptions>[],
  staffNames: ReadonlyMap<string, string>,
) => {
  const ids = rows.map(row => row.entry_id)
  const others = new Map((await besides(db, {}, ids)).map(row => [row.entry_id, row]))
  const goodsOf = (row: Row<typeof exceptions>) => row.stock_item_id ?? row.product_id
  const goods = await readNamesOfGoods(db, scope, rows.map(goodsOf))
  const missing = rows.filter(({ kind }) => kind === 'momoReferencesMissing').map(row => row.entry_id)
  const momoPayments = await readCloseMomoPayments(db, missing)
  const spans = await readSpans(
    db,
    timeZone,
    rows.map(row => ({ entryId: row.entry_id, kind: row.kind, spanKey: row.span_key })),
  )
  const retired = rows.flatMap(({ kind, subject }) => (carriesRetirement(kind) && subject !== null ? [subject] : []))
  const retirements = await readRetiredRecords(db, retired)
  const nameOf = (id: string | null) => (id === null ? null : (staffNames.get(id) ?? null))

  return (row: Row<typeof exceptions>): ExceptionView => {
    const { entry_id: entryId, kind, seen_by } = row
    const { seen_at, owner_app_marked_at: markedAt, sold_as, raised_by: raisedBy } = others.get(entryId)!
    return {
      entryId,
      raisedBy,
      kind,
      category: row.category,
      at: row.at,
      deviceId: row.device_id,
      staffMemberId: row.staff_member_id,
      staffName: nameOf(row.staff_member_id),
      by: row.by,
      byName: nameOf(row.by),
      amount: row.amount,
      percent: row.percent,
      count: row.count,
      receiptNumber: row.receipt_number ?? sold_as,
      subject: row.subject ?? goods.get(goodsOf(row) ?? '') ?? null,
      batchNumber: row.batch_number,
      reason: row.reason,
      note: row.note,
      detail: row.detail,
      seen:
        seen_by === null
          ? null
          : {
              by: seen_by,
              byName: nameOf(seen_by),
              at: seen_at!,
              fromOwnerApp: markedAt === null ? null : { markedAt },
            },
      momoPayments: kind === 'momoReferencesMissing' ? (momoPayments.get(entryId) ?? []) : null,
      span: spans.get(entryId) ?? null,
      retirement: carriesRetirement(kind) ? (retirements.get(row.subject ?? '') ?? null) : null,
    }
  }
}
