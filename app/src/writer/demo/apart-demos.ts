/**
 * The made-up pharmacy with two PCs that worked apart for a while: what each did in the other's absence, and what becomes of
 * it once they have heard of each other.
 */
import type { Core, ProtectedAction } from '@corvessa/domain-core'
import type { DemoClock } from './demo-clock.ts'
import { type DemoPeer, deliver } from './demo-peer.ts'
import { DEMO_STAFF, signInOwner } from './demo-people.ts'
import { newerPcEntries } from './newer-pc.ts'
import { DEMO_CREDIT_ACCOUNTS, seedDemo } from './plain-demo.ts'

const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS

/** The PIN that the cashier chooses in place of her one-time PIN. */
const CASHIERS_OWN_PIN = '9518'

export const seedConflictsDemo = async (core: Core, openPeer: OpenPeer, clock: DemoClock): Promise<boolean> => {
  try {
    clock.set(Date.now() - 8 * DAY_MS)
    if (!(await seedDemo(core))) return false
    return await withPeer(openPeer, async peer => {
      await deliver(core, peer.core)
      const ownerId = await signInOwner(core)
      await core.execute({ type: 'openTillSession', openingFloat: 50_000 })
      await returnUnseen(core, ownerId, 'KZ-000777', 250)
      clock.set(null)
      await workApart(core, ownerId, peer)
      await hearOfNewerPc(core, peer)
      await core.execute({ type: 'signOut' })
    })
  } finally {
    clock.set(null)
  }
}

const workApart = async (core: Core, ownerId: string, { core: other, deviceId }: DemoPeer): Promise<void> => {
  await signInOwner(other)
  await other.execute({ type: 'openTillSession', openingFloat: 50_000 })
  const paracetamol = await stockItem(core, 'paracetamol')
  const amoxicillin = await stockItem(core, 'amoxicillin')
  const { rows: accounts } = await core.query({ type: 'creditAccounts' })
  const firm = accounts.find(({ name }) => name === DEMO_CREDIT_ACCOUNTS.firm.name)
  const cashier = (await core.query({ type: 'staff' })).find(({ name }) => name === DEMO_STAFF.counterStaff.name)
  if (!firm || !cashier) throw new Error('The demo lacks its firm or its cashier.')
  const sellToFirm = (at: Core) =>
    at.execute({
      type: 'recordSale',
      lines: [{ stockItemId: paracetamol, packLevel: 'box', quantity: 2 }],
      payments: [{ method: 'credit', creditAccountId: firm.creditAccountId }],
    })

  await core.execute({ type: 'setPharmacySettings', expiringSoonDays: 120 })
  await core.execute({ type: 'removeStaffMember', staffMemberId: cashier.staffMemberId })
  await sellToFirm(core)

  await other.execute({ type: 'setPharmacySettings', expiringSoonDays: 60 })
  const { pin } = DEMO_STAFF.counterStaff
  await other.execute({ type: 'signIn', staffMemberId: cashier.staffMemberId, pin })
  await other.execute({ type: 'changePin', newPin: CASHIERS_OWN_PIN })
  await sellCash(other, paracetamol, 'strip')
  await signInOwner(other)
  await sellToFirm(other)

  const before = await other.query({ type: 'stockItemQuantity', stockItemId: amoxicillin })
  await sellCash(other, amoxicillin, 'strip', { isClassA: true })
  const late = before - (await other.query({ type: 'stockItemQuantity', stockItemId: amoxicillin }))
  const mismatched = await sellCash(other, paracetamol, 'strip')

  // The shelf lacks what the other PC sold, which this one has not heard of.
  const onRecord = await core.query({ type: 'stockItemQuantity', stockItemId: amoxicillin })
  const countId = await count(core, [{ stockItemId: amoxicillin, parts: [{ quantity: onRecord - late }] }])
  const approvalId = await approve(core, ownerId, { kind: 'stockCount', countId, override: true }, 'countDifference')
  await core.execute({ type: 'approveStockCount', countId, approvalId, override: true })
  await returnUnseen(core, ownerId, mismatched, 300)

  const upTo = (await other.log.heads()).find(head => head.deviceId === deviceId)!.sequence
  const waiting = await sellCash(other, paracetamol, 'strip')
  await deliver(other, core, { deviceId, upTo })
  await returnUnseen(core, ownerId, waiting, 250)
  await count(core, [{ stockItemId: paracetamol, parts: [{ packLevel: 'box', quantity: 8 }] }])
}

