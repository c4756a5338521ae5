import type { Chance } from '../chance.ts'
import { type Deed, someOf } from '../deed.ts'
import { type PharmacyPc, quickPins } from '../pharmacy-pc.ts'

const ONE_TIME_PIN = '8305'
export const OWN_PIN = '4071'

/**
 * Who works in the pharmacy and what it knows of itself: people come, are given roles and PINs, sign in and go. Each
 * deed is done by whoever is signed in at the PC, and refused when they may not.
 */
const deeds: Deed[] = [
  signInAsSomeone,
  async ({ core }, chance) =>
    core.execute({
      type: 'defineRole',
      name: `${chance.pick(ROLE_NAMES)} ${chance.below(9)}`,
      permissions: somePermissions(chance),
    }),
  async (pc, chance) =>
    pc.core.execute({
      type: 'changeRole',
      roleId: await someRole(pc, chance),
      ...(chance.below(2) ? { name: `${chance.pick(ROLE_NAMES)} ${chance.below(9)}` } : {}),
      ...(chance.below(2) ? { permissions: somePermissions(chance) } : {}),
    }),
  async (pc, chance) =>
    pc.core.execute({
      type: 'addStaffMember',
      name: `${chance.pick(['Kofi', 'Esi', 'Yaw', 'Akosua'])} ${chance.below(30)}`,
      owner: chance.below(4) === 0,
      roleIds: [await someRole(pc, chance)],
      oneTimePin: ONE_TIME_PIN,
    }),
  async (pc, chance) => {
    const roleIds = [await someRole(pc, chance), await someRole(pc, chance)]
    return pc.core.execute({ type: 'setStaffRoles', staffMemberId: await someone(pc, chance), roleIds })
  },
  async (pc, chance) => {
    if (chance.below(4) > 0) return
    await pc.core.execute({ type: 'removeStaffMember', staffMemberId: await someone(pc, chance) })
  },
  async (pc, chance) => {
    const staffMemberId = await someone(pc, chance)
    await pc.core.execute({ type: 'resetPin', staffMemberId, oneTimePin: ONE_TIME_PIN })
    if (chance.below(6) > 0) await signIn(pc, staffMemberId, ONE_TIME_PIN)
  },
  async (pc, chance) =>
    pc.core.execute({
      type: 'setPharmacistRegistration',
      staffMemberId: await someone(pc, chance),
      number: chance.pick([null, 'PC 1', 'PC 2', 'PC 3']),
      expiry: chance.pick([null, '2026-08-31', '2027-08-31']),
    }),
  async (pc, chance) =>
    pc.core.execute({
      type: 'setPharmacySettings',
      ...chance.pick([
        { expiringSoonDays: 60 + chance.below(60) },
        { expiryCheckLeadDays: 1 + chance.below(60) },
        { coverTargetDays: 1 + chance.below(30), splitTillAtHandover: chance.below(2) === 0 },
        { pharmacyName: chance.pick([null, 'Mensah Pharmacy', 'Osu Chemists']) },
        { superintendentPharmacistId: await someone(pc, chance) },
      ]),
    }),
  async ({ core }, chance) =>
    core.execute({
      type: 'addPatient',
      name: chance.pick(['Adwoa Sarpong', 'Kojo Antwi']),
      phone: chance.pick([null, '024 555 0101']),
    }),
  async ({ core }, chance) => {
    const { rows } = await core.query({ type: 'patients' })
    if (rows.length === 0) return
    await core.execute({
      type: 'changePatient',
      patientId: chance.pick(rows).patientId,
      ...chance.pick([{ name: `Adwoa ${chance.below(9)}` }, { phone: null }, { phone: `020 ${chance.below(999)}` }]),
    })
  },
]

/** The deed done by the person who is signed in at the PC, or signs in for it. */
export const byWhoeverIsThere =
  (deed: Deed): Deed =>
  async (pc, chance) => {
    if (!(await pc.core.query({ type: 'session' }))) await signInAsSomeone(pc, chance)
    await deed(pc, chance)
  }

export const peopleDeeds: Deed[] = deeds.map(byWhoeverIsThere)

/** Signs somebody in: mostly an owner, and mostly with the right PIN. A person who must choose their own PIN does so. */
async function signInAsSomeone(pc: PharmacyPc, chance: Chance): Promise<void> {
  const staff = await pc.core.query({ type: 'staff' })
  if (staff.length === 0) return signUp(pc.core)
  const owners = staff.filter(({ owner }) => owner)
  const { staffMemberId, mustChangePin } = chance.pick(owners.length > 0 && chance.below(3) > 0 ? owners : staff)
  await signIn(pc, staffMemberId, chance.below(6) === 0 ? '9999' : mustChangePin ? ONE_TIME_PIN : OWN_PIN)
}

const signIn = async ({ core }: PharmacyPc, staffMemberId: string, pin: string): Promise<void> => {
  const answer = await core.execute({ type: 'signIn', staffMemberId, pin })
  if (answer.outcome === 'signedIn' && answer.mustChangePin) await core.execute({ type: 'changePin', newPin: OWN_PIN })
}

/** Each PC that has heard of nobody sets up the same owner, from the same sign-up. */
const signUp = async (core: PharmacyPc['core']): Promise<void> => {
  const pinHash = await quickPins.hash(OWN_PIN)
  const details = { pharmacy: { name: 'Mensah Pharmacy' }, pharmacistRegistration: 'PC 1' }
  await core.execute({ type: 'setUpFirstOwner', name: 'Ama Mensah', staffMemberId: 'owner', pinHash, ...details })
}

const ROLE_NAMES = ['Cashier', 'Storekeeper', 'Pharmacist']

const somePermissions = (chance: Chance) => {
  const sets = [
    ['sell'],
    ['sell', 'editStockItems'],
    ['sell', 'sellOnCredit'],
    ['receiveStock', 'manageStaff'],
    ['sell', 'manageStaff', 'exportData'],
  ]
  return chance.pick(sets)
}

/** The id of some staff member. A broken PC may have removed everybody. */
export const someone = async ({ core }: PharmacyPc, chance: Chance): Promise<string> =>
  someOf(chance, await core.query({ type: 'staff' }), { staffMemberId: 'nobody' }).staffMemberId

const someRole = async ({ core }: PharmacyPc, chance: Chance): Promise<string> =>
  someOf(chance, await core.query({ type: 'roles' }), { roleId: 'none' }).roleId
