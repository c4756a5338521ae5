/**
 * The people who work in the pharmacies of the business, and what they may do in each.
 */
import { integer, orNull, table, text } from '../database/table.ts'

/** An owner who was removed is never an owner again, even when the removal is heard of first. */
export const staffMembers = table(
  'staff_members',
  {
    id: text,
    business_id: text,
    name: text,
    owner: integer,
    owner_set_at: text,
    pin_hash: text,
    /** 1 while the PIN must be changed at the next sign-in. */
    pin_one_time: integer,
    pin_set_at: text,
  },
  ['id'],
)

/** A removal from a pharmacy stays: roles set later do not undo it, and the first removal by position is the one told. */
export const staffRoles = table(
  'staff_roles',
  {
    staff_member_id: text,
    pharmacy_id: text,
    /** JSON list of role ids. */
    role_ids: text,
    set_at: text,
    removed: integer,
    removed_at: orNull(text),
  },
  ['staff_member_id', 'pharmacy_id'],
)

/** What a staff member was at a pharmacy from each position on. */
export const staffHistory = table(
  'staff_history',
  {
    staff_member_id: text,
    pharmacy_id: text,
    position: text,
    role_ids: text,
    /** Null where only the roles changed. */
    owner: orNull(integer),
  },
  ['staff_member_id', 'pharmacy_id', 'position'],
)
