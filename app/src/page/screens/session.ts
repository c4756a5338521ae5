import type { Permission } from '@corvessa/domain-core/rules'

/** The signed-in person, as the writer's `session` query answers. */
export interface Session {
  staffMemberId: string
  name: string
  owner: boolean
  roleNames: readonly string[]
  permissions: readonly Permission[]
  readsDispensing: boolean
  mustChangePin: boolean
}

/** Whether the person may decide about backups, and about PCs that leave the pharmacy. */
export const mayDecide = ({ owner, permissions }: Session): boolean => owner || permissions.includes('receiveAlerts')
