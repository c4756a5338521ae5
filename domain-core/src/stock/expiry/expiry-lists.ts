/**
 * The lists of the expiry screens: batches that expire soon, each with its check; batches whose expiry is unknown; and batches
 * that have expired and still have stock.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { sql } from 'kysely'
import { memberIds } from '../../catalogue/group-members.ts'
import { readGroups } from '../../catalogue/product-groups.ts'
import { type ProductRecord, readProducts } from '../../catalogue/products.ts'
import { nullsAsOnSqlite } from '../../database/dialect.ts'
import { asOfOneMoment } from '../../database/one-moment.ts'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Db } from '../../database/tables.ts'
import type { Actor } from '../../people/actor.ts'
import { readPharmacySettings } from '../../people/pharmacy-settings.ts'
import { readStaffNames } from '../../people/staff-members.ts'
import { addCalendarDays, daysBetween } from '../../vocabulary/calendar.ts'
import { isWholeNumber } from '../../vocabulary/checks.ts'
import {
  EXPIRED_SORTS,
  EXPIRING_SOON_MAX_DAYS,
  EXPIRING_SORTS,
  EXPIRY_CHECK_FILTERS,
  isOneOf,
  type ListPage,
  optionalText,
  pageSize,
  readChoice,
  UNKNOWN_EXPIRY_SORTS,
} from '../../vocabulary/lists.ts'
import { countRows, offsetPage, readOffset } from '../../vocabulary/paging.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { type BatchView, toBatchView } from '../batches/batches.ts'
import { expiredBatches, heldBatches } from '../batches/held-batches.ts'

interface BatchesQuestion {
  text?: string | null
  groupId?: string | null
  medicineClass?: string | null
  limit?: number
  after?: string | null
}

export interface UnknownExpiryQuestion extends BatchesQuestion {
  sort?: (typeof UNKNOWN_EXPIRY_SORTS)[number] | null
}

export interface ExpiringSoonQuestion extends BatchesQuestion {
  /** How far to look ahead; else as far as the pharmacy's settings say. */
  withinDays?: number | null
  check?: (typeof EXPIRY_CHECK_FILTERS)[number] | null
  sort?: (typeof EXPIRING_SORTS)[number] | null
}

export interface ExpiredBatchesQuestion {
  sort?: (typeof EXPIRED_SORTS)[number] | null
  text?: string
  limit?: number
  after?: string | null
}

export interface ListedBatch
  extends BatchView,
    Pick<ProductRecord, 'productId' | 'name' | 'strength' | 'baseUnit' | 'packLevels'> {
  stockItemId: string
}

export interface CheckView {
  at: number
  by: string
  byName: string | null
  counted: number
}

export interface ExpiringBatch extends ListedBatch {
  /** 0 on the day it expires. */
  daysLeft: number
  check: { due: boolean; checked: CheckView | null }
}

export interface ExpiredBatch extends BatchView, Pick<ProductRecord, 'name' | 'strength' | 'baseUnit'> {
  stockItemId: string
}

export const daysLookedAhead = (asked: unknown, usual: number): number => {
  const days = asked ?? usual
  return isWholeNumber(days, 1) && days <= EXPIRING_SOON_MAX_DAYS
    ? days
    : refuse('invalidFilter', `Expiring soon looks 1 to ${EXPIRING_SOON_MAX_DAYS} days ahead.`)
}

export interface ExpiryListsDeps {
  db: Db
  scope: Scope
  countryPack: CountryPack
  today: () => string
  requireStockActor: () => Promise<void>
  signedIn: (db: Db) => Promise<Actor | null>
}

