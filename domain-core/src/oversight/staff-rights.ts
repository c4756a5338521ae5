/**
 * What a staff member was allowed at a pharmacy, as the merged records of all PCs tell it.
 *
 * A person's rights change where their roles change and where what a role allows changes. The roles that a person was added
 * with, and the permissions that a role was added with, count before every change of them, whatever the positions.
 *
 * However long the history is, only two things are looked up: the rights at the position asked for, and how far they reach.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import { remembered } from '../database/remembered.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { END, FIRST_CHANGE } from '../log/position.ts'
import type { Permission } from '../people/permissions.ts'
import type { Needs } from '../projections/entry-type.ts'

/** A person at one pharmacy. */
export interface Holder {
  readonly staff: string
  readonly pharmacy: string
}

/** A person who did something there at the position. */
export interface Doer extends Holder {
  readonly at: string
}

/** What a person was allowed between two positions. An entry is judged by what counted just before it. */
export interface Rights {
  readonly from: string
  readonly upTo: string
  /** False before the person was added. Until then nothing is held against them. */
  readonly added: boolean
  /** Whether the person is an owner, who may do everything until removed. */
  readonly owner: boolean
  readonly removed: boolean
  readonly held: ReadonlySet<string>
}

/** Comes after the position and the flags that stand there, and before the next one. */
export const rightAfter = (position: string): string => `${position}~`

/** What was missing for an action; null when it was allowed. */
export const lackedFor = (rights: Rights, needs: Needs): 'removed' | 'owner' | Permission | null => {
  if (!rights.added) return null
  if (rights.removed) return 'removed'
  return rights.owner || needs === null || rights.held.has(needs) ? null : needs
}

/** What a person was allowed at a position. */
export const rightsAt = remembered(
  ({ staff, pharmacy }: Doer) => JSON.stringify([staff, pharmacy]),
  (trx, doer) => readRights(trx, doer),
  ({ from, upTo }, { at }) => from <= at && at < upTo,
)

const NOTHING: ReadonlySet<string> = new Set()

const readRights = async (trx: Transaction, doer: Doer): Promise<Rights> => {
  const { at: from } = doer
  const staff = await staffAt.first(trx, doer)
  if (!staff) return { from, upTo: END, added: false, owner: false, removed: false, held: NOTHING }
  const { position: addedAt, removed_at: removedAt } = staff
  const removed = removedAt !== null && removedAt < from
  // The entry that adds a person gives them no right to add themselves.
  if (from === addedAt) return { from, upTo: rightAfter(from), added: true, owner: false, removed, held: NOTHING }

  const held = new Set<string>()
  const turns = [staff.next_change, removed ? null : removedAt]
  for (const role of new Set<string>(JSON.parse(staff.changed_to ?? staff.role_ids))) {
    const { permissions, next_change } = (await roleAt.first(trx, { role, at: from }))!
    for (const permission of permissions === null ? [] : JSON.parse(permissions)) held.add(permission)
    turns.push(next_change)
  }
  const ends = turns.flatMap(turn => (turn === null ? [] : [rightAfter(turn)]))
  if (from < addedAt) ends.push(addedAt)
  return { from, upTo: ends.sort()[0] ?? END, added: from > addedAt, owner: staff.owner === 1, removed, held }
}

/** Whether someone ever held a permission that they lacked when they acted at the position. */
export const hadHeld = async (trx: Transaction, doer: Doer, permission: Permission): Promise<boolean> => {
  // The flag of the last action that lacked the same permission tells whether it was held before that action.
  const told = await lastLack.first(trx, { ...doer, permission, neverHeld: neverHeld(permission) })
  if (told?.detail === permission) return true
  let at = told?.position ?? (await beginning.first(trx, doer))?.position ?? END
  while (at < doer.at) {
    const { held, upTo } = await readRights(trx, { ...doer, at })
    if (held.has(permission)) return true
    at = upTo
  }
  return false
}

/** How the flag of an action tells that its doer never held the permission. */
export const neverHeld = (permission: Permission): `lacked:${Permission}` => `lacked:${permission}`

const historyOf = (db: Db, { staff, pharmacy }: Holder) =>
  db.selectFrom('staff_history').where('staff_member_id', '=', staff).where('pharmacy_id', '=', pharmacy)

/** The earliest adding, with the last change of the person's roles before the position and the next one. */
const staffAt = prepared((db, p: Doer) => {
  const changes = historyOf(db, p).where('owner', 'is', null).limit(sql.lit(1))
  return historyOf(db, p)
    .select(['position', 'owner', 'role_ids'])
    .select([
      changes.select('role_ids').where('position', '<', p.at).orderBy('position', 'desc').as('changed_to'),
      changes.select('position').where('position', '>=', p.at).orderBy('position').as('next_change'),
      db
        .selectFrom('staff_roles')
        .select('removed_at')
        .where('staff_member_id', '=', p.staff)
        .where('pharmacy_id', '=', p.pharmacy)
        .as('removed_at'),
    ])
    .where('owner', 'is not', null)
    .orderBy('position')
    .limit(sql.lit(1))
})

/** What the role allowed before the position, and where that changes next. */
const roleAt = prepared((db, p: { role: string; at: string }) => {
  const history = db.selectFrom('role_history').where('role_id', '=', p.role).limit(sql.lit(1))
  const changes = history.where('position', '>=', FIRST_CHANGE)
  return db.selectNoFrom(({ fn }) => [
    fn
      .coalesce(
        changes.select('permissions').where('position', '<', p.at).orderBy('position', 'desc'),
        history.select('permissions').where('position', '<', FIRST_CHANGE).orderBy('position'),
      )
      .as('permissions'),
    changes.select('position').where('position', '>=', p.at).orderBy('position').as('next_change'),
  ])
})

const beginning = prepared((db, p: Holder) => historyOf(db, p).select('position').orderBy('position').limit(sql.lit(1)))

const lastLack = prepared((db, p: Doer & { permission: string; neverHeld: string }) =>
  db
    .selectFrom('exceptions')
    .select(['position', 'detail'])
    // Written as in the index's own condition: it is used only then.
    .where('kind', '=', sql.lit('actionAfterRemoval' as const))
    .where('staff_member_id', '=', p.staff)
    .where('position', '<', p.at)
    .where('detail', 'in', [p.permission, p.neverHeld])
    .orderBy('position', 'desc')
    .limit(sql.lit(1)),
)
