/**
 * Flags what people did without the right, on a PC that had not heard that they were removed or had lost it.
 *
 * A PC checks rights when something is done, by what it knows. Only the entries of all PCs tell what each person could do at
 * each position. So every action is kept with the right that it needed, and judged anew whenever the person's rights before it
 * turn out to be others. A flag blocks nothing: what was done stands.
 */
import { sql } from 'kysely'
import { holdsText, textsIn } from '../database/dialect.ts'
import { prepared } from '../database/prepared.ts'
import { bigint, orNull, type Row, table, text } from '../database/table.ts'
import type { Db, Transaction } from '../database/tables.ts'
import type { Entry } from '../log/entry.ts'
import { asAdded } from '../log/position.ts'
import { PERMISSIONS } from '../people/permissions.ts'
import { settleRemovals } from '../people/removals.ts'
import type { RoleDefined } from '../people/roles.ts'
import type { StaffMemberAdded } from '../people/staff-members.ts'
import type { Step } from '../projections/engine.ts'
import type { EntryType, Needs } from '../projections/entry-type.ts'
import { flagDerived, unflagDerived } from './exceptions.ts'
import {
  type Doer,
  type Holder,
  hadHeld,
  lackedFor,
  neverHeld,
  type Rights,
  rightAfter,
  rightsAt,
} from './staff-rights.ts'

/** Everything that anyone did or approved, with the right it needed. */
export const staffActions = table(
  'staff_actions',
  {
    staff_member_id: text,
    pharmacy_id: text,
    position: text,
    entry_id: text,
    entry_type: text,
    /** A permission, "owner", or none. */
    needs: orNull(text),
    at: bigint,
    device_id: text,
  },
  ['staff_member_id', 'pharmacy_id', 'position', 'entry_id'],
)

type Action = Row<typeof staffActions>

/** Applies another rule that depends on people's rights anew, from a position on. */
export type JudgedByRights = (trx: Transaction, holder: Holder, from: string) => Promise<void>

export interface RemovalRulesDeps {
  types: ReadonlyMap<string, EntryType<never>>
  judgedByRights: readonly JudgedByRights[]
}

export const openRemovalRules = ({ types, judgedByRights }: RemovalRulesDeps) => {
  /** The people whose actions have to be judged anew, each with the position to begin at. */
  const due = new WeakMap<Transaction, Map<string, { holder: Holder; from: string }>>()

  const staffChanged = async (trx: Transaction, holder: Holder, at: string): Promise<void> => {
    rightsAt.forget(trx)
    const from = at === '' ? at : rightAfter(at)
    const noted = due.get(trx) ?? new Map()
    due.set(trx, noted)
    const name = JSON.stringify([holder.staff, holder.pharmacy])
    const earliest = noted.get(name)
    if (!earliest || from < earliest.from) noted.set(name, { holder, from })
  }

  const roleChanged = async (trx: Transaction, roleId: string, at: string): Promise<void> => {
    // The id may hold half a character, from a broken PC. The database replaces it, as `toWellFormed` does.
    const role = JSON.stringify(roleId.toWellFormed())
    for (const holder of await holdersOf(trx, { role })) await staffChanged(trx, holder, at)
  }

  /**
   * The rights that a person or a role was added with count from the beginning. Of several entries that add the same one, the
   * earliest counts.
   */
  const addings: Step = async (trx, { type, payload }, position) => {
    if (type === 'staffMemberAdded') {
      const { staffMemberId: staff, pharmacyId: pharmacy } = payload as StaffMemberAdded
      const first = await firstAdding.first(trx, { staff, pharmacy })
      if (first?.position === position) await staffChanged(trx, { staff, pharmacy }, '')
    } else if (type === 'roleDefined') {
      const { roleId: role } = payload as RoleDefined
      const first = await firstDefinition.first(trx, { role })
      if (first?.position === asAdded(position)) await roleChanged(trx, role, '')
    }
  }

  return {
    /** To be called when a person's permissions have changed from a position on. */
    staffChanged,

    /** The same for everyone who ever had the role. */
    roleChanged,

    /** Judges anew what people did since their rights changed: once for a batch of entries, however many changes it holds. */
    judgeAnew: async (trx: Transaction): Promise<void> => {
      const changed = due.get(trx)?.values() ?? []
      due.delete(trx)
      for (const { holder, from } of changed) {
        await judgeFrom(trx, holder, from)
        for (const judge of judgedByRights) await judge(trx, holder, from)
      }
    },

    removals: (async (trx, entry, position) => {
      const type = types.get(entry.type)
      if (!type) return
      if (entry.type === 'staffMemberAdded' || entry.type === 'staffMemberRemoved') {
        for (const { from, ...holder } of await settleRemovals(trx)) await staffChanged(trx, holder, from)
      }
      await addings(trx, entry, position)
      const doer = await doerOf(trx, type, entry as Entry<never>)
      if (doer !== null) {
        const action = actionOf(entry, position, doer, needsOf(type, entry as Entry<never>))
        await addAction(trx, action)
        await judgeOne(trx, action)
      }
      if (entry.type === 'staffMemberRemoved') {
        const { staffMemberId } = entry.payload as { staffMemberId: string }
        await staffChanged(trx, { staff: staffMemberId, pharmacy: entry.pharmacyId }, position)
      }
    }) satisfies Step,

    /** For an entry that is taken back. */
    forgetAction: (async (trx, entry, position) => {
      const type = types.get(entry.type)
      const doer = type ? await doerOf(trx, type, entry as Entry<never>) : null
      if (doer === null) return
      const action = { staff_member_id: doer, pharmacy_id: entry.pharmacyId, position, entry_id: entry.id }
      await deleteAction(trx, action)
      await unflagDerived(trx, flagIdOf(action))
    }) satisfies Step,
  }
}

