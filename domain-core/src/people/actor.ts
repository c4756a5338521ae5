import type { Db, Transaction } from '../database/tables.ts'
import type { Add } from '../log/write-entries.ts'
import type { Needs } from '../projections/entry-type.ts'
import { inTableOrder, PERMISSIONS, type Permission } from './permissions.ts'

/** A staff member, with what the rules need to know of them. */
export interface StaffMember {
  staffMemberId: string
  name: string
  owner: boolean
  /** The roles held at this PC's pharmacy. */
  roleIds: string[]
  /** Added here and not removed. PCs apart may have taken all their roles: then they may do nothing until one is given. */
  isHere: boolean
  pinHash: string
  /** They have a one-time PIN, and must choose their own before anything else. */
  mustChangePin: boolean
}

export interface Role {
  roleId: string
  name: string
  permissions: Permission[]
}

/** The person a command acts for, with what they may do here at this moment. */
export interface Actor {
  staff: StaffMember
  permissions: ReadonlySet<Permission>
}

/**
 * Answers the person who is signed in. Refuses when nobody is, or when they lack the permission. Commands call it inside
 * their transaction.
 */
export type RequireActor = (
  db: Db,
  permission?: Permission | null,
  options?: { duringPinChange: boolean },
) => Promise<Actor>

/** Answers a person who works here with their permissions, signed in or not; null for anybody else. */
export type ActorFor = (db: Db, staffMemberId: string, roles?: readonly Role[]) => Promise<Actor | null>

export type RequireOwner = (actor: Actor) => void

/**
 * Records entries for the person who is signed in. Refuses before anything is written if they lack the right that `needs`
 * names.
 */
export type WriteAs = <T>(needs: Needs, work: (trx: Transaction, add: Add, actor: Actor) => Promise<T>) => Promise<T>

export const worksHere = ({ owner, isHere }: StaffMember): boolean => owner || isHere

export const permissionsOf = ({ owner, roleIds }: StaffMember, roles: readonly Role[]): Permission[] =>
  owner
    ? [...PERMISSIONS]
    : inTableOrder(roles.filter(({ roleId }) => roleIds.includes(roleId)).flatMap(({ permissions }) => permissions))

const holdsAll = (actor: Actor, permissions: Iterable<Permission>): boolean =>
  [...permissions].every(permission => actor.permissions.has(permission))

/** Nobody can give a role that allows more than they may do themselves. */
export const mayGive = (actor: Actor, role: Role): boolean => holdsAll(actor, role.permissions)

/** Nobody can change a person who may do more than they, and only an owner can change an owner. */
export const mayManage = (actor: Actor, target: Actor): boolean =>
  (actor.staff.owner || !target.staff.owner) && holdsAll(actor, target.permissions)