export const openExpiryLists = (deps: ExpiryListsDeps) => {
  const { db, scope, countryPack, today, requireStockActor, signedIn } = deps
  const matching = async (db: Db, question: BatchesQuestion): Promise<Batches> => {
    let batches = heldBatches(db, scope, optionalText(question.text, 'Words to find'), { byExpiry: true })
    const { groupId = null, medicineClass = null } = question
    if (groupId !== null) {
      const group = (await readGroups(db, scope, countryPack)).find(group => group.groupId === groupId)
      if (!group) return refuse('unknownProductGroup', `No Product Group ${groupId}.`)
      batches = batches.where(sql<boolean>`coalesce(listed.id, local.id) in ${memberIds(db, scope, group)}`)
    }
    if (medicineClass !== null) {
      if (!isOneOf(countryPack.medicineClasses, medicineClass)) refuse('invalidFilter', 'No such Medicine Class.')
      batches = batches.where(sql<boolean>`case when listed.id is not null then listed.medicine_class = ${medicineClass}
        else coalesce((select value from product_settings where product_id = local.id and field = 'medicineClass'),
          '"' || local.medicine_class || '"') = ${JSON.stringify(medicineClass)} end`)
    }
    return batches
  }

  /** One page, with its products as this pharmacy sees them. */
  const readPage = async (
    db: Db,
    batches: Batches,
    sort: (typeof EXPIRING_SORTS)[number],
    offset: number,
    limit: number,
  ): Promise<ListPage<ListedBatch>> => {
    const found = await inOrder(batches, sort)
      .orderBy(STRENGTH)
      .orderBy(sql`batch.batch_number ${nullsAsOnSqlite(db, 'asc')}`)
      .orderBy('batch.id')
      .limit(limit + 1)
      .offset(offset)
      .execute()
    const { rows, ...page } = offsetPage(found, offset, limit, await countRows(batches))
    const products = await readProducts(
      db,
      scope,
      rows.map(row => row.product_id),
    )
    const day = today()
    const viewer = await signedIn(db)
    const views = rows.flatMap(row => {
      const product = products.get(row.product_id)
      if (!product) return []
      const { productId, name, strength, baseUnit, packLevels } = product
      const batch = { ...toBatchView(row, day, viewer), stockItemId: row.stock_item_id }
      return [{ ...batch, productId, name, strength, baseUnit, packLevels }]
    })
    return { ...page, rows: views }
  }

  return {
    queries: {
      expiringSoon: async (question: ExpiringSoonQuestion): Promise<ListPage<ExpiringBatch>> => {
        await requireStockActor()
        return asOfOneMoment(db, async db => {
          const settings = await readPharmacySettings(db, scope.pharmacyId)
          const days = daysLookedAhead(question.withinDays, settings.expiringSoonDays)
          const check = readChoice(EXPIRY_CHECK_FILTERS, question.check, 'all', 'filter of Expiry Checks')
          const sort = readChoice(EXPIRING_SORTS, question.sort, 'expiry', 'order of stock expiring soon')
          const offset = readOffset(question.after)
          const limit = pageSize(question.limit)
          const day = today()
          const dueUpTo = addCalendarDays(day, settings.expiryCheckLeadDays)

          const soon = (await matching(db, question))
            .where('batch.expiry', '>=', day)
            .where('batch.expiry', '<=', addCalendarDays(day, days))
          const asked = {
            all: soon,
            checked: soon.where(isChecked),
            due: soon.where('batch.expiry', '<=', dueUpTo).where(sql<boolean>`not ${isChecked}`),
          }[check]
          const { rows, ...page } = await readPage(db, asked, sort, offset, limit)
          const checks = await standingChecks(db, scope, rows)
          const views = rows.map((batch): ExpiringBatch => {
            const expiry = batch.expiry ?? day
            const checked = checks.get(`${batch.batchId} ${expiry}`) ?? null
            const due = checked === null && expiry <= dueUpTo
            return { ...batch, daysLeft: daysBetween(day, expiry), check: { due, checked } }
          })
          return { ...page, rows: views }
        })
      },

      unknownExpiry: async (question: UnknownExpiryQuestion): Promise<ListPage<ListedBatch>> => {
        await requireStockActor()
        return asOfOneMoment(db, async db => {
          const sort = readChoice(UNKNOWN_EXPIRY_SORTS, question.sort, 'name', 'order of stock with an unknown expiry')
          const offset = readOffset(question.after)
          const limit = pageSize(question.limit)
          const unknown = (await matching(db, question)).where('batch.expiry', 'is', null)
          return readPage(db, unknown, sort, offset, limit)
        })
      },

      /** Needs no permission, since everybody takes expired stock off the shelf. */
      expiredBatches: async (question: ExpiredBatchesQuestion): Promise<ListPage<ExpiredBatch>> => {
        const sort = readChoice(EXPIRED_SORTS, question.sort, 'expiry', 'order of expired stock')
        const offset = readOffset(question.after)
        const limit = pageSize(question.limit)
        const day = today()
        const expired = await expiredBatches(db, scope, question.text, day)
        const found = await inOrder(expired, sort)
          .orderBy(sql`batch.batch_number ${nullsAsOnSqlite(db, 'asc')}`)
          .orderBy('batch.id')
          .limit(limit + 1)
          .offset(offset)
          .execute()
        const { rows, ...page } = offsetPage(found, offset, limit, await countRows(expired))
        const viewer = await signedIn(db)
        const views = rows.map((row): ExpiredBatch => {
          const { stock_item_id: stockItemId, name, strength, base_unit: baseUnit } = row
          return { ...toBatchView(row, day, viewer), stockItemId, name, strength, baseUnit }
        })
        return { ...page, rows: views }
      },
    },
  }
}

type Batches = ReturnType<typeof heldBatches>

const NAME = sql`lower(coalesce(local.name, listed.name, ''))`
const STRENGTH = sql`coalesce(local.strength, listed.strength, '')`

/** By what was asked for, and then by expiry and name. */
const inOrder = (batches: Batches, sort: (typeof EXPIRING_SORTS)[number]): Batches => {
  const sorted = {
    expiry: batches,
    name: batches.orderBy(NAME).orderBy(STRENGTH),
    quantity: batches.orderBy('held.quantity', 'desc'),
  }[sort]
  return sorted.orderBy('batch.expiry').orderBy(NAME)
}

/** Whether the row `batch` was checked. A check counts only for the expiry that the batch had then. */
export const isChecked = sql<boolean>`exists (select 1 from expiry_checks as done
  where done.batch_id = batch.id and done.expiry = batch.expiry)`

/** The check that stands for each batch, by batch and expiry. */
const standingChecks = async (
  db: Db,
  { businessId }: Scope,
  batches: readonly BatchView[],
): Promise<Map<string, CheckView>> => {
  const staffNames = await readStaffNames(db, businessId)
  const checks = new Map<string, CheckView>()
  const ids = batches.map(({ batchId }) => batchId)
  for (const { batch_id, expiry, at, by, counted } of ids.length === 0 ? [] : await checksOf(db, {}, ids)) {
    const key = `${batch_id} ${expiry}`
    if (!checks.has(key)) checks.set(key, { at, by, byName: staffNames.get(by) ?? null, counted })
  }
  return checks
}

const checksOf = preparedForTexts((db, _: object, batchIds) =>
  db
    .selectFrom('expiry_checks')
    .select(['batch_id', 'expiry', 'at', 'by', 'counted'])
    .where('batch_id', 'in', batchIds)
    .orderBy('position'),
)
