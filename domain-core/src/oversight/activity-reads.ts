/**
 * The activity log as owners and managers read and search it. Names that may change are looked up when it is read, so
 * that old lines go by today's.
 */
import { type Expression, type SqlBool, sql } from 'kysely'
import { readNamesOfGoods } from '../catalogue/stock-item-names.ts'
import { placeOf, textsOf, unindexed } from '../database/dialect.ts'
import { asOfOneMoment } from '../database/one-moment.ts'
import { prepared } from '../database/prepared.ts'
import { preparedForTexts } from '../database/prepared-for-texts.ts'
import type { Db } from '../database/tables.ts'
import { isIndexedWord, mayHoldWord } from '../database/words.ts'
import type { RequireActor } from '../people/actor.ts'
import { readRoles } from '../people/roles.ts'
import { readStaffNames } from '../people/staff-members.ts'
import { readLateReferences } from '../selling/momo-references.ts'
import { idsNamed } from '../selling/sale-words.ts'
import { saleWords } from '../selling/sales.ts'
import {
  ACTIVITY_TYPES,
  dayRange,
  HISTORY_ORDERS,
  isOneOf,
  type ListPage,
  optionalText,
  pageSize,
  readChoice,
  wordsToFind,
} from '../vocabulary/lists.ts'
import {
  countRows,
  type Keyset,
  keysetPage,
  keysetSelect,
  likePattern,
  readKeyset,
  textKey,
} from '../vocabulary/paging.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { activityWords } from './activity.ts'
import type { ActivityLine } from './activity-line.ts'
import { readNamedGoods } from './named-goods.ts'
import { readPcNames } from './pc-names.ts'

export interface ActivityQuestion {
  staffMemberId?: string | null
  deviceId?: string | null
  /** Calendar days. */
  from?: string | null
  to?: string | null
  text?: string | null
  activityType?: ActivityLine['activityType']
  order?: (typeof HISTORY_ORDERS)[number] | null
  limit?: number
  after?: string | null
}

export interface ActivityView {
  entryId: string
  entryType: string
  activityType: string
  at: number
  deviceId: string
  staffMemberId: string | null
  staffName: string | null
  approvedBy: string | null
  approvedByName: string | null
  about: string | null
  aboutName: string | null
  subject: string | null
  receiptNumber: string | null
  batchNumber: string | null
  reason: string | null
  note: string | null
  amount: number | null
  creditAccountName: string | null
  /** For a MoMo reference that came only after its till was closed: that close's exception. */
  exceptionEntryId: string | null
  fromOwnerApp: { markedAt: number } | null
}

export interface ActivityReadsDeps {
  db: Db
  scope: Scope
  device: { id: string }
  countryPack: { timeZone: string }
  requireActor: RequireActor
}

/** Up to so many lines are looked up one by one; of more, the first in the list's own order soon fill the page. */
const FEW = 20_000

