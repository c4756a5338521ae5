/**
 * The people who work in the pharmacies of the business, and what they may do in each.
 *
 * If a person was added several times, the earliest adding by position counts, and its roles only until others are set. A
 * removal is final: roles set later do not undo it, and an owner who was removed is never an owner again, even when the
 * removal comes to a PC first. But not every removal of an owner counts: see removals.ts.
 */

import { prepared } from '../database/prepared.ts'
import { integer, orNull, type Row, table, text } from '../database/table.ts'
import type { Db } from '../database/tables.ts'
import { asAdded, FIRST_CHANGE } from '../log/position.ts'
import { entryType } from '../projections/entry-type.ts'
import { fields, isFlag, isText, listOf, maybe, orNone } from '../projections/payload-fields.ts'
import type { Held, SettingKind } from '../projections/setting-kind.ts'
import { isPlainId } from '../vocabulary/checks.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { type StaffMember, worksHere } from './actor.ts'
import { byName } from './names.ts'
import { noteRemoval } from './removals.ts'
import { keepFirstPin } from './standing-pin.ts'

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

export const staffRoles = table(
  'staff_roles',
  {
    staff_member_id: text,
    pharmacy_id: text,
    /** JSON list of role ids. */
    role_ids: text,
    /**
     * The position of the entry that set the roles. That of the adding is marked as added. While only a removal is known, it
     * is that one's.
     */
    set_at: text,
    removed: integer,
    /** The position of the removal that counts. */
    removed_at: orNull(text),
  },
  ['staff_member_id', 'pharmacy_id'],
)

/** The roles of each person at each pharmacy, from a position on. */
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

export interface StaffMemberAdded {
  staffMemberId: string
  businessId: string
  name: string
  owner: boolean
  pharmacyId: string
  roleIds: string[]
  pinHash: string
  pinIsOneTime: boolean
  /** Null for the first owner. */
  by: string | null
}

export interface StaffRolesSet {
  staffMemberId: string
  pharmacyId: string
  roleIds: string[]
  /** Early entries lack it. */
  previousRoleIds?: string[]
  by: string
}

export interface StaffMemberRemoved {
  staffMemberId: string
  pharmacyId: string
  by: string
}

export const staffMemberEntries = {
  staffMemberAdded: entryType<StaffMemberAdded>({
    version: 1,
    carries: fields<StaffMemberAdded>({
      staffMemberId: isPlainId,
      businessId: isText,
      name: isText,
      owner: isFlag,
      pharmacyId: isText,
      roleIds: listOf(isText),
      pinHash: isText,
      pinIsOneTime: isFlag,
      by: orNone(isText),
    }),
    needs: ({ owner }) => (owner ? 'owner' : 'manageStaff'),
    exception: ({ payload: { staffMemberId, by } }) =>
      by === null ? null : { kind: 'staffChange', staffMemberId, by },
    introduces: ({ payload: { staffMemberId, pharmacyId } }) => [
      { kind: 'staffRoles', id: rolesSubject(staffMemberId, pharmacyId) },
    ],
    activity: ({ by, staffMemberId, name }) => ({
      activityType: 'staff',
      staffMemberId: by,
      about: staffMemberId,
      subject: name,
    }),
    apply: async (trx, { payload }, position) => {
      const { staffMemberId, businessId, name, owner, pharmacyId, pinHash } = payload
      const removed = await removedAnywhere.first(trx, { id: staffMemberId })
      await addStaffMember(trx, {
        id: staffMemberId,
        business_id: businessId,
        name,
        owner: Number(owner && !removed),
        owner_set_at: position,
        pin_hash: pinHash,
        pin_one_time: Number(payload.pinIsOneTime),
        pin_set_at: position,
      })
      const one_time = Number(payload.pinIsOneTime)
      await keepFirstPin(trx, { staff_member_id: staffMemberId, position, pin_hash: pinHash, one_time })
      const at = { staff_member_id: staffMemberId, pharmacy_id: pharmacyId, role_ids: JSON.stringify(payload.roleIds) }
      await setRoles(trx, { ...at, set_at: asAdded(position), removed: 0, removed_at: null })
      await noteHistory(trx, { ...at, position, owner: Number(owner) })
    },
  }),

  staffRolesSet: entryType<StaffRolesSet>({
    version: 2,
    carries: fields<StaffRolesSet>({
      staffMemberId: isText,
      pharmacyId: isText,
      roleIds: listOf(isText),
      previousRoleIds: maybe(listOf(isText)),
      by: isText,
    }),
    needs: 'manageStaff',
    exception: ({ payload: { staffMemberId, by } }) => ({ kind: 'staffChange', staffMemberId, by }),
    settings: {
      kind: 'staffRoles',
      id: ({ staffMemberId, pharmacyId }) => rolesSubject(staffMemberId, pharmacyId),
      previous: ({ previousRoleIds }) => ({ roleIds: previousRoleIds }),
    },
    activity: ({ by, staffMemberId }) => ({ activityType: 'staff', staffMemberId: by, about: staffMemberId }),
    apply: async (trx, { payload: { staffMemberId, pharmacyId, roleIds } }, position) => {
      await setRoles(trx, {
        staff_member_id: staffMemberId,
        pharmacy_id: pharmacyId,
        role_ids: JSON.stringify(roleIds),
        set_at: position,
        removed: 0,
        removed_at: null,
      })
    },
  }),

  staffMemberRemoved: entryType<StaffMemberRemoved>({
    version: 1,
    carries: fields<StaffMemberRemoved>({ staffMemberId: isText, pharmacyId: isText, by: isText }),
    needs: 'manageStaff',
    exception: ({ payload: { staffMemberId, by } }) => ({ kind: 'staffChange', staffMemberId, by }),
    activity: ({ by, staffMemberId }) => ({ activityType: 'staff', staffMemberId: by, about: staffMemberId }),
    apply: async (trx, { payload: { staffMemberId, pharmacyId, by } }, position) => {
      await noteRemoval(trx, { staff_member_id: staffMemberId, pharmacy_id: pharmacyId, position, by })
      await removeHere(trx, {
        staff_member_id: staffMemberId,
        pharmacy_id: pharmacyId,
        role_ids: '[]',
        set_at: position,
        removed: 1,
        removed_at: position,
      })
      await endOwnership(trx, { id: staffMemberId })
    },
  }),
}

