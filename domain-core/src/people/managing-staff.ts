/**
 * Adding people, giving them roles, removing them and resetting their PINs. A person who manages staff can do so only for
 * people who may do no more than they, and with roles that allow no more than theirs.
 */

import type { Db, Transaction } from '../database/tables.ts'
import { canonicalJson } from '../log/canonical-json.ts'
import { formId, refuseOtherwise } from '../log/sent-again.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import type { WriteAs } from './actor.ts'
import {
  type Actor,
  type ActorFor,
  mayGive,
  mayManage,
  type RequireOwner,
  type Role,
  type StaffMember,
} from './actor.ts'
import { cleanName, isSameName } from './names.ts'
import { checkNewPin, type PinHasher } from './pins.ts'
import { readRoles } from './roles.ts'
import { readStaffHere, readStaffMember } from './staff-members.ts'

export interface ManagingStaffDeps {
  scope: Scope
  ids: { next(): string }
  pins: PinHasher
  writeAs: WriteAs
  requireOwner: RequireOwner
  actorFor: ActorFor
}

export const openManagingStaff = (deps: ManagingStaffDeps) => {
  const { scope, ids, pins, writeAs, requireOwner, actorFor } = deps
  const { businessId, pharmacyId } = scope

  const manageableStaff = async (trx: Db, actor: Actor, staffMemberId: string): Promise<StaffMember> => {
    const target = typeof staffMemberId === 'string' ? await actorFor(trx, staffMemberId) : null
    if (!target) return refuse('unknownStaffMember', `No Staff Member ${staffMemberId} here.`)
    if (!mayManage(actor, target)) refuse('notPermitted', "You can't change someone who can do more than you.")
    return target.staff
  }

  const refuseTakenName = async (trx: Transaction, name: string) => {
    const here = await readStaffHere(trx, scope)
    if (here.some(staff => isSameName(staff.name, name))) {
      refuse('staffNameTaken', `Someone called ${name} already works here.`)
    }
  }

  /**
   * Answers whether the form has been sent before. Its PIN must be the one on record, since the new person is told the
   * form's.
   */
  const isAddedAlready = async (
    trx: Transaction,
    staffMemberId: string,
    { oneTimePin, ...typed }: { name: string; owner: boolean; roleIds: string[]; oneTimePin: string },
  ): Promise<boolean> => {
    const held = await readStaffMember(trx, scope, staffMemberId)
    if (!held) return false
    const { name, owner, roleIds, mustChangePin, pinHash } = held
    const isSame = mustChangePin && canonicalJson({ name, owner, roleIds }) === canonicalJson(typed)
    return (isSame && (await pins.verify(oneTimePin, pinHash))) || refuseOtherwise()
  }

  return {
    commands: {
      addStaffMember: async (person: {
        /** Made by the form: sent again under the same id, they are added once. */
        staffMemberId?: string
        name: string
        owner?: boolean
        roleIds?: readonly string[]
        oneTimePin: string
      }) => {
        const name = checkStaffName(person.name)
        const owner = person.owner === true
        const roleIds = roleIdList(person.roleIds)
        if (!owner && roleIds.length === 0) refuse('invalidStaffMember', 'Give them at least one Role.')
        const oneTimePin = checkNewPin(person.oneTimePin)
        const pinHash = await pins.hash(oneTimePin)
        const staffMemberId = formId(person.staffMemberId, ids)
        await writeAs('manageStaff', async (trx, add, actor) => {
          if (owner) requireOwner(actor)
          refuseOverGrant(actor, roleIds, await readRoles(trx, businessId))
          if (await isAddedAlready(trx, staffMemberId, { name, owner, roleIds, oneTimePin })) return
          await refuseTakenName(trx, name)
          await add('staffMemberAdded', {
            staffMemberId,
            businessId,
            name,
            owner,
            pharmacyId,
            roleIds,
            pinHash,
            pinIsOneTime: true,
            by: actor.staff.staffMemberId,
          })
        })
        return { staffMemberId }
      },

      setStaffRoles: async (set: { staffMemberId: string; roleIds: readonly string[] }) => {
        const roleIds = roleIdList(set.roleIds)
        await writeAs('manageStaff', async (trx, add, actor) => {
          const target = await manageableStaff(trx, actor, set.staffMemberId)
          if (!target.owner && roleIds.length === 0) {
            refuse('invalidStaffMember', 'Give them at least one Role, or remove them.')
          }
          refuseOverGrant(actor, roleIds, await readRoles(trx, businessId))
          await add('staffRolesSet', {
            staffMemberId: target.staffMemberId,
            pharmacyId,
            roleIds,
            previousRoleIds: target.roleIds,
            by: actor.staff.staffMemberId,
          })
        })
        return {}
      },

      removeStaffMember: async ({ staffMemberId }: { staffMemberId: string }) => {
        await writeAs('manageStaff', async (trx, add, actor) => {
          const by = actor.staff.staffMemberId
          await manageableStaff(trx, actor, staffMemberId)
          if (staffMemberId === by) refuse('cannotRemoveSelf', "You can't remove yourself.")
          await add('staffMemberRemoved', { staffMemberId, pharmacyId, by })
        })
        return {}
      },

      resetPin: async ({ staffMemberId, oneTimePin }: { staffMemberId: string; oneTimePin: string }) => {
        const pinHash = await pins.hash(checkNewPin(oneTimePin))
        await writeAs('manageStaff', async (trx, add, actor) => {
          await manageableStaff(trx, actor, staffMemberId)
          await add('pinReset', { staffMemberId, pinHash, by: actor.staff.staffMemberId })
        })
        return {}
      },
    },
  }
}

const refuseOverGrant = (actor: Actor, roleIds: readonly string[], roles: readonly Role[]): void => {
  for (const roleId of roleIds) {
    const role = roles.find(one => one.roleId === roleId)
    if (!role) refuse('unknownRole', `There is no Role ${roleId}.`)
    if (!mayGive(actor, role)) {
      refuse('overGrant', `You can't give the ${role.name} Role: it has Permissions you don't hold.`)
    }
  }
}

const STAFF_NAME_MAX = 60

export const checkStaffName = (name: unknown): string =>
  cleanName(name, 'invalidStaffMember', 'A Staff Member', STAFF_NAME_MAX)

const roleIdList = (value: unknown): string[] => {
  if (value === undefined) return []
  if (!Array.isArray(value) || !value.every(id => typeof id === 'string')) {
    return refuse('invalidStaffMember', 'Roles are given by their ids.')
  }
  return [...new Set(value)]
}
