/*
 * Lets one PC hear made-up entries of other PCs in differing orders and checks that the same
 * actions end up flagged after each. Small builders make the entries, the cases arrange them by PC
 * and clock, and `hearInEveryOrder` delivers them to the listener. `saw` names the PCs whose
 * entries the writing PC already knew. Esi is the person judged throughout.
 */
import { type Happening, hearInEveryOrder, openPc, type PharmacyPc } from '@corvessa/testing'
import { afterAll, beforeAll, expect, test } from 'vitest'

/**
 * Shared by all cases, and the flags are read without a filter by case, so a flag left over from
 * an earlier order would fail the comparison.
 */
let listener: PharmacyPc
beforeAll(async () => {
  listener = await openPc('listener')
})
afterAll(() => listener.close())

const defines = (permissions: string[], roleId = 'r') => ({
  type: 'roleDefined',
  version: 1,
  payload: { roleId, businessId: 'business', name: 'Cashier', permissions, by: null },
})
/**
 * Taking away 'sell' this way flags a later payout as 'sell', not 'lacked:sell', because the role
 * once allowed it.
 */
const allows = (permissions: string[], previousPermissions: string[]) => ({
  type: 'roleChanged',
  version: 2,
  payload: { roleId: 'r', permissions, previousPermissions, by: 'ama' },
})
/**
 * A function, because the listener exists only once `beforeAll` has run. The builders that use it,
 * and the cases, are called late for the same reason.
 */
const person = () => ({ staffMemberId: 'esi', pharmacyId: listener.core.device.pharmacyId })
const adds = (roleIds: string[], owner = false) => ({
  type: 'staffMemberAdded',
  version: 1,
  payload: {
    ...person(),
    businessId: 'business',
    name: 'Esi',
    owner,
    roleIds,
    pinHash: 'hash',
    pinIsOneTime: true,
    by: null,
  },
})
/**
 * The role 'other' is never defined and so allows nothing: a payout between the two changes of
 * roles is flagged, one after 'r' is given back is not.
 */
const gives = (roleIds: string[], previousRoleIds: string[]) => ({
  type: 'staffRolesSet',
  version: 2,
  payload: { ...person(), roleIds, previousRoleIds, by: 'ama' },
})
const removes = () => ({ type: 'staffMemberRemoved', version: 1, payload: { ...person(), by: 'ama' } })
/** The person who asks for a payout needs the right to sell. */
const paysOut = (payoutId: string) => ({
  type: 'cashPayout',
  version: 1,
  payload: {
    payoutId,
    tillSessionId: 't',
    amount: 5,
    approval: { approvalId: '1', requestedBy: 'esi', approvedBy: 'ama', approvedAt: 1, reason: 'other', note: null },
  },
})
/**
 * The right needed depends on the settings given: `coverTargetDays` alone needs
 * 'approveStockChanges', but together with `receiptPrinting` it takes an owner.
 */
const sets = (settings: object) => ({
  type: 'pharmacySettingsSet',
  version: 9,
  payload: { pharmacyId: person().pharmacyId, ...settings, by: 'esi' },
})

/**
 * `flagged` maps an entry to the reason of its flag, where 'b-2' is the second entry that PC b
 * made. The reason is 'removed', 'owner', the name of a right that the person once had, or
 * 'lacked:' and the right if they never had it.
 */
const cases: Record<string, () => { happens: Happening[]; flagged: Record<string, string> }> = {
  'whoever was removed goes on where nobody has heard of it': () => ({
    happens: [
      { pc: 'a', at: 1, does: adds([], true) },
      { pc: 'b', at: 2, saw: ['a'], does: paysOut('1') },
      { pc: 'a', at: 3, does: removes() },
      { pc: 'b', at: 4, does: paysOut('2') },
    ],
    flagged: { 'b-2': 'removed' },
  }),
  'a right is lost, or was never there': () => ({
    happens: [
      { pc: 'a', at: 1, does: defines(['sell', 'receiveStock']) },
      { pc: 'a', at: 2, does: adds(['r']) },
      { pc: 'b', at: 3, saw: ['a'], does: paysOut('1') },
      { pc: 'a', at: 4, does: allows(['receiveStock'], ['sell', 'receiveStock']) },
      { pc: 'b', at: 5, does: paysOut('2') },
      { pc: 'b', at: 6, does: sets({ coverTargetDays: 20 }) },
    ],
    flagged: { 'b-2': 'sell', 'b-3': 'lacked:approveStockChanges' },
  }),
  'roles taken away and given back count from where they were': () => ({
    happens: [
      { pc: 'a', at: 1, does: defines(['sell']) },
      { pc: 'a', at: 2, does: adds(['r']) },
      { pc: 'a', at: 3, does: gives(['other'], ['r']) },
      { pc: 'b', at: 4, saw: [], does: paysOut('1') },
      { pc: 'a', at: 5, does: gives(['r'], ['other']) },
      { pc: 'b', at: 6, does: paysOut('2') },
    ],
    flagged: { 'b-1': 'sell' },
  }),
  'an owner may do anything, others only what needs no owner': () => ({
    happens: [
      { pc: 'a', at: 1, does: defines(['approveStockChanges']) },
      { pc: 'a', at: 2, does: adds(['r']) },
      { pc: 'b', at: 3, saw: ['a'], does: sets({ coverTargetDays: 20 }) },
      { pc: 'b', at: 4, saw: ['a'], does: sets({ coverTargetDays: 20, receiptPrinting: 'always' }) },
    ],
    flagged: { 'b-2': 'owner' },
  }),
  'what a person and their role were added with counts at once, whatever the clocks': () => ({
    happens: [
      { pc: 'a', at: 1, does: adds(['r']) },
      { pc: 'c', at: 30, does: defines(['sell']) },
      { pc: 'b', at: 2, saw: ['a', 'c'], does: paysOut('1') },
      { pc: 'b', at: 5, saw: ['a', 'c'], does: allows(['receiveStock'], ['sell']) },
      { pc: 'a', at: 6, does: paysOut('2') },
      { pc: 'c', at: 40, does: paysOut('3') },
    ],
    flagged: { 'a-2': 'sell', 'c-2': 'sell' },
  }),
  'so does a role that a broken PC has named with half a letter': () => ({
    happens: [
      { pc: 'a', at: 1, does: adds(['\ufffd']) },
      { pc: 'b', at: 2, saw: ['a'], does: paysOut('1') },
      { pc: 'c', at: 30, does: defines(['sell'], '\ud800') },
    ],
    flagged: {},
  }),
  'nobody is judged before they were added': () => ({
    happens: [
      { pc: 'a', at: 30, does: adds([]) },
      { pc: 'b', at: 2, saw: ['a'], does: paysOut('1') },
      { pc: 'b', at: 31, saw: ['a'], does: paysOut('2') },
    ],
    flagged: { 'b-2': 'lacked:sell' },
  }),
}

test.each(Object.entries(cases))('%s', async (_, build) => {
  const { happens, flagged } = build()
  await hearInEveryOrder(listener, happens, async order => {
    const flags = await listener.db
      .selectFrom('exceptions')
      .select(['entry_id', 'detail'])
      .where('kind', '=', 'actionAfterRemoval')
      .execute()
    // The middle part of the entry's id is the name used in `flagged`. Whole objects are compared,
    // so a flag too many fails as well as a missing one, and `order` tells which delivery went
    // wrong.
    const found = Object.fromEntries(flags.map(flag => [flag.entry_id.split(':')[1], flag.detail]))
    expect(found, order).toEqual(flagged)
  })
})