/** The roles of one person at one pharmacy, as the rules for changes made apart name them. */
const rolesSubject = (staffMemberId: string, pharmacyId: string): string => `${staffMemberId}:${pharmacyId}`

const removedAnywhere = prepared((db, p: { id: string }) =>
  db.selectFrom('staff_roles').select('pharmacy_id').where('staff_member_id', '=', p.id).where('removed', '=', 1),
)

/** An earlier adding of the same person changes everything except the PIN: see standing-pin.ts. */
const addStaffMember = prepared((db, row: Row<typeof staffMembers>) =>
  db
    .insertInto('staff_members')
    .values(row)
    .onConflict(conflict =>
      conflict
        .column('id')
        .doUpdateSet(({ ref }) => ({
          business_id: ref('excluded.business_id'),
          name: ref('excluded.name'),
          owner: ref('excluded.owner'),
          owner_set_at: ref('excluded.owner_set_at'),
        }))
        .whereRef('staff_members.owner_set_at', '>', 'excluded.owner_set_at'),
    ),
)

/** An adding gives way to every change, and to an earlier adding; a change to a later one. */
const setRoles = prepared((db, row: Row<typeof staffRoles>) =>
  db
    .insertInto('staff_roles')
    .values(row)
    .onConflict(conflict =>
      conflict
        .columns(['staff_member_id', 'pharmacy_id'])
        .doUpdateSet(({ ref }) => ({ role_ids: ref('excluded.role_ids'), set_at: ref('excluded.set_at') }))
        .where(({ eb, ref, or, and }) => {
          const given = ref('excluded.set_at')
          return or([
            eb('staff_roles.set_at', '=', ref('staff_roles.removed_at')),
            and([eb(given, '>=', FIRST_CHANGE), eb('staff_roles.set_at', '<', given)]),
            and([eb('staff_roles.set_at', '>', given), eb('staff_roles.set_at', '<', FIRST_CHANGE)]),
          ])
        }),
    ),
)

/** The first removal by position counts. The roles in the row stay as they are. */
const removeHere = prepared((db, row: Row<typeof staffRoles>) =>
  db
    .insertInto('staff_roles')
    .values(row)
    .onConflict(conflict =>
      conflict.columns(['staff_member_id', 'pharmacy_id']).doUpdateSet(({ eb, ref }) => {
        const later = eb('staff_roles.removed_at', '>', ref('excluded.removed_at'))
        return {
          removed: 1,
          set_at: eb
            .case()
            .when(eb.and([eb('staff_roles.set_at', '=', ref('staff_roles.removed_at')), later]))
            .then(ref('excluded.set_at'))
            .else(ref('staff_roles.set_at'))
            .end(),
          removed_at: eb
            .case()
            .when(eb.or([eb('staff_roles.removed_at', 'is', null), later]))
            .then(ref('excluded.removed_at'))
            .else(ref('staff_roles.removed_at'))
            .end(),
        }
      }),
    ),
)

const endOwnership = prepared((db, p: { id: string }) =>
  db.updateTable('staff_members').set({ owner: 0 }).where('id', '=', p.id),
)

const noteHistory = prepared((db, row: Row<typeof staffHistory>) =>
  db
    .insertInto('staff_history')
    .values(row)
    .onConflict(conflict =>
      conflict
        .columns(['staff_member_id', 'pharmacy_id', 'position'])
        .doUpdateSet(({ ref }) => ({ role_ids: ref('excluded.role_ids') })),
    ),
)

