/**
 * A role is a named set of permissions that an owner gives to staff. Roles belong to the business, not to one pharmacy,
 * and are never deleted.
 *
 * Of several definitions of one role the earliest by position stands, until the role is changed: a change counts over
 * every definition, also when it is heard of first.
 */
import { prepared } from '../database/prepared.ts'
import { type Row, table, text } from '../database/table.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { asAdded, FIRST_CHANGE } from '../log/position.ts'
import type { WriteEntries } from '../log/write-entries.ts'
import { entryType } from '../projections/entry-type.ts'
import { fields, isText, listOf, maybe, orNone } from '../projections/payload-fields.ts'
import type { Held, SettingKind } from '../projections/setting-kind.ts'
import { refuse } from '../vocabulary/refusal.ts'
import { type Actor, mayGive, type RequireActor, type RequireOwner, type Role } from './actor.ts'
import { byName, cleanName, isSameName } from './names.ts'
import { inTableOrder, isPermission, type Permission } from './permissions.ts'

/**
 * The name and the permissions each have the position of the entry that set them. For the role's definition it is marked as
 * added.
 */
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

/**
 * What a role allowed from each position on, so that an entry is judged by the role as it stood when it was made. The
 * permissions from the role's definition have its position, marked as added.
 */
export const roleHistory = table('role_history', { role_id: text, position: text, permissions: text }, [
  'role_id',
  'position',
])

export interface RoleDefined {
  roleId: string
  businessId: string
  name: string
  permissions: string[]
  /** Null for the roles that every business starts with. */
  by: string | null
}

export interface RoleChanged {
  roleId: string
  name?: string
  permissions?: string[]
  previousPermissions?: string[]
  by: string
}

const ROLE_NAME_MAX = 40

export interface RolesDeps {
  db: Db
  businessId: string
  ids: { next(): string }
  writeEntries: WriteEntries
  requireActor: RequireActor
  requireOwner: RequireOwner
  signedIn: (db: Db, roles?: readonly Role[]) => Promise<Actor | null>
}

export const openRoles = ({ db, businessId, ids, writeEntries, requireActor, requireOwner, signedIn }: RolesDeps) => {
  const requireOwnerIn = async (trx: Transaction): Promise<Actor> => {
    const actor = await requireActor(trx)
    requireOwner(actor)
    return actor
  }

  const refuseTakenName = (name: string, others: readonly Role[]) => {
    if (others.some(role => isSameName(role.name, name)))
      refuse('roleNameTaken', `There is already a Role called ${name}.`)
  }

  return {
    commands: {
      defineRole: async (role: { name: string; permissions: readonly string[] }) => {
        const name = cleanName(role.name, 'invalidRole', 'A Role', ROLE_NAME_MAX)
        const permissions = permissionList(role.permissions)
        const roleId = ids.next()
        await writeEntries(async (trx, add) => {
          const { staff } = await requireOwnerIn(trx)
          refuseTakenName(name, await readRoles(trx, businessId))
          await add('roleDefined', { roleId, businessId, name, permissions, by: staff.staffMemberId })
        })
        return { roleId }
      },

      changeRole: async (change: { roleId: string; name?: string; permissions?: readonly string[] }) => {
        const { roleId } = change
        const name =
          change.name === undefined ? undefined : cleanName(change.name, 'invalidRole', 'A Role', ROLE_NAME_MAX)
        const permissions = change.permissions === undefined ? undefined : permissionList(change.permissions)
        await writeEntries(async (trx, add) => {
          const { staff } = await requireOwnerIn(trx)
          const known = await readRoles(trx, businessId)
          const role = known.find(one => one.roleId === roleId)
          if (!role) refuse('unknownRole', `There is no Role ${roleId}.`)
          if (name !== undefined)
            refuseTakenName(
              name,
              known.filter(one => one !== role),
            )
          const renamed = name !== undefined && name !== role.name
          const allowed = permissions !== undefined && permissions.join() !== role.permissions.join()
          if (!renamed && !allowed) return
          await add('roleChanged', {
            roleId,
            ...(renamed ? { name } : {}),
            ...(allowed ? { permissions, previousPermissions: role.permissions } : {}),
            by: staff.staffMemberId,
          })
        })
        return {}
      },
    },

    queries: {
      /** Every role, with whether the person at this PC may give it to someone. */
      roles: async () => {
        const known = await readRoles(db, businessId)
        const viewer = await signedIn(db, known)
        return known.map(role => ({ ...role, grantable: viewer !== null && mayGive(viewer, role) }))
      },
    },
  }
}

const permissionList = (value: unknown): Permission[] => {
  if (!Array.isArray(value) || !value.every(isPermission)) {
    return refuse('invalidRole', "A Role's Permissions must each be one the counter knows.")
  }
  return value.length === 0 ? refuse('invalidRole', 'A Role needs at least one Permission.') : inTableOrder(value)
}

const rolesOf = prepared((db, p: { business: string }) =>
  db.selectFrom('roles').select(['id', 'name', 'permissions']).where('business_id', '=', p.business),
)

/** Every role of the business, in the order of their names. */
export const readRoles = async (db: Db, businessId: string): Promise<Role[]> =>
  (await rolesOf(db, { business: businessId }))
    .map(({ id, name, permissions }) => ({ roleId: id, name, permissions: inTableOrder(JSON.parse(permissions)) }))
    .sort(
      byName(
        role => role.name,
        role => role.roleId,
      ),
    )

