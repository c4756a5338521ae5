/**
 * A made-up pharmacy for development: people, stock near and past its expiry, suppliers, and customers who owe money.
 * Everything goes through the same commands as the screens', so that it keeps every rule.
 */
import type { Core } from '@corvessa/domain-core'
import { isSelfNamed } from '../../shared/device-secrets.ts'
import { approvalFor, DEMO_STAFF } from './demo-people.ts'
import { seedStock } from './demo-stock.ts'

/** `owes` is a debt from before the pharmacy used the program. */
export const DEMO_CREDIT_ACCOUNTS = {
  family: { name: 'Asante family', phone: '024 455 0193', tin: null, creditLimit: 30_000, owes: 12_000 },
  firm: { name: 'Adom Transport Ltd', phone: '030 222 0146', tin: 'C0004417325', creditLimit: 150_000, owes: 145_000 },
  trader: { name: 'Maame Serwaa, market', phone: null, tin: null, creditLimit: null, owes: 3_500 },
}

/**
 * Fills a new pharmacy that was made without the cloud. In any other it does nothing, and answers false. The expiries are
 * counted from `now`.
 */
export const seedDemo = async (core: Core, now = Date.now()): Promise<boolean> => {
  if (!isSelfNamed(core.device) || (await core.log.heads()).length > 0) return false
  const { owner, manager, counterStaff } = DEMO_STAFF
  const { staffMemberId } = await core.execute({ type: 'setUpFirstOwner', name: owner.name, pin: owner.pin })
  await core.execute({ type: 'setPharmacistRegistration', staffMemberId, number: owner.registration })
  await core.execute({ type: 'setPharmacySettings', superintendentPharmacistId: staffMemberId })
  const addPerson = ({ pin: oneTimePin, ...person }: typeof manager) =>
    core.execute({ type: 'addStaffMember', ...person, oneTimePin })
  // All at once: somebody waits for the window, and each PIN takes time to hash.
  await Promise.all([
    addPerson(manager),
    addPerson(counterStaff),
    seedStock(core, now),
    ...Object.values(DEMO_CREDIT_ACCOUNTS).map(account => seedCreditAccount(core, staffMemberId, account)),
  ])
  await core.execute({ type: 'signOut' })
  return true
}

const seedCreditAccount = async (
  core: Core,
  ownerId: string,
  { owes: amount, ...account }: (typeof DEMO_CREDIT_ACCOUNTS)[keyof typeof DEMO_CREDIT_ACCOUNTS],
): Promise<void> => {
  const { creditAccountId } = await core.execute({ type: 'addCreditAccount', ...account })
  const action = { kind: 'creditAdjustment', creditAccountId, amount } as const
  const approvalId = await approvalFor(core, ownerId, action, 'other', 'Opening balance from the paper book')
  if (approvalId) await core.execute({ type: 'adjustCreditBalance', creditAccountId, amount, approvalId })
}
