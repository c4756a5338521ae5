/**
 * Decides which removals of staff count, in whatever order they come to a PC.
 *
 * Two owners may remove each other on PCs that are apart. If both removals counted the pharmacy would be left without an
 * owner for ever, since only an owner adds one. So a person who was removed before, by position, can't remove an owner any
 * more: of owners who removed each other one always stays.
 */
import { orNull, type Row, table, text } from '../database/table.ts'
import type { Transaction } from '../database/tables.ts'

export const staffRemovals = table(
  'staff_removals',
  { staff_member_id: text, pharmacy_id: text, position: text, by: orNull(text) },
  ['staff_member_id', 'pharmacy_id', 'position'],
)

interface Holder {
  staff: string
  pharmacy: string
}

export const noteRemoval = (trx: Transaction, row: Row<typeof staffRemovals>) =>
  trx
    .insertInto('staff_removals')
    .values(row)
    .onConflict(conflict => conflict.doNothing())
    .execute()

/** All removals by position. `before` is the position of the removal that has counted for the person until now. */
const removalsInOrder = (trx: Transaction) =>
  trx
    .selectFrom('staff_removals as removal')
    .innerJoin('staff_roles as roles', join =>
      join
        .onRef('roles.staff_member_id', '=', 'removal.staff_member_id')
        .onRef('roles.pharmacy_id', '=', 'removal.pharmacy_id'),
    )
    .select(['removal.staff_member_id as staff', 'removal.pharmacy_id as pharmacy', 'removal.by', 'removal.position'])
    .select('roles.removed_at as before')
    .orderBy('removal.position')
    .execute()

/** The people with a removal who were added as owners. If a person was added several times, the earliest adding says so. */
const ownersRemoved = async (trx: Transaction): Promise<string[]> => {
  const addings = await trx
    .selectFrom('staff_history')
    .select(['staff_member_id as staff', 'owner'])
    .where('owner', 'is not', null)
    .where('staff_member_id', 'in', trx.selectFrom('staff_removals').select('staff_member_id'))
    .orderBy('position', 'desc')
    .execute()
  const earliest = new Map(addings.map(({ staff, owner }) => [staff, owner]))
  return [...earliest].flatMap(([staff, owner]) => (owner === 1 ? staff : []))
}

interface Standing extends Holder {
  before: string | null
  at: string | null
}

/**
 * To be called once somebody was added or removed. Answers the people for whom another removal counts now, and from which
 * position on.
 */
export const settleRemovals = async (trx: Transaction): Promise<(Holder & { from: string })[]> => {
  const removals = await removalsInOrder(trx)
  if (removals.length === 0) return []
  const owners = await ownersRemoved(trx)
  const gone = new Set<string>()
  const people = new Map<string, Standing>()
  for (const { staff, pharmacy, before, by, position } of removals) {
    const name = JSON.stringify([staff, pharmacy])
    const person = people.get(name) ?? { staff, pharmacy, before, at: null }
    people.set(name, person)
    if (by !== null && gone.has(by) && owners.includes(staff)) continue
    gone.add(staff)
    person.at ??= position
  }
  for (const staff of owners) {
    await trx
      .updateTable('staff_members')
      .set({ owner: Number(!gone.has(staff)) })
      .where('id', '=', staff)
      .execute()
  }
  const changed = [...people.values()].filter(({ before, at }) => before !== at)
  for (const { staff, pharmacy, at } of changed) {
    await trx
      .updateTable('staff_roles')
      .set({ removed: Number(at !== null), removed_at: at })
      .where('staff_member_id', '=', staff)
      .where('pharmacy_id', '=', pharmacy)
      .execute()
  }
  return changed.map(({ staff, pharmacy, before, at }) => ({ staff, pharmacy, from: earlier(before, at) }))
}

const earlier = (one: string | null, other: string | null): string =>
  [one, other].filter(position => position !== null).sort()[0]!