const hearOfNewerPc = async (core: Core, { deviceId }: DemoPeer): Promise<void> => {
  const [first] = await core.log.read(deviceId, 0, 1)
  if (!first) throw new Error('The other PC made no Entries.')
  const entries = newerPcEntries(first.pharmacyId, Date.now(), [
    { type: 'sale', version: 99, payload: { saleId: 's-99', parts: [] } },
    { type: 'sale', version: 99, payload: { saleId: 's-98', parts: [] } },
    { type: 'loyaltyPointsEarned', version: 1, payload: { points: 12 } },
    { type: 'delivery', version: 1, payload: { lines: 'damaged' } },
    { type: 'visitLogged', version: 1, payload: { minutes: 3 }, back: 120 * MINUTE_MS },
  ])
  await core.log.receive(entries)
}

export const seedFastClockDemo = async (core: Core, openPeer: OpenPeer): Promise<boolean> => {
  if (!(await seedDemo(core))) return false
  return withPeer(openPeer, async ({ core: other }) => {
    await deliver(core, other)
    await signInOwner(core)
    await signInOwner(other)
    await core.execute({ type: 'openTillSession', openingFloat: 50_000 })
    const paracetamol = await stockItem(core, 'paracetamol')
    const amoxicillin = await stockItem(core, 'amoxicillin')
    await sellCash(core, paracetamol, 'strip')
    await sellCash(core, amoxicillin, 'strip', { isClassA: true })
    await count(other, [
      { stockItemId: paracetamol, parts: [{ packLevel: 'box', quantity: 8 }] },
      { stockItemId: amoxicillin, parts: [{ packLevel: 'strip', quantity: 14 }] },
    ])
    await other.noteClockChange({ change: 'drift', by: -20 * MINUTE_MS, source: 'hub' })
    await core.noteClockChange({ change: 'drift', by: 12 * MINUTE_MS, source: 'own' })
    await deliver(other, core)
    await sellCash(core, await stockItem(core, 'vitamin c'), 'tube of 20')
    await core.execute({ type: 'signOut' })
  })
}

type OpenPeer = () => Promise<DemoPeer>

const withPeer = async (openPeer: OpenPeer, work: (peer: DemoPeer) => Promise<void>): Promise<true> => {
  const peer = await openPeer()
  try {
    await work(peer)
    return true
  } finally {
    await peer.close()
  }
}

const approve = async (core: Core, approverId: string, action: ProtectedAction, reason: string): Promise<string> => {
  const { pin } = DEMO_STAFF.owner
  const answer = await core.execute({ type: 'approveProtectedAction', action, approverId, pin, reason, note: null })
  if (answer.outcome !== 'approved') throw new Error(`The demo's approval was refused: ${answer.outcome}.`)
  return answer.approvalId
}

const stockItem = async (core: Core, words: string): Promise<string> => {
  const [found] = await core.query({ type: 'searchStockItems', text: words })
  if (!found) throw new Error(`The demo stocks no ${words}.`)
  return found.stockItemId
}

/** Sells one pack for cash, and answers the receipt's number. */
const sellCash = async (
  core: Core,
  stockItemId: string,
  packLevel: string,
  { isClassA = false } = {},
): Promise<string> => {
  const { receiptNumber } = await core.execute({
    type: 'recordSale',
    lines: [{ stockItemId, packLevel, quantity: 1 }],
    payments: [{ method: 'cash' }],
    dispensing: isClassA ? { noPrescription: true } : null,
  })
  return receiptNumber
}

/** Takes one strip of Paracetamol back without its sale, and puts it on the shelf. */
const returnUnseen = async (core: Core, ownerId: string, receiptNumber: string, unitPrice: number): Promise<void> => {
  const stockItemId = await stockItem(core, 'paracetamol')
  const lines = [{ stockItemId, packLevel: 'strip', quantity: 1, unitPrice, restock: true }]
  const approvalId = await approve(core, ownerId, { kind: 'unseenReturn', receiptNumber, lines }, 'notNeeded')
  await core.execute({ type: 'returnUnseenSale', receiptNumber, lines, approvalId })
}

interface CountedItem {
  stockItemId: string
  parts: { packLevel?: string; quantity: number }[]
}

/** Makes a count that is finished, and not yet approved. Answers its id. */
const count = async (core: Core, items: readonly CountedItem[]): Promise<string> => {
  const { countId } = await core.execute({ type: 'startStockCount' })
  for (const item of items) await core.execute({ type: 'countStockItem', countId, ...item })
  await core.execute({ type: 'finishStockCount', countId })
  return countId
}
