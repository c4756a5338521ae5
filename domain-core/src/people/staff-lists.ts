/**
 * Who works here, as the sign-in screen and the staff list show them. Anyone may ask, signed in or not: the people are
 * shown to choose from, and each row tells whether the viewer may manage them.
 */

import type { Db } from '../database/tables.ts'
import { byCodeUnits } from '../log/position.ts'
import { type RegistrationView, readRegistrations, registrationView } from '../medicines/registrations.ts'
import {
  type ListPage,
  optionalText,
  pageSize,
  readChoice,
  STAFF_FILTERS,
  STAFF_SORTS,
  textWords,
} from '../vocabulary/lists.ts'
import { offsetPage, readOffset } from '../vocabulary/paging.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { type Actor, mayManage, permissionsOf, type Role } from './actor.ts'
import { hasWordFrom } from './names.ts'
import { readRoles } from './roles.ts'
import { readLockouts } from './sign-in.ts'
import { readStaffHere } from './staff-members.ts'

export interface StaffView {
  staffMemberId: string
  name: string
  owner: boolean
  roleIds: string[]
  mustChangePin: boolean
  /** When their lockout on this PC ends. */
  lockedUntil: number | null
  pharmacistRegistration: RegistrationView | null
  /** Whether the person who is signed in here may manage them. */
  manageable: boolean
}

export interface StaffListsDeps {
  db: Db
  scope: Scope
  device: { id: string }
  clock: { correctedNow(): number }
  today: () => string
  signedIn: (db: Db, roles?: readonly Role[]) => Promise<Actor | null>
}

export interface StaffQuestion {
  text?: string
  filter?: (typeof STAFF_FILTERS)[number] | null
  roleId?: string | null
  sort?: (typeof STAFF_SORTS)[number] | null
  limit?: number
  after?: string | null
}

export const openStaffLists = ({ db, scope, device, clock, today, signedIn }: StaffListsDeps) => {
  /** Everyone who works here, in the order of their names. */
  const staffViews = async (): Promise<StaffView[]> => {
    const staff = await readStaffHere(db, scope)
    const roles = await readRoles(db, scope.businessId)
    const viewer = await signedIn(db, roles)
    const lockouts = await readLockouts(db, device.id, clock.correctedNow())
    const registrations = await readRegistrations(
      db,
      staff.map(({ staffMemberId }) => staffMemberId),
    )
    const day = today()
    return staff.map(person => {
      const { staffMemberId, name, owner, roleIds, mustChangePin } = person
      const registration = registrations.get(staffMemberId)
      const manager = viewer?.permissions.has('manageStaff') ? viewer : null
      return {
        staffMemberId,
        name,
        owner,
        roleIds,
        mustChangePin,
        lockedUntil: lockouts.get(staffMemberId) ?? null,
        pharmacistRegistration: registration ? registrationView(registration, day) : null,
        manageable:
          manager !== null && mayManage(manager, { staff: person, permissions: new Set(permissionsOf(person, roles)) }),
      }
    })
  }

  return {
    queries: {
      staff: staffViews,

      staffMembers: async (question: StaffQuestion): Promise<ListPage<StaffView>> => {
        const offset = readOffset(question.after)
        const limit = pageSize(question.limit)
        const words = textWords(question.text)
        const isMeant = FILTERS[readChoice(STAFF_FILTERS, question.filter, 'all', 'filter of staff')]
        const roleId = optionalText(question.roleId, 'A Role')
        const sort = readChoice(STAFF_SORTS, question.sort, 'name', 'order of staff')

        const matching = (await staffViews())
          .filter(person => isMeant(person) && words.every(word => hasWordFrom(person.name, word)))
          .filter(({ roleIds }) => roleId === null || roleIds.includes(roleId))
          .sort(byLowerCasedName)
        if (sort === 'nameDescending') matching.reverse()
        return offsetPage(matching.slice(offset, offset + limit + 1), offset, limit, matching.length)
      },
    },
  }
}

const FILTERS: Record<(typeof STAFF_FILTERS)[number], (person: StaffView) => boolean> = {
  all: () => true,
  owners: ({ owner }) => owner,
  pharmacists: ({ pharmacistRegistration }) => pharmacistRegistration !== null,
  oneTimePin: ({ mustChangePin }) => mustChangePin,
  lockedOut: ({ lockedUntil }) => lockedUntil !== null,
}

const byLowerCasedName = (a: StaffView, b: StaffView): number =>
  byCodeUnits(a.name.toLowerCase(), b.name.toLowerCase()) || byCodeUnits(a.staffMemberId, b.staffMemberId)