export const openActivityReads = ({ db, scope, device, countryPack, requireActor }: ActivityReadsDeps) => {
  const activity = async (question: ActivityQuestion): Promise<ListPage<ActivityView>> => {
    const staffMemberId = optionalText(question.staffMemberId, 'A Staff Member')
    const deviceId = optionalText(question.deviceId, 'A Device')
    const { from, before } = dayRange(question, countryPack.timeZone)
    const words = typedWords(question.text)
    const { activityType } = question
    if (activityType !== undefined && !isOneOf(ACTIVITY_TYPES, activityType)) {
      refuse('invalidFilter', 'No such type of activity.')
    }
    const order = readChoice(HISTORY_ORDERS, question.order, 'newest', 'order of activity')
    const limit = pageSize(question.limit, 100, 500)
    readKeyset(question.after, BY_POSITION[order])

    return asOfOneMoment(db, async db => {
      const staffNames = await readStaffNames(db, scope.businessId)
      const place = placeOf(db, 'activity')
      const rowsWhere = (conditions: readonly Expression<SqlBool>[]) =>
        sql.join(
          conditions.map(condition => sql`select ${place} from activity where ${condition}`),
          sql` union all `,
        )
      const names = words.length > 0 ? await readNames(db, scope, staffNames) : null
      const holding = names ? words.map(word => ({ word, conditions: wordConditions(db, word, names) })) : []
      const found = holding.filter(({ word }) => isIndexedWord(word)).map(({ conditions }) => rowsWhere(conditions))
      if (staffMemberId !== null) {
        found.push(rowsWhere([sql`staff_member_id = ${staffMemberId}`, sql`approved_by = ${staffMemberId}`]))
      }

      const matching = (isFew: boolean) => {
        let lines = db.selectFrom('activity')
        for (const [at, rows] of found.entries()) {
          lines = lines.where(sql<boolean>`${isFew && at === 0 ? place : unindexed(db, place)} in (${rows})`)
        }
        const column = <T>(name: string) => {
          const ref = sql.ref<T>(`activity.${name}`)
          return found.length > 0 && isFew ? unindexed(db, ref) : ref
        }
        if (deviceId !== null) lines = lines.where(column<string>('device_id'), '=', deviceId)
        if (activityType !== undefined) lines = lines.where(column<string>('activity_type'), '=', activityType)
        if (from !== null) lines = lines.where(column<number>('at'), '>=', from)
        if (before !== null) lines = lines.where(column<number>('at'), '<', before)
        for (const { word, conditions } of holding) {
          if (!isIndexedWord(word)) lines = lines.where(sql<boolean>`(${sql.join(conditions, sql` or `)})`)
        }
        return lines
      }
      const total = await countRows(matching(true))
      const columns = matching(total <= FEW).select(['activity.entry_id', 'activity.position'])
      const rows = await keysetSelect(columns, BY_POSITION[order], question.after, limit).execute()
      const viewOf = await activityViews(
        db,
        scope,
        rows.slice(0, limit).map(row => row.entry_id),
        staffNames,
      )
      return keysetPage(rows, limit, row => [row.position], viewOf, total)
    })
  }

  /** The PCs that the log tells of, this one first. */
  const activityDevices = () =>
    asOfOneMoment(db, async db => {
      const ids = (await devicesOf(db, {})).map(row => row.device_id)
      const names = await readPcNames(db, ids)
      const devices = []
      for (const deviceId of ids.sort((a, b) => Number(b === device.id) - Number(a === device.id))) {
        const receiptNumber = (await firstSaleOf.first(db, { device: deviceId }))?.receipt_number ?? ''
        devices.push({
          deviceId,
          thisDevice: deviceId === device.id,
          receiptPrefix: receiptNumber.slice(0, Math.max(0, receiptNumber.lastIndexOf('-'))) || null,
          name: names.get(deviceId) ?? null,
        })
      }
      return devices
    })

  return {
    queries: {
      activity: async (question: ActivityQuestion) => {
        await requireActor(db, 'exportData')
        return activity(question)
      },
      activityDevices: async () => {
        await requireActor(db, 'exportData')
        return activityDevices()
      },
    },
    /** For an owner outside the desktop program. */
    ownerReads: { activity, activityDevices },
  }
}

/** What someone typed, as it is looked for in texts of any kind: cut at blanks alone. */
export const typedWords = (text: unknown): string[] =>
  wordsToFind(
    (optionalText(text, 'Words to find') ?? '')
      .toLowerCase()
      .split(/\s+/)
      .filter(word => word !== ''),
  )

const byPosition = [textKey(sql.ref('activity.position'))]

const BY_POSITION: Record<(typeof HISTORY_ORDERS)[number], Keyset> = {
  newest: { direction: 'desc', keys: byPosition },
  oldest: { direction: 'asc', keys: byPosition },
}

interface Names {
  staff: ReadonlyMap<string, string>
  /** Of products and stock items alike. */
  goods: ReadonlyMap<string, string>
  roles: ReadonlyMap<string, string>
  creditAccounts: ReadonlyMap<string, string>
}

const accountNames = prepared((db, _: object) =>
  db.selectFrom('credit_account_settings').select(['credit_account_id as id', 'value']).where('field', '=', 'name'),
)

const readNames = async (db: Db, { businessId }: Scope, staff: Names['staff']): Promise<Names> => ({
  staff,
  goods: await readNamedGoods(db, 'activity', businessId),
  roles: new Map((await readRoles(db, businessId)).map(({ roleId, name }) => [roleId, name])),
  creditAccounts: new Map((await accountNames(db, {})).map(row => [row.id, JSON.parse(row.value) as string])),
})

