import type { Db } from '../database/tables.ts'
import type { Permission } from './permissions.ts'

/** A staff member as every rule reads them. They work here when they are an owner or hold a role here. */
export interface StaffMember {
  staffMemberId: string
  name: string
  owner: boolean
  /** The roles held at this PC's pharmacy. */
  roleIds: string[]
  pinHash: string
  /** Their PIN is a one-time PIN: they choose their own before anything else. */
  mustChangePin: boolean
}

/** The person a command acts for, with what they may do here at this moment. */
export interface Actor {
  staff: StaffMember
  permissions: ReadonlySet<Permission>
}

/** The one gate of every command: the signed-in person, or a refusal. Asked inside the command's transaction. */
export type RequireActor = (
  db: Db,
  permission?: Permission | null,
  options?: { duringPinChange: boolean },
) => Promise<Actor>
