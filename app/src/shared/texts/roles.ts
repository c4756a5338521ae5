import type { Family } from './family.ts'

export const roles = {
  'roles.intro': 'Roles are shared by every pharmacy of the Business. Only Owners can change them.',
  'roles.add': 'Add a Role',
  'roles.none': 'There are no Roles yet.',
  'roles.heldBy': 'Held here by {names}',
  'roles.heldByNobody': 'Nobody here holds it yet',
  'roles.pick': 'Pick a Role to see what it allows.',
  'roles.ownersOnly': 'Only Owners can change Roles. You can see what each one allows.',
  'roles.name': 'Role name',
  'roles.nameNeeded': 'Type a name for the Role.',
  'roles.permissions': 'Permissions',
  'roles.permissionsHelp': 'Defining Roles and managing PCs are for Owners only, so they aren’t listed.',
  'roles.needPermission': 'Tick at least one Permission.',
  'roles.save': 'Save Role',
  'roles.create': 'Add Role',
  'roles.saved': 'Saved.',
  'roles.created': 'The {name} Role was added.',
} as const satisfies Family<'roles'>
