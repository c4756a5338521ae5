/**
 * What a staff member was allowed at a pharmacy from each position on, as the merged records of all PCs tell it.
 *
 * A person's rights change where their roles change and where what a role allows changes. What they and their roles were
 * added with counts before every change of it, whatever the positions.
 */
import { FIRST_CHANGE } from '../log/position.ts'
import type { Permission } from '../people/permissions.ts'
import type { Needs } from '../projections/entry-type.ts'

export interface StaffRow {
  readonly position: string
  /** JSON list of role ids. */
  readonly role_ids: string
  /** Null where only the roles changed. */
  readonly owner: number | null
}

export interface RoleRow {
  readonly role_id: string
  readonly position: string
  /** JSON list of permission names. */
  readonly permissions: string
}

/** Holds for whatever was done from there on, up to the next span. */
export interface RightsSpan {
  readonly from: string
  /** Nothing counts against whoever acts. */
  readonly owner: boolean
  readonly removed: boolean
  readonly held: ReadonlySet<string>
  /** What was held at any time so far. */
  readonly ever: ReadonlySet<string>
}

/** Why an action was not allowed, as its exception tells it; null when it was. */
export type AgainstAction = 'removed' | 'owner' | Permission | `lacked:${Permission}` | null

export const againstAction = (span: RightsSpan, needs: Needs): AgainstAction => {
  if (span.removed) return 'removed'
  if (span.owner || needs === null) return null
  if (needs === 'owner') return 'owner'
  if (span.held.has(needs)) return null
  return span.ever.has(needs) ? needs : `lacked:${needs}`
}

export interface StaffHistory {
  /** In the order of positions, and so the rows of each role. */
  readonly staff: readonly StaffRow[]
  readonly roles: readonly RoleRow[]
  /** The first removal by position. */
  readonly removedAt: string | null
}

/** The spans of a person's rights, in order. None for whoever was never added: nothing is held against them. */
export const rightsSpans = ({ staff, roles, removedAt }: StaffHistory): RightsSpan[] => {
  const added = staff.find(({ owner }) => owner !== null)
  if (!added) return []
  const changes = staff.filter(({ owner }) => owner === null)
  const rolesAt = (position: string): string[] =>
    JSON.parse((changes.findLast(change => change.position <= position) ?? added).role_ids)
  const heldBy = (roleIds: readonly string[], position: string) =>
    new Set(roleIds.flatMap(roleId => allowedAt(roles, roleId, position)))

  const begin = changes[0] && changes[0].position < added.position ? changes[0].position : added.position
  const turns = [...changes, ...roles].map(({ position }) => position).filter(position => position > begin)
  if (removedAt !== null && removedAt > begin) turns.push(removedAt)

  const spans = new Map<string, RightsSpan>()
  const nothing = new Set<string>()
  const removed = (after: string) => removedAt !== null && removedAt < after
  // Adding oneself is nobody's right.
  const from = added.position
  spans.set(from, { from, owner: false, removed: removed(from), held: nothing, ever: nothing })
  let ever = heldBy(JSON.parse(added.role_ids), begin)
  for (const turn of [begin, ...new Set(turns.sort())]) {
    const held = heldBy(rolesAt(turn), turn)
    ever = new Set([...ever, ...held])
    const from = turn > added.position ? rightAfter(turn) : rightAfter(added.position)
    spans.set(from, { from, owner: added.owner === 1, removed: removed(from), held, ever })
  }
  return [...spans.values()]
}

/** Comes after the position and before the next one. */
const rightAfter = (position: string): string => `${position} `

const allowedAt = (roles: readonly RoleRow[], roleId: string, position: string): string[] => {
  const rows = roles.filter(({ role_id }) => role_id === roleId)
  const isChange = (row: RoleRow) => row.position >= FIRST_CHANGE
  const standing = rows.findLast(row => isChange(row) && row.position <= position) ?? rows.find(row => !isChange(row))
  return standing ? JSON.parse(standing.permissions) : []
}