const doerOf = async <P>(
  trx: Transaction,
  { doer }: EntryType<P>,
  { payload, deviceId }: Entry<P>,
): Promise<string | null> => {
  const { approval, by } = payload as { approval?: { requestedBy?: unknown } | null; by?: unknown }
  // `by` isn't always a person: in a change of a clock it is the milliseconds.
  const person = doer ? await doer(payload, trx, deviceId) : (approval?.requestedBy ?? by)
  return typeof person === 'string' ? person : null
}

const needsOf = <P>({ needs }: EntryType<P>, { payload }: Entry<P>): Needs =>
  typeof needs === 'function' ? needs(payload) : needs

const actionOf = (entry: Entry, position: string, doer: string, needs: Needs): Action => ({
  staff_member_id: doer,
  pharmacy_id: entry.pharmacyId,
  position,
  entry_id: entry.id,
  entry_type: entry.type,
  needs,
  at: entry.correctedTime,
  device_id: entry.deviceId,
})

const addAction = prepared((db, row: Action) =>
  db
    .insertInto('staff_actions')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)

type ActionKey = Pick<Action, 'staff_member_id' | 'pharmacy_id' | 'position' | 'entry_id'>

const deleteAction = prepared((db, p: ActionKey) =>
  db
    .deleteFrom('staff_actions')
    .where('staff_member_id', '=', p.staff_member_id)
    .where('pharmacy_id', '=', p.pharmacy_id)
    .where('position', '=', p.position)
    .where('entry_id', '=', p.entry_id),
)

const holdersOf = prepared((db, p: { role: string }) =>
  db
    .selectFrom('staff_history')
    .select(['staff_member_id as staff', 'pharmacy_id as pharmacy'])
    .distinct()
    .where(holdsText(db, sql.ref('role_ids'), p.role))
    .orderBy('staff_member_id')
    .orderBy('pharmacy_id'),
)

const firstAdding = prepared((db, p: Holder) =>
  db
    .selectFrom('staff_history')
    .select('position')
    .where('staff_member_id', '=', p.staff)
    .where('pharmacy_id', '=', p.pharmacy)
    .where('owner', 'is not', null)
    .orderBy('position')
    .limit(sql.lit(1)),
)

/** A role's first definition. Definitions have positions before those of all changes. */
const firstDefinition = prepared((db, p: { role: string }) =>
  db.selectFrom('role_history').select('position').where('role_id', '=', p.role).orderBy('position').limit(sql.lit(1)),
)

const flagIdOf = ({ entry_id, staff_member_id }: Pick<Action, 'entry_id' | 'staff_member_id'>): string =>
  `afterRemoval:${entry_id}:${staff_member_id}`

