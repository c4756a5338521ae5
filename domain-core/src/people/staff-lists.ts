/**
 * Who works here, as the sign-in screen and the staff list show them. Anyone may ask, signed in or not: the people are
 * shown to choose from, and each row tells whether the viewer may manage them.
 */
import { sql } from 'kysely'
import { holdsText, textsOf } from '../database/dialect.ts'
import type { Db } from '../database/tables.ts'
import { type RegistrationView, readRegistrations, registrationView } from '../medicines/registrations.ts'
import {
  type ListPage,
  optionalText,
  pageSize,
  readChoice,
  STAFF_FILTERS,
  STAFF_SORTS,
  searchWords,
} from '../vocabulary/lists.ts'
import { countRows, likePattern, offsetPage, readOffset } from '../vocabulary/paging.ts'
import { type Actor, mayManage, permissionsOf, type Role, type StaffMember } from './actor.ts'
import { readRoles } from './roles.ts'
import { readLockouts } from './sign-in.ts'
import { readStaffHere, staffWithRolesHere, toStaffMember } from './staff-members.ts'

export interface StaffView {
  staffMemberId: string
  name: string
  owner: boolean
  roleIds: string[]
  mustChangePin: boolean
  /** When their lockout on this PC ends. */
  lockedUntil: number | null
  pharmacistRegistration: RegistrationView | null
  /** Whether whoever is signed in here may manage them. */
  manageable: boolean
}

export interface StaffListsDeps {
  db: Db
  scope: { businessId: string; pharmacyId: string }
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
  const staffViews = async (staff: readonly StaffMember[]): Promise<StaffView[]> => {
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
      staff: async () => staffViews(await readStaffHere(db, scope)),

      staffMembers: async (question: StaffQuestion): Promise<ListPage<StaffView>> => {
        const offset = readOffset(question.after)
        const limit = pageSize(question.limit)
        const words = searchWords(question.text)
        const filter = readChoice(STAFF_FILTERS, question.filter, 'all', 'filter of staff')
        const roleId = optionalText(question.roleId, 'A Role')
        const sort = readChoice(STAFF_SORTS, question.sort, 'name', 'order of staff')

        const lockedOut = [...(await readLockouts(db, device.id, clock.correctedNow())).keys()]
        const matching = matchingStaff(db, scope, { words, filter, roleId, lockedOut })
        const direction = sort === 'name' ? 'asc' : 'desc'
        const rows = await matching
          .orderBy(sql`lower(staff_members.name)`, direction)
          .orderBy('staff_members.id', direction)
          .limit(limit + 1)
          .offset(offset)
          .execute()
        const { rows: shown, ...page } = offsetPage(rows, offset, limit, await countRows(matching))
        return { ...page, rows: await staffViews(shown.map(toStaffMember)) }
      },
    },
  }
}

interface Matching {
  words: readonly string[]
  filter: (typeof STAFF_FILTERS)[number]
  roleId: string | null
  lockedOut: readonly string[]
}

const matchingStaff = (db: Db, scope: StaffListsDeps['scope'], { words, filter, roleId, lockedOut }: Matching) => {
  const ownersAndHolders = staffWithRolesHere(db, scope).where(({ eb, or, and }) =>
    or([eb('owner', '=', 1), and([eb('staff_roles.removed', '=', 0), eb('staff_roles.role_ids', '!=', '[]')])]),
  )
  let staff = ownersAndHolders
  for (const word of words) staff = staff.where(sql<boolean>`${nameWords} like ${likePattern('% ', word)}`)
  if (roleId !== null) {
    const holds = holdsText(db, sql.ref('staff_roles.role_ids'), JSON.stringify(roleId))
    staff = staff.where('staff_roles.removed', '=', 0).where(holds)
  }
  switch (filter) {
    case 'all':
      return staff
    case 'owners':
      return staff.where('owner', '=', 1)
    case 'oneTimePin':
      return staff.where('pin_one_time', '=', 1)
    case 'pharmacists':
      return staff.where('staff_members.id', 'in', registered =>
        registered.selectFrom('pharmacist_registrations').select('staff_member_id').where('number', 'is not', null),
      )
    case 'lockedOut':
      return staff.where(sql<boolean>`staff_members.id in ${textsOf(db, lockedOut)}`)
  }
}

/** Words are typed without the marks inside a name: Osei-Bonsu is found by both its parts, as it is typed. */
const nameWords = sql`' ' || replace(replace(replace(lower(staff_members.name), '-', ' '), '''', ' '), '’', ' ')`
