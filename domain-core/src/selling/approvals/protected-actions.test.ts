import { openStaffedPcs, type StaffedPc } from '@corvessa/testing'
import { afterEach, beforeEach, expect, test } from 'vitest'

let pc: StaffedPc

beforeEach(async () => {
  ;[pc] = await openStaffedPcs('a')
  await pc.core.execute({ type: 'openTillSession', openingFloat: 5000 })
  await pc.signIn('seller')
})
afterEach(() => pc.close())

const payout = (amount: number) => ({ kind: 'cashPayout', amount }) as const
const pay = (amount: number, approvalId: string) => pc.core.execute({ type: 'recordCashPayout', amount, approvalId })

const ask = (change: object) =>
  pc.core.execute({
    type: 'approveProtectedAction',
    action: payout(500),
    reason: 'transport',
    approverId: pc.people.owner.staffMemberId,
    pin: pc.people.owner.pin,
    ...change,
  } as never)

test('an approval serves exactly what was approved, once, and a refused command keeps it', async () => {
  const [first, second] = [await pc.approve(payout(500)), await pc.approve(payout(500))]
  await expect(pay(400, first)).rejects.toMatchObject({ code: 'invalidApproval' })
  const paid = await Promise.allSettled([pay(500, first), pay(500, first)])
  expect(paid.map(({ status }) => status)).toEqual(['fulfilled', 'rejected'])
  await pay(500, second)

  const { rows, total } = await pc.core.query({ type: 'cashPayouts', text: 'esi AGREED' })
  expect(total).toBe(2)
  expect(rows[0]).toMatchObject({
    amount: 500,
    approval: { reason: 'other', note: 'As agreed', requestedByName: 'Esi Owusu', approvedByName: 'Ama Mensah' },
  })
  expect(await pc.core.execute({ type: 'closeTillSession', countedCash: 4000 })).toMatchObject({ variance: 0 })
})

test.each<[string, () => Promise<unknown>]>([
  ['somebody signs in again', () => pc.signIn('seller')],
  ['signing in fails', () => pc.core.execute({ type: 'signIn', ...pc.people.manager, pin: '9999' })],
])('an approval is worth nothing once %s', async (_, happens) => {
  const approvalId = await pc.approve(payout(500))
  await happens()
  await pc.signIn('seller')
  await expect(pay(500, approvalId)).rejects.toMatchObject({ code: 'invalidApproval' })
})

test.each<[string, () => object, string, string]>([
  ['no such action', () => ({ action: { kind: 'toString' } }), 'invalidApproval', "That isn't a Protected Action."],
  ["another action's reason", () => ({ reason: 'damaged' }), 'invalidReason', 'Pick a reason from the list.'],
  ['no note', () => ({ reason: 'other', note: '  ' }), 'invalidReason', 'Say what the other reason is.'],
  ['a long note', () => ({ note: 'n'.repeat(201) }), 'invalidReason', "A reason's text is at most 200 characters."],
  [
    'no amount',
    () => ({ action: payout(0) }),
    'invalidAmount',
    'A payout is a whole number of minor units above zero.',
  ],
  ['nobody', () => ({ approverId: 'nobody' }), 'unknownStaffMember', 'No Staff Member nobody here.'],
  [
    'an approver without the right',
    () => ({ approverId: pc.people.seller.staffMemberId, pin: pc.people.seller.pin }),
    'notPermitted',
    "Esi Owusu can't approve that.",
  ],
])('%s: refused', async (_, change, code, message) => {
  await expect(ask(change())).rejects.toMatchObject({ code, message })
})

test('wrong PINs of an approver are counted and lock them out; a right one starts them afresh', async () => {
  const wrong = { pin: '9999', note: 'n'.repeat(200) }
  for (let triesLeft = 4; triesLeft > 0; triesLeft--) {
    expect(await ask(wrong)).toEqual({ outcome: 'wrongPin', triesLeft })
  }
  await pc.approve(payout(1))
  for (let tries = 0; tries < 4; tries++) expect(await ask(wrong)).toMatchObject({ outcome: 'wrongPin' })
  const lockedUntil = pc.clock.now + 300_000
  expect(await ask(wrong)).toEqual({ outcome: 'lockedOut', lockedUntil })
  expect(await ask({})).toEqual({ outcome: 'lockedOut', lockedUntil })
  expect(await pc.core.query({ type: 'approvers', action: 'cashPayout' })).toMatchObject([
    { name: 'Ama Mensah', owner: true, lockedUntil },
    { name: 'Kofi Boateng', roleNames: ['Manager'], lockedUntil: null },
  ])
})

test('a changed price is approved for the pack as the product spells it, and only where it changes', async () => {
  await pc.signIn('owner')
  const { productId } = await pc.core.execute({
    type: 'addLocalProduct',
    name: 'Gauze',
    baseUnit: 'piece',
    packLevels: [{ name: 'box', baseUnits: 12 }],
  })
  const prices = [{ packLevel: 'box', price: 900 }]
  const { stockItemId } = await pc.core.execute({ type: 'addStockItem', productId, prices })
  const change = (packLevel: string, unitPrice: number) =>
    pc.approve({ kind: 'priceChange', stockItemId, packLevel, unitPrice })
  await change(' BOX', 0)
  expect((await pc.core.query({ type: 'entries' })).at(-1)!.payload).toMatchObject({
    action: { kind: 'priceChange', stockItemId, packLevel: 'box', unitPrice: 0 },
  })
  await expect(change('box', 900)).rejects.toThrow('That is already its price.')
  await expect(change('strip', 500)).rejects.toThrow("This Stock Item isn't sold by the strip.")
})

test('who still has their one-time PIN approves nothing', async () => {
  await pc.signIn('owner')
  const added = { name: 'Akua', roleIds: ['manager'], oneTimePin: '8305' }
  const { staffMemberId: approverId } = await pc.core.execute({ type: 'addStaffMember', ...added })
  await expect(ask({ approverId, pin: '8305' })).rejects.toMatchObject({ code: 'mustChangePin' })
})
