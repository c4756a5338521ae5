import { refuse } from '../vocabulary/refusal.ts'
import { cleanName } from './names.ts'

const STAFF_NAME_MAX = 60

export const checkStaffName = (name: unknown): string =>
  cleanName(name, 'invalidStaffMember', 'A Staff Member', STAFF_NAME_MAX)

const PLAIN_ID = /^[A-Za-z0-9_-]{1,64}$/

export const checkStaffMemberId = (id: unknown): string =>
  typeof id === 'string' && PLAIN_ID.test(id) ? id : refuse('invalidStaffMember', "That isn't a staff id.")

export const roleIdList = (value: unknown): string[] => {
  if (value === undefined) return []
  if (!Array.isArray(value) || !value.every(id => typeof id === 'string')) {
    return refuse('invalidStaffMember', 'Roles are given by their ids.')
  }
  return [...new Set(value)]
}
