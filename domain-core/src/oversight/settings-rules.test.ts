import {
  entriesOf,
  type Happening,
  hearInEveryOrder,
  openCountedSqlite,
  openPc,
  type PharmacyPc,
} from '@corvessa/testing'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { applyContribution } from '../catalogue/contributions.ts'
import { FIRST_CHANGE } from '../log/position.ts'

interface Case {
  deeds: Happening[]
  stands: unknown
  /** Whose changes were lost, each with the one that overruled it: "a to b". */
  lost?: string[]
  /** What a role allowed from each change on, by position. */
  allowed?: string[][]
}

let listener: PharmacyPc
beforeAll(async () => {
  listener = await openPc('listener')
})
afterAll(() => listener.close())

const lostChanges = async () => {
  const flags = await listener.db
    .selectFrom('exceptions')
    .select(['staff_member_id', 'by'])
    .where('kind', '=', 'lostChange')
    .orderBy('position')
    .execute()
  return flags.map(({ staff_member_id: lost, by }) => `${lost} to ${by}`)
}

const allowedSince = async () => {
  const changes = listener.db.selectFrom('role_history').select('permissions').where('position', '>', FIRST_CHANGE)
  return (await changes.orderBy('position').execute()).map(({ permissions }) => JSON.parse(permissions))
}

/** The value that the case is about, from the first of these tables that has a row. */
const standing = async () => {
  const { db } = listener
  const [setting] = await db.selectFrom('pharmacy_settings').select('value').execute()
  if (setting) return JSON.parse(setting.value)
  const [patient] = await db.selectFrom('patients').select(['name', 'phone']).execute()
  if (patient) return patient
  const [person] = await db.selectFrom('staff_roles').select('role_ids').execute()
  if (person) return JSON.parse(person.role_ids)
  const [role] = await db.selectFrom('roles').select(['name', 'permissions']).execute()
  return role && { name: role.name, permissions: JSON.parse(role.permissions) }
}

const sets = (expiringSoonDays: number) => ({
  type: 'pharmacySettingsSet',
  version: 9,
  payload: { pharmacyId: 'here', expiringSoonDays },
})
/** Replaces what the change had seen by a broken PC's claim: up to which sequence of each PC. */
const claims = (does: Happening['does'], seen: Record<string, number>) => ({
  ...does,
  payload: { ...does.payload, seen: Object.entries(seen) },
})
const defines = (name: string, permissions: string[]) => ({
  type: 'roleDefined',
  version: 1,
  payload: { roleId: 'r', businessId: 'business', name, permissions },
})
const renames = (name: string) => ({ type: 'roleChanged', version: 2, payload: { roleId: 'r', name } })
const allows = (permissions: string[], previousPermissions: string[]) => ({
  type: 'roleChanged',
  version: 2,
  payload: { roleId: 'r', permissions, previousPermissions },
})
const adds = (roleIds: string[]) => ({
  type: 'staffMemberAdded',
  version: 1,
  payload: {
    staffMemberId: 's',
    businessId: 'business',
    name: 'Esi',
    owner: false,
    pharmacyId: 'here',
    roleIds,
    pinHash: 'hash',
    pinIsOneTime: true,
  },
})
const gives = (roleIds: string[], previousRoleIds: string[]) => ({
  type: 'staffRolesSet',
  version: 2,
  payload: { staffMemberId: 's', pharmacyId: 'here', roleIds, previousRoleIds },
})
const addsPatient = {
  type: 'patientAdded',
  version: 1,
  payload: { patientId: 'p', businessId: 'business', homePharmacyId: 'here', name: 'Adwoa', phone: '024' },
}
const changesPatient = (change: object) => ({
  type: 'patientChanged',
  version: 2,
  payload: { patientId: 'p', ...change },
})