/** The person and the pharmacy that the id names. */
export const rolesOfSubject = (id: string): { staff: string; pharmacy: string } => {
  const colon = id.lastIndexOf(':')
  return { staff: id.slice(0, colon), pharmacy: id.slice(colon + 1) }
}

const standRoles = prepared((db, p: { staff: string; pharmacy: string; roleIds: string; at: string }) =>
  db
    .updateTable('staff_roles')
    .set({ role_ids: p.roleIds, set_at: p.at })
    .where('staff_member_id', '=', p.staff)
    .where('pharmacy_id', '=', p.pharmacy),
)

const nameOf = prepared((db, p: { id: string }) => db.selectFrom('staff_members').select('name').where('id', '=', p.id))

const rewriteHistory = prepared((db, p: Held & { staff: string; pharmacy: string }) =>
  db
    .updateTable('staff_history')
    .set({ role_ids: p.value })
    .where('staff_member_id', '=', p.staff)
    .where('pharmacy_id', '=', p.pharmacy)
    .where('position', '>', p.from)
    .where('position', '<', p.upTo)
    .where('owner', 'is', null),
)

export const staffRolesSettingKind: SettingKind = {
  fields: ['roleIds'],
  stand: async (trx, id, _field, { value, position: at }) => {
    await standRoles(trx, { ...rolesOfSubject(id), roleIds: value, at })
  },
  known: {
    by: 'name',
    read: async (trx, id) => (await nameOf.first(trx, { id: rolesOfSubject(id).staff }))?.name ?? null,
  },
  history: {
    field: 'roleIds',
    keep: async (trx, id, held) => {
      const { staff, pharmacy } = rolesOfSubject(id)
      const at = { staff_member_id: staff, pharmacy_id: pharmacy, position: held.from }
      await noteHistory(trx, { ...at, role_ids: held.value, owner: null })
      await rewriteHistory(trx, { ...held, staff, pharmacy })
    },
  },
}

/** The staff of the business, each with their roles at this pharmacy. */
const staffWithRolesHere = (db: Db, { businessId, pharmacyId }: Scope) =>
  db
    .selectFrom('staff_members')
    .leftJoin('staff_roles', join =>
      join.onRef('staff_roles.staff_member_id', '=', 'staff_members.id').on('staff_roles.pharmacy_id', '=', pharmacyId),
    )
    .selectAll('staff_members')
    .select(['staff_roles.role_ids', 'staff_roles.removed'])
    .where('staff_members.business_id', '=', businessId)

interface StaffRow extends Row<typeof staffMembers> {
  role_ids: string | null
  removed: number | null
}

const toStaffMember = (row: StaffRow): StaffMember => {
  const roleIds = row.removed === 1 ? null : row.role_ids
  return {
    staffMemberId: row.id,
    name: row.name,
    owner: row.owner === 1,
    roleIds: roleIds === null ? [] : JSON.parse(roleIds),
    isHere: roleIds !== null,
    pinHash: row.pin_hash,
    mustChangePin: row.pin_one_time === 1,
  }
}

const staffHere = prepared((db, here: Scope) => staffWithRolesHere(db, here))

const oneOfStaff = prepared((db, p: Scope & { id: string }) =>
  staffWithRolesHere(db, p).where('staff_members.id', '=', p.id),
)

/** Anyone of the business, whether they work here or not. */
export const readStaffMember = async (db: Db, here: Scope, staffMemberId: string): Promise<StaffMember | null> => {
  const { businessId, pharmacyId } = here
  const row = await oneOfStaff.first(db, { businessId, pharmacyId, id: staffMemberId })
  return row ? toStaffMember(row) : null
}

/** Someone who works here, as a command names them. */
export const findStaffHere = async (db: Db, here: Scope, staffMemberId: unknown): Promise<StaffMember> => {
  const staff = typeof staffMemberId === 'string' ? await readStaffMember(db, here, staffMemberId) : null
  return staff && worksHere(staff) ? staff : refuse('unknownStaffMember', `No Staff Member ${staffMemberId} here.`)
}

const namesOfAll = prepared((db, p: { business: string }) =>
  db.selectFrom('staff_members').select(['id', 'name']).where('business_id', '=', p.business),
)

/** The names of everyone in the business by id, also of people who have left, since records name them. */
export const readStaffNames = async (db: Db, businessId: string): Promise<Map<string, string>> =>
  new Map((await namesOfAll(db, { business: businessId })).map(({ id, name }) => [id, name]))

/** Everyone who works here, in the order of their names. */
export const readStaffHere = async (db: Db, { businessId, pharmacyId }: Scope): Promise<StaffMember[]> =>
  (await staffHere(db, { businessId, pharmacyId }))
    .map(toStaffMember)
    .filter(worksHere)
    .sort(
      byName(
        staff => staff.name,
        staff => staff.staffMemberId,
      ),
    )