const flag = async (trx: Transaction, action: Action, against: string): Promise<void> => {
  const raiser = { correctedTime: action.at, deviceId: action.device_id }
  await flagDerived(trx, flagIdOf(action), raiser, action.position, {
    kind: 'actionAfterRemoval',
    staffMemberId: action.staff_member_id,
    subject: action.entry_type,
    detail: against,
  })
}

/** Why the action was not allowed, as its flag tells it; null when it was allowed. */
const againstAction = async (trx: Transaction, rights: Rights, doer: Doer, needs: Needs): Promise<string | null> => {
  const lacked = lackedFor(rights, needs)
  if (lacked === null || lacked === 'removed' || lacked === 'owner') return lacked
  return (await hadHeld(trx, doer, lacked)) ? lacked : neverHeld(lacked)
}

const judgeOne = async (trx: Transaction, action: Action): Promise<void> => {
  const doer = { staff: action.staff_member_id, pharmacy: action.pharmacy_id, at: action.position }
  const against = await againstAction(trx, await rightsAt(trx, doer), doer, action.needs as Needs)
  if (against !== null) await flag(trx, action, against)
}

/**
 * Judges what a person did from a position on, one stretch of unchanged rights after another. Stretches in which they did
 * nothing are skipped.
 */
const judgeFrom = async (trx: Transaction, holder: Holder, from: string): Promise<void> => {
  let next = await firstAction.first(trx, { ...holder, from })
  while (next) {
    const doer = { ...holder, at: next.position }
    const rights = await rightsAt(trx, doer)
    await judgeStretch(trx, rights, doer)
    next = await firstAction.first(trx, { ...holder, from: rights.upTo })
  }
}

/** Reads only the actions that were not allowed, however many there are, and writes only the flags that change. */
const judgeStretch = async (trx: Transaction, rights: Rights, doer: Doer): Promise<void> => {
  const { staff, pharmacy, at: from } = doer
  const stretch = { staff, pharmacy, from, upTo: rights.upTo }
  const standing = new Map((await flagsIn(trx, stretch)).map(row => [row.entry_id, row.detail]))
  const fine = [...PERMISSIONS, 'owner' as const].filter(needs => lackedFor(rights, needs) === null)
  const actions = rights.removed
    ? await actionsIn(trx, stretch)
    : await actionsBeyond(trx, { ...stretch, fine: JSON.stringify(fine) })
  /** Why an action was not allowed, by the right that it needed. */
  const reasons = new Map<string | null, string | null>()
  for (const action of actions) {
    const { needs } = action
    if (!reasons.has(needs)) reasons.set(needs, await againstAction(trx, rights, doer, needs as Needs))
    const against = reasons.get(needs) ?? null
    const id = flagIdOf(action)
    const held = standing.get(id)
    standing.delete(id)
    if (held === against) continue
    if (held !== undefined) await unflagDerived(trx, id)
    if (against !== null) await flag(trx, action, against)
  }
  for (const id of standing.keys()) await unflagDerived(trx, id)
}

const actionsIn = prepared((db, p: Holder & { from: string; upTo: string }) => actionsBetween(db, p))

const actionsBeyond = prepared((db, p: Holder & { from: string; upTo: string; fine: string }) =>
  actionsBetween(db, p).where('needs', 'not in', textsIn(db, p.fine)),
)

const actionsBetween = (db: Db, p: Holder & { from: string; upTo: string }) =>
  db
    .selectFrom('staff_actions')
    .selectAll()
    .where('staff_member_id', '=', p.staff)
    .where('pharmacy_id', '=', p.pharmacy)
    .where('position', '>=', p.from)
    .where('position', '<', p.upTo)

const firstAction = prepared((db, p: Holder & { from: string }) =>
  db
    .selectFrom('staff_actions')
    .select('position')
    .where('staff_member_id', '=', p.staff)
    .where('pharmacy_id', '=', p.pharmacy)
    .where('position', '>=', p.from)
    .orderBy('position')
    .limit(sql.lit(1)),
)

const flagsIn = prepared((db, p: { staff: string; from: string; upTo: string }) =>
  db
    .selectFrom('exceptions')
    .select(['entry_id', 'detail'])
    // Written as in the index's own condition: it is used only then.
    .where('kind', '=', sql.lit('actionAfterRemoval' as const))
    .where('staff_member_id', '=', p.staff)
    .where('position', '>=', p.from)
    .where('position', '<', p.upTo),
)