const cases: Record<string, Case> = {
  'of two changes made apart the later stands, and the earlier is lost': {
    deeds: [
      { pc: 'a', at: 1, does: sets(60) },
      { pc: 'b', at: 2, does: sets(30) },
    ],
    stands: 30,
    lost: ['a to b'],
  },
  'two that say the same lose nothing': {
    deeds: [
      { pc: 'a', at: 1, does: sets(30) },
      { pc: 'b', at: 2, does: sets(30) },
    ],
    stands: 30,
  },
  'who had seen the other stands, even with a clock that is behind': {
    deeds: [
      { pc: 'a', at: 20, does: sets(60) },
      { pc: 'b', at: 2, saw: ['a'], does: sets(30) },
    ],
    stands: 30,
  },
  'a PC never loses to itself': {
    deeds: [
      { pc: 'a', at: 1, does: sets(60) },
      { pc: 'a', at: 2, does: sets(30) },
    ],
    stands: 30,
  },
  'all who were overruled unseen are lost, each once, to the first who did it': {
    deeds: [
      { pc: 'a', at: 1, does: sets(60) },
      { pc: 'b', at: 2, does: sets(30) },
      { pc: 'c', at: 3, does: sets(45) },
    ],
    stands: 45,
    lost: ['a to b', 'b to c'],
  },
  'who has seen both sides settles it': {
    deeds: [
      { pc: 'a', at: 10, does: sets(60) },
      { pc: 'b', at: 12, does: sets(30) },
      { pc: 'c', at: 1, saw: ['a', 'b'], does: sets(45) },
    ],
    stands: 45,
    lost: ['a to b'],
  },
  'a change by an old program, which told nothing of what it had seen, overrules without loss': {
    deeds: [
      { pc: 'a', at: 1, does: sets(60) },
      { pc: 'b', at: 2, does: { ...sets(30), payload: { ...sets(30).payload, seen: undefined } } },
    ],
    stands: 30,
  },
  'nor does one that tells of it what makes no sense harm those that come after': {
    deeds: [
      { pc: 'a', at: 1, does: sets(60) },
      { pc: 'b', at: 2, does: { ...sets(30), payload: { ...sets(30).payload, seen: [['a', 999], null] } } },
      { pc: 'c', at: 3, does: sets(45) },
    ],
    stands: 45,
    lost: ['b to c'],
  },
  'of two that claim to have seen each other the later stands, and gives way to who comes after both': {
    deeds: [
      { pc: 'a', at: 1, does: claims(sets(60), { b: 1 }) },
      { pc: 'b', at: 2, does: claims(sets(30), { a: 1 }) },
      { pc: 'c', at: 3, does: sets(45) },
    ],
    stands: 45,
    lost: ['b to c'],
  },
  'so do three that claim it in a circle': {
    deeds: [
      { pc: 'a', at: 1, does: claims(sets(60), { b: 1 }) },
      { pc: 'b', at: 2, does: claims(sets(30), { c: 1 }) },
      { pc: 'c', at: 3, does: claims(sets(45), { a: 1 }) },
      { pc: 'c', at: 4, does: claims(sets(90), {}) },
    ],
    stands: 90,
    lost: ['b to c'],
  },
  'who claims to have seen all that is still to come gives way to who comes later': {
    deeds: [
      { pc: 'a', at: 1, does: sets(60) },
      { pc: 'b', at: 2, does: claims(sets(30), { a: 999, b: 999, c: 999 }) },
      { pc: 'c', at: 3, saw: ['a', 'b'], does: sets(45) },
      { pc: 'a', at: 4, saw: ['b'], does: sets(90) },
    ],
    stands: 90,
    lost: ['c to a'],
  },
  'who claims to have seen a PC that does not exist has seen nothing more': {
    deeds: [
      { pc: 'a', at: 1, does: sets(60) },
      { pc: 'b', at: 2, does: claims(sets(30), { nobody: 999 }) },
    ],
    stands: 30,
    lost: ['a to b'],
  },
  'what was taken from a role stays away from whoever did not know, whatever the others claim': {
    deeds: [
      { pc: 'a', at: 1, does: defines('Cashier', ['sell', 'exportData']) },
      { pc: 'a', at: 2, does: claims(allows(['sell'], ['sell', 'exportData']), { b: 999 }) },
      { pc: 'b', at: 3, does: claims(allows(['sell', 'receiveAlerts'], ['sell']), { a: 999 }) },
      { pc: 'c', at: 4, does: allows(['sell', 'exportData', 'receiveStock'], ['sell', 'exportData']) },
    ],
    stands: { name: 'Cashier', permissions: ['sell', 'receiveStock'] },
    lost: ['b to c'],
  },
  'a change by one who knew only the earlier is made after it, before others of that time': {
    deeds: [
      { pc: 'a', at: 20, does: sets(60) },
      { pc: 'b', at: 1, saw: ['a'], does: sets(30) },
      { pc: 'c', at: 5, does: sets(45) },
    ],
    stands: 30,
    lost: ['c to a'],
  },
  'what one took from a role stays away when another only adds to it': {
    deeds: [
      { pc: 'a', at: 1, does: defines('Cashier', ['sell', 'exportData']) },
      { pc: 'a', at: 2, does: allows(['sell'], ['sell', 'exportData']) },
      { pc: 'b', at: 3, saw: [], does: allows(['sell', 'exportData', 'receiveAlerts'], ['sell', 'exportData']) },
    ],
    stands: { name: 'Cashier', permissions: ['sell', 'receiveAlerts'] },
    lost: ['a to b'],
  },
  'also when whoever took it changed the role again since': {
    deeds: [
      { pc: 'a', at: 1, does: defines('Cashier', ['sell', 'exportData']) },
      { pc: 'a', at: 2, does: allows(['sell'], ['sell', 'exportData']) },
      { pc: 'a', at: 3, does: allows(['sell', 'receiveStock'], ['sell']) },
      { pc: 'b', at: 4, does: allows(['sell', 'exportData', 'receiveAlerts'], ['sell', 'exportData']) },
    ],
    stands: { name: 'Cashier', permissions: ['sell', 'receiveAlerts'] },
    lost: ['a to b'],
  },
  'until somebody who knows of it gives it back': {
    deeds: [
      { pc: 'a', at: 1, does: defines('Cashier', ['sell', 'exportData']) },
      { pc: 'a', at: 2, does: allows(['sell'], ['sell', 'exportData']) },
      { pc: 'c', at: 3, saw: ['a'], does: allows(['sell', 'exportData'], ['sell']) },
      { pc: 'b', at: 4, does: allows(['sell', 'exportData', 'receiveAlerts'], ['sell', 'exportData']) },
    ],
    stands: { name: 'Cashier', permissions: ['sell', 'exportData', 'receiveAlerts'] },
    lost: ['c to b'],
  },
  'who knows of it only from a third gives it back too': {
    deeds: [
      { pc: 'a', at: 1, does: defines('Cashier', ['sell', 'exportData']) },
      { pc: 'a', at: 2, does: allows(['sell'], ['sell', 'exportData']) },
      { pc: 'b', at: 3, saw: ['a'], does: allows(['sell', 'receiveStock'], ['sell']) },
      { pc: 'c', at: 4, saw: ['b'], does: allows(['sell', 'exportData'], ['sell', 'receiveStock']) },
    ],
    stands: { name: 'Cashier', permissions: ['sell', 'exportData'] },
  },
  'what a fast PC allowed holds at no time after others who knew of it changed it': {
    deeds: [
      { pc: 'a', at: 30, does: defines('Cashier', ['sell']) },
      { pc: 'a', at: 31, does: allows(['sell', 'exportData'], ['sell']) },
      { pc: 'b', at: 1, saw: ['a'], does: allows(['sell'], ['sell', 'exportData']) },
      { pc: 'b', at: 2, saw: ['a'], does: allows(['sell', 'receiveStock'], ['sell']) },
    ],
    stands: { name: 'Cashier', permissions: ['sell', 'receiveStock'] },
    allowed: [['sell'], ['sell', 'receiveStock'], ['sell', 'receiveStock']],
  },
  'the last who took something away from a role has the last word': {
    deeds: [
      { pc: 'b', at: 1, does: defines('Cashier', ['sell', 'exportData']) },
      { pc: 'b', at: 2, does: allows(['sell', 'exportData', 'receiveAlerts'], ['sell', 'exportData']) },
      { pc: 'a', at: 3, does: allows(['sell'], ['sell', 'exportData']) },
    ],
    stands: { name: 'Cashier', permissions: ['sell'] },
    lost: ['b to a'],
  },
  'a role defined on a fast PC is renamed and cut by whoever knows it': {
    deeds: [
      { pc: 'a', at: 30, does: defines('Cashier', ['sell', 'exportData']) },
      { pc: 'b', at: 1, saw: ['a'], does: renames('Till') },
      { pc: 'b', at: 2, saw: ['a'], does: allows(['sell'], ['sell', 'exportData']) },
    ],
    stands: { name: 'Till', permissions: ['sell'] },
  },
  'of two definitions the earlier holds until the role is changed': {
    deeds: [
      { pc: 'a', at: 30, does: defines('Manager', ['sell', 'exportData']) },
      { pc: 'c', at: 40, does: defines('Boss', ['sell']) },
      { pc: 'b', at: 1, saw: ['a'], does: allows(['sell'], ['sell', 'exportData']) },
    ],
    stands: { name: 'Manager', permissions: ['sell'] },
  },
  'roles given to a person added on a fast PC hold, and those taken away stay away': {
    deeds: [
      { pc: 'a', at: 30, does: adds(['manager', 'counterStaff']) },
      { pc: 'b', at: 1, saw: ['a'], does: gives(['counterStaff'], ['manager', 'counterStaff']) },
      { pc: 'c', at: 2, saw: ['a'], does: gives(['manager', 'counterStaff', 'r'], ['manager', 'counterStaff']) },
    ],
    stands: ['counterStaff', 'r'],
    lost: ['b to c'],
  },
  'a patient added on a fast PC takes the changes of whoever knows them': {
    deeds: [
      { pc: 'a', at: 30, does: addsPatient },
      { pc: 'b', at: 1, saw: ['a'], does: changesPatient({ name: 'Adwoa Sarpong' }) },
      { pc: 'c', at: 2, saw: ['a', 'b'], does: changesPatient({ phone: null }) },
    ],
    stands: { name: 'Adwoa Sarpong', phone: null },
  },
}

