/**
 * A role is a named set of permissions that an owner gives to staff. Roles belong to the business, not to one pharmacy.
 */
import { table, text } from '../database/table.ts'

/** Name and permissions stand each on its own: the latest set of each by position. */
export const roles = table(
  'roles',
  {
    id: text,
    business_id: text,
    name: text,
    name_set_at: text,
    /** JSON list of permission names. */
    permissions: text,
    permissions_set_at: text,
  },
  ['id'],
)

/** What a role allowed from each position on, so that an entry is judged by the role as it stood when it was made. */
export const roleHistory = table('role_history', { role_id: text, position: text, permissions: text }, [
  'role_id',
  'position',
])