export const roleEntries = {
  roleDefined: entryType<RoleDefined>({
    version: 1,
    carries: fields<RoleDefined>({
      roleId: isText,
      businessId: isText,
      name: isText,
      permissions: listOf(isText),
      by: orNone(isText),
    }),
    needs: 'owner',
    exception: ({ payload: { by } }) => (by === null ? null : { kind: 'roleChange', by }),
    introduces: ({ payload: { roleId } }) => [{ kind: 'role', id: roleId }],
    activity: ({ by, name }) => ({ activityType: 'staff', staffMemberId: by, subject: name }),
    apply: async (trx, { payload }, position) => {
      const { roleId, businessId, name } = payload
      const permissions = JSON.stringify(payload.permissions)
      const at = asAdded(position)
      const row = { id: roleId, business_id: businessId, name, name_set_at: at, permissions, permissions_set_at: at }
      await insertRole(trx, row)
      await nameAsAdded(trx, { id: roleId, name, at })
      await allowAsAdded(trx, { id: roleId, permissions, at })
      await noteHistory(trx, { role_id: roleId, position: at, permissions })
      await belongAsAdded(trx, { id: roleId, business: businessId, at })
    },
  }),

  roleChanged: entryType<RoleChanged>({
    version: 2,
    carries: fields<RoleChanged>({
      roleId: isText,
      name: maybe(isText),
      permissions: maybe(listOf(isText)),
      previousPermissions: maybe(listOf(isText)),
      by: isText,
    }),
    needs: 'owner',
    exception: ({ payload: { by } }) => ({ kind: 'roleChange', by }),
    settings: {
      kind: 'role',
      id: ({ roleId }) => roleId,
      previous: ({ previousPermissions }) => ({ permissions: previousPermissions }),
    },
    activity: ({ by, name, roleId }) => ({ activityType: 'staff', staffMemberId: by, subject: name, roleId }),
    apply: async (trx, { payload: { roleId, name, permissions } }, position) => {
      if (name !== undefined) await rename(trx, { id: roleId, name, at: position })
      if (permissions) await allow(trx, { id: roleId, permissions: JSON.stringify(permissions), at: position })
    },
  }),
}

const insertRole = prepared((db, row: Row<typeof roles>) =>
  db
    .insertInto('roles')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)

type Renaming = { id: string; name: string; at: string }
type Allowing = { id: string; permissions: string; at: string }

const setName = (db: Db, { id, name, at }: Renaming) =>
  db.updateTable('roles').set({ name, name_set_at: at }).where('id', '=', id)

const setPermissions = (db: Db, { id, permissions, at }: Allowing) =>
  db.updateTable('roles').set({ permissions, permissions_set_at: at }).where('id', '=', id)

const rename = prepared((db, to: Renaming) => setName(db, to).where('name_set_at', '<', to.at))

const allow = prepared((db, to: Allowing) => setPermissions(db, to).where('permissions_set_at', '<', to.at))

const nameAsAdded = prepared((db, to: Renaming) =>
  setName(db, to).where('name_set_at', '>', to.at).where('name_set_at', '<', FIRST_CHANGE),
)

const allowAsAdded = prepared((db, to: Allowing) =>
  setPermissions(db, to).where('permissions_set_at', '>', to.at).where('permissions_set_at', '<', FIRST_CHANGE),
)

const belongAsAdded = prepared((db, p: { id: string; business: string; at: string }) =>
  db
    .updateTable('roles')
    .set({ business_id: p.business })
    .where('id', '=', p.id)
    .where(({ not, exists, selectFrom }) =>
      not(
        exists(selectFrom('role_history').select('position').where('role_id', '=', p.id).where('position', '<', p.at)),
      ),
    ),
)

const standName = prepared(setName)

const standPermissions = prepared(setPermissions)

const noteHistory = prepared((db, row: Row<typeof roleHistory>) =>
  db
    .insertInto('role_history')
    .values(row)
    .onConflict(conflict =>
      conflict
        .columns(['role_id', 'position'])
        .doUpdateSet(({ ref }) => ({ permissions: ref('excluded.permissions') })),
    ),
)

const rewriteHistory = prepared((db, p: Held & { id: string }) =>
  db
    .updateTable('role_history')
    .set({ permissions: p.value })
    .where('role_id', '=', p.id)
    .where('position', '>', p.from)
    .where('position', '<', p.upTo),
)

const nameOf = prepared((db, p: { id: string }) => db.selectFrom('roles').select('name').where('id', '=', p.id))

export const roleSettingKind: SettingKind = {
  fields: ['name', 'permissions'],
  stand: async (trx, id, field, { value, position: at }) => {
    if (field === 'name') await standName(trx, { id, name: JSON.parse(value), at })
    else await standPermissions(trx, { id, permissions: value, at })
  },
  known: { by: 'name', read: async (trx, id) => (await nameOf.first(trx, { id }))?.name ?? null },
  history: {
    field: 'permissions',
    keep: async (trx, id, held) => {
      await noteHistory(trx, { role_id: id, position: held.from, permissions: held.value })
      await rewriteHistory(trx, { ...held, id })
    },
  },
}