describe('of changes made on PCs apart, whatever is heard of first', () => {
  test.each(Object.entries(cases))('%s', async (_, { deeds, stands, lost = [], allowed }) => {
    await hearInEveryOrder(listener, deeds, async order => {
      expect(await standing(), order).toEqual(stands)
      expect(await lostChanges(), order).toEqual(lost)
      if (allowed) expect(await allowedSince(), order).toEqual(allowed)
    })
  })
})

test.each<[string, Record<string, number>]>([
  ['nothing', {}],
  ['all that is still to come', { a: 999, b: 999 }],
])('after many changes by a PC that claims to have seen %s, one more takes no longer', async (_, seen) => {
  const { db, work } = openCountedSqlite()
  const { core, close } = await openPc('listener', { db })
  const workOf = async (deed: () => Promise<void>): Promise<number> => {
    const before = work()
    await deed()
    return work() - before
  }
  const entries = entriesOf(
    [
      { pc: 'a', at: 1, does: defines('Cashier', ['sell', 'exportData']) },
      { pc: 'a', at: 2, does: allows(['sell'], ['sell', 'exportData']) },
      { pc: 'a', at: 999, does: allows(['sell', 'receiveStock'], ['sell']) },
      ...Array.from({ length: 200 }, (_, time): Happening => {
        const turns = [
          ['sell', 'exportData'],
          ['sell', 'receiveAlerts'],
        ]
        return { pc: 'b', at: 3 + time, does: claims(allows(turns[time % 2]!, turns[(time + 1) % 2]!), seen) }
      }),
    ],
    core.device.pharmacyId,
  )
  const hear = (from: number, upTo: number) =>
    workOf(async () => {
      for (const entry of entries.slice(from, upTo)) await core.log.receive([entry])
    })
  await hear(0, 13)
  const early = await hear(13, 23)
  await hear(23, 103)
  const half = await workOf(core.rebuildProjections)
  await hear(103, 193)
  expect(await hear(193, 203)).toBeLessThan(1.2 * early)
  expect(await workOf(core.rebuildProjections)).toBeLessThan(2.2 * half)
  await close()
})

test("a product's attribute that was overruled does not come back with the business's list", async () => {
  const sets = (medicineClass: string) => ({
    type: 'regulatoryAttributesSet',
    version: 3,
    payload: { productId: 'p', medicineClass },
  })
  const hear = async (contributions: { at: string; medicineClass: string }[]) => {
    await listener.db.transaction().execute(async trx => {
      for (const fact of contributions) await applyContribution(trx, { kind: 'attributes', productId: 'p', ...fact })
    })
    return (await listener.db.selectFrom('product_settings').select('value').executeTakeFirstOrThrow()).value
  }
  const deeds: Happening[] = [
    { pc: 'a', at: 20, does: sets('A') },
    { pc: 'b', at: 1, saw: ['a'], does: sets('B') },
  ]
  await hearInEveryOrder(listener, deeds, async order => {
    const { position } = await listener.db
      .selectFrom('setting_changes')
      .select('position')
      .where('device_id', '=', 'a')
      .executeTakeFirstOrThrow()
    expect(await hear([{ at: position, medicineClass: 'A' }]), order).toBe('"B"')
  })
  expect(await hear([{ at: '1', medicineClass: 'C' }])).toBe('"C"')
})