/** Where a line may hold a word: one condition for each index that finds such lines. */
const wordConditions = (db: Db, word: string, names: Names): Expression<SqlBool>[] => {
  const mayHold = (index: string) => (isIndexedWord(word) ? mayHoldWord(db, index, word) : sql`true`)
  const staff = idsNamed(names.staff, word)
  const named = ([column, ids]: readonly [string, readonly string[]]) =>
    ids.length > 0 ? [sql<SqlBool>`${sql.ref(`activity.${column}`)} in ${textsOf(db, ids)}`] : []
  const ofSale = sql`activity.sale_id is not null and activity.receipt_number is null`
  return [
    sql`${mayHold(activityWords.name)} and activity.search like ${likePattern('%', word)}`,
    sql`${ofSale} and activity.sale_id in (select id from sales
      where ${mayHold(saleWords.name)} and lower(receipt_number) like ${likePattern('%', word)})`,
    ...(staff.length > 0
      ? [
          sql<SqlBool>`${ofSale} and exists (select 1 from sales
            where sales.id = activity.sale_id and ${unindexed(db, sql.ref('sales.staff_member_id'))} in ${textsOf(db, staff)})`,
        ]
      : []),
    ...(
      [
        ['staff_member_id', staff],
        ['approved_by', staff],
        ['about', staff],
        ['product_id', idsNamed(names.goods, word)],
        ['role_id', idsNamed(names.roles, word)],
        ['credit_account_id', idsNamed(names.creditAccounts, word)],
      ] as const
    ).flatMap(named),
  ]
}

const shown = preparedForTexts((db, _: object, ids) =>
  db
    .selectFrom('activity')
    .leftJoin('sales', 'sales.id', 'activity.sale_id')
    .leftJoin('roles', 'roles.id', 'activity.role_id')
    .leftJoin('credit_account_settings as account', join =>
      join.onRef('account.credit_account_id', '=', 'activity.credit_account_id').on('account.field', '=', 'name'),
    )
    .selectAll('activity')
    .select(['sales.staff_member_id as seller', 'sales.receipt_number as sold_as', 'roles.name as role_name'])
    .select('account.value as account_name')
    .where('activity.entry_id', 'in', ids),
)

const activityViews = async (db: Db, scope: Scope, ids: readonly string[], staffNames: ReadonlyMap<string, string>) => {
  const rows = new Map((await shown(db, {}, ids)).map(row => [row.entry_id, row]))
  const goods = await readNamesOfGoods(
    db,
    scope,
    [...rows.values()].map(row => row.product_id),
  )
  const late = await readLateReferences(db, ids)
  const nameOf = (id: string | null) => (id === null ? null : (staffNames.get(id) ?? null))
  return ({ entry_id }: { entry_id: string }): ActivityView => {
    const row = rows.get(entry_id)!
    const staffMemberId = row.staff_member_id ?? row.seller
    return {
      entryId: entry_id,
      entryType: row.entry_type,
      activityType: row.activity_type,
      at: row.at,
      deviceId: row.device_id,
      staffMemberId,
      staffName: nameOf(staffMemberId),
      approvedBy: row.approved_by,
      approvedByName: nameOf(row.approved_by),
      about: row.about,
      aboutName: nameOf(row.about),
      subject: row.subject ?? row.role_name ?? goods.get(row.product_id ?? '') ?? null,
      receiptNumber: row.receipt_number ?? row.sold_as,
      batchNumber: row.batch_number,
      reason: row.reason,
      note: row.note,
      amount: row.amount,
      creditAccountName: row.account_name === null ? null : (JSON.parse(row.account_name) as string),
      exceptionEntryId: late.get(entry_id) ?? null,
      fromOwnerApp: row.owner_app_marked_at === null ? null : { markedAt: row.owner_app_marked_at },
    }
  }
}

const devicesOf = prepared((db, _: object) =>
  db
    .selectFrom('device_clocks')
    .select('device_id')
    .where(({ exists, selectFrom }) =>
      exists(selectFrom('activity').select('entry_id').whereRef('activity.device_id', '=', 'device_clocks.device_id')),
    )
    .orderBy('device_id'),
)

/** All receipts of a PC begin alike. */
const firstSaleOf = prepared((db, p: { device: string }) =>
  db
    .selectFrom('sales')
    .select('receipt_number')
    .where('device_id', '=', p.device)
    .orderBy('receipt_sequence')
    .limit(sql.lit(1)),
)
