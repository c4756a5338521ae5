/**
 * The activity log as owners and managers read and search it. Names are looked up when it is read, so old lines show the names
 * of today.
 */
import { sql } from 'kysely'
import { readNamesOfGoods } from '../catalogue/stock-item-names.ts'
import { asOfOneMoment } from '../database/one-moment.ts'
import { prepared } from '../database/prepared.ts'
import { preparedForTexts } from '../database/prepared-for-texts.ts'
import type { Db } from '../database/tables.ts'
import { nextTurn } from '../database/turns.ts'
import type { RequireActor } from '../people/actor.ts'
import { readStaffNames } from '../people/staff-members.ts'
import { readLateReferences } from '../selling/payments/momo-close-payments.ts'
import {
  ACTIVITY_TYPES,
  dayRange,
  HISTORY_ORDERS,
  isOneOf,
  type ListPage,
  optionalText,
  pageSize,
  readChoice,
  typedWords,
} from '../vocabulary/lists.ts'
import { type Keyset, keysetPage, keysetSelect, readKeyset, textKey } from '../vocabulary/paging.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import type { ActivityLine } from './activity-line.ts'
import { findLines, waysOfLines } from './activity-search.ts'
import { openKeptActivity } from './kept-activity.ts'
import { readPcNames } from './pc-names.ts'

/**
 * What is left out doesn't narrow the search; what is given must hold all at once.
 */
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
  /**
   * The `next` of the page before, which is a JSON array with one position. Null asks for the
   * first page.
   */
  after?: string | null
}

/**
 * Ids stand beside the names of today. A name is null when there is no id, or when no staff member
 * is known by it.
 */
export interface ActivityView {
  entryId: string
  entryType: string
  activityType: string
  /**
   * The time on the PC's clock. Lines are sorted by position instead, so after a clock was put
   * back these times can run against the order.
   */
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
  /** For a MoMo reference that was added after its till had been closed without it: the exception of that close. */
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

export const openActivityReads = ({ db, scope, device, countryPack, requireActor }: ActivityReadsDeps) => {
  // One memory for all questions, so what one of them has read ahead serves the next.
  const kept = openKeptActivity(db)

  // Checks the question first, then looks up which people and things the words could mean, and
  // last reads the page, again if need be.
  const activity = async (question: ActivityQuestion): Promise<ListPage<ActivityView>> => {
    const staffMemberId = optionalText(question.staffMemberId, 'A Staff Member')
    const deviceId = optionalText(question.deviceId, 'A Device')
    // Days become moments in the country's time zone. `from` is part of the range, `before` is
    // not.
    const { from, before } = dayRange(question, countryPack.timeZone)
    const words = typedWords(question.text)
    const { activityType } = question
    // Only undefined means all types; null is refused like an unknown type.
    if (activityType !== undefined && !isOneOf(ACTIVITY_TYPES, activityType)) {
      refuse('invalidFilter', 'No such type of activity.')
    }
    const order = readChoice(HISTORY_ORDERS, question.order, 'newest', 'order of activity')
    const limit = pageSize(question.limit, 100, 500)
    // Taken apart here because `findLines` needs the bare position, to tell whether this is the
    // first page. `keysetSelect` reads the same text again.
    const [after = null] = readKeyset(question.after, BY_POSITION[order]) ?? []

    // Reads the names ahead, since nothing else gets a turn during `readPage`.
    const ways = await asOfOneMoment(db, async db =>
      waysOfLines(db, scope.businessId, await readStaffNames(db, scope.businessId), words),
    )
    await nextTurn()
    const readPage = () =>
      asOfOneMoment(db, async db => {
        // Read once more, as names may have changed during the turn given away. The names shown
        // are thus of the same moment as the lines.
        const staffNames = await readStaffNames(db, scope.businessId)
        const asked = { staffMemberId, deviceId, activityType: activityType ?? null, from, before, ways }
        const page = { order, after: after === null ? null : String(after), limit }
        const found = await findLines(db, asked, page, kept)
        if (!found) return null
        const { lines, total, counting } = found
        // Just the id and the position, to keep finding and sorting light. `activityViews` fetches
        // the rest for the lines of this page.
        const columns = lines.select(['activity.entry_id', 'activity.position'])
        const rows = await keysetSelect(columns, BY_POSITION[order], question.after, limit).execute()
        // Cut to `limit` so that no names are looked up beyond the page, while `keysetPage` gets
        // the rows uncut to settle `next`.
        const viewOf = await activityViews(db, scope, rows.slice(0, limit), staffNames)
        return { ...keysetPage(rows, limit, row => [row.position], viewOf, total), ...(counting && { counting }) }
      })
    // Comes to an end because `findLines` answers null only while lines have yet to be read into
    // memory, and each round reads more of them.
    for (;;) {
      const page = await readPage()
      if (page) return page
      // In turns, while people sell.
      await kept.readAhead()
    }
  }

  /** The PCs that have lines in the log, this one first. */
  const activityDevices = () =>
    asOfOneMoment(db, async db => {
      const ids = (await devicesOf(db, {})).map(row => row.device_id)
      const names = await readPcNames(db, ids)
      const devices = []
      // Comparing gives 1 - 0 for this PC and 0 between two others. As sorting is stable, those
      // keep the order by id from the query.
      for (const deviceId of ids.sort((a, b) => Number(b === device.id) - Number(a === device.id))) {
        // The prefix is all before the last hyphen: 'K2-000017' has it at 2, which gives 'K2'. A
        // PC without sales has '' here, where `lastIndexOf` gives -1; that is raised to 0 and the
        // empty prefix becomes null.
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
    readAhead: kept.readAhead,
    queries: {
      activity: async (question: ActivityQuestion) => {
        // Asked here and not within `activity`, because `ownerReads` hands out that same function
        // without this check.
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

/**
 * One key is enough: a position is made of the order, the PC and the sequence, so it also tells
 * apart lines of one moment.
 */
const byPosition = [textKey(sql.ref('activity.position'))]

const BY_POSITION: Record<(typeof HISTORY_ORDERS)[number], Keyset> = {
  newest: { direction: 'desc', keys: byPosition },
  oldest: { direction: 'asc', keys: byPosition },
}

/**
 * Left joins, since a line without a sale, role or credit account must stay. For the same reason
 * the field 'name' is asked for in the join: in the `where` it would drop all lines without an
 * account.
 */
const shown = preparedForTexts((db, _: object, positions) =>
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
    .where('activity.position', 'in', positions),
)

/**
 * Reads all that the page needs in a few queries, then returns a plain function that makes one
 * view without the database. That function may be given only the lines passed in here, as it takes
 * for granted that their rows were found.
 */
const activityViews = async (
  db: Db,
  scope: Scope,
  lines: readonly { entry_id: string; position: string }[],
  staffNames: ReadonlyMap<string, string>,
) => {
  const positions = lines.map(({ position }) => position)
  const rows = new Map((await shown(db, {}, positions)).map(row => [row.entry_id, row]))
  const goods = await readNamesOfGoods(
    db,
    scope,
    [...rows.values()].map(row => row.goods_id),
  )
  const late = await readLateReferences(db, [...rows.keys()])
  const nameOf = (id: string | null) => (id === null ? null : (staffNames.get(id) ?? null))
  return ({ entry_id }: { entry_id: string }): ActivityView => {
    const row = rows.get(entry_id)!
    // A payment's line names no one itself, so it gets the seller of its sale.
    const staffMemberId = row.staff_member_id ?? row.seller
    // For the subject, the line's own words go before the role, and the role before the goods: an
    // approved price change shows 'priceChange', not its product. The account's name is stored as
    // JSON, so '"Clinic"' is parsed to Clinic.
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
      subject: row.subject ?? row.role_name ?? goods.get(row.goods_id ?? '') ?? null,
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

/**
 * Goes through the few PCs and looks for one line of each, instead of gathering the ids from a log
 * that may be years long.
 */
const devicesOf = prepared((db, _: object) =>
  db
    .selectFrom('device_clocks')
    .select('device_id')
    .where(({ exists, selectFrom }) =>
      exists(selectFrom('activity').select('entry_id').whereRef('activity.device_id', '=', 'device_clocks.device_id')),
    )
    .orderBy('device_id'),
)

/** For the prefix of the PC's receipt numbers, which is the same in all of them. */
const firstSaleOf = prepared((db, p: { device: string }) =>
  db
    .selectFrom('sales')
    .select('receipt_number')
    .where('device_id', '=', p.device)
    .orderBy('receipt_sequence')
    .limit(sql.lit(1)),
)
