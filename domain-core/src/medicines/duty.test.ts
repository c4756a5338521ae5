/*
 * Plays the duty commands through on PCs with open tills, and checks who is in force and how
 * duties end. A PC knows only its own entries until `exchange` passes them round, so where an
 * exchange stands decides what a command finds. Each PC's clock is moved by hand. Results are read
 * back by query, or from the log's heads where a refusal must leave no entry.
 */
import { exchange, OPENING_TIME, openStaffedPcs, type StaffedPc, type Who } from '@corvessa/testing'
import { expect, test } from 'vitest'

const HOUR = 3_600_000

/** PCs with open tills, where the manager and the seller are pharmacists. */
const openCounters = async () => {
  const pcs = await openStaffedPcs('a', 'b', 'c')
  const [a] = pcs
  for (const [who, expiry] of [
    ['manager', null],
    ['seller', '2026-09-01'],
  ] as const) {
    const { staffMemberId } = a.people[who]
    await a.core.execute({ type: 'setPharmacistRegistration', staffMemberId, number: `PC ${who}`, expiry })
  }
  // The registrations were entered on the first PC alone. Without this exchange `findPharmacist`
  // would refuse both pharmacists on the others.
  await exchange(...pcs)
  for (const { core } of pcs) await core.execute({ type: 'openTillSession', openingFloat: 0 })
  return pcs
}

const goOnDuty = ({ core, people }: StaffedPc, who: Who, pin = people[who].pin) =>
  core.execute({ type: 'goOnDuty', staffMemberId: people[who].staffMemberId, pin })

const periods = async ({ core }: StaffedPc) => {
  const { rows } = await core.query({ type: 'dutyPeriods', order: 'oldest' })
  return rows.map(({ name, endReason }) => `${name} ${endReason}`)
}

test('a pharmacist goes on duty, confirms it ten hours later, hands over, and the next goes off with their till', async () => {
  const [a, b] = await openCounters()
  expect(await goOnDuty(a, 'manager')).toMatchObject({ outcome: 'onDuty' })
  // One millisecond short of ten hours no confirmation is due; the next one makes it due.
  a.clock.now += 10 * HOUR - 1
  const onDuty = () => a.core.query({ type: 'pharmacistOnDuty' })
  expect(await onDuty()).toMatchObject({ name: 'Kofi Boateng', startedAt: OPENING_TIME, confirmDue: false })
  a.clock.now += 1
  expect(await onDuty()).toMatchObject({ confirmDue: true, thisDevice: true })
  expect(await a.core.execute({ type: 'confirmOnDuty', pin: '1111' })).toEqual({ outcome: 'wrongPin', triesLeft: 4 })
  await a.core.execute({ type: 'confirmOnDuty', pin: a.people.manager.pin })
  expect(await onDuty()).toMatchObject({ confirmedAt: a.clock.now, confirmDue: false })

  // B must hear of the manager's duty first: `goOnDuty` can hand over only from open duties in its
  // own database.
  await exchange(a, b)
  b.clock.now = a.clock.now
  await goOnDuty(b, 'seller')
  // The first PC hasn't heard of the handover, and ends the duty a minute later: of two ends the first stands.
  a.clock.now += 60_000
  await a.core.execute({ type: 'closeTillSession', countedCash: 0 })
  // `noteEnd` lets a stored end give way only to a lower position, so B's handover replaces A's
  // own `tillClosed`.
  await exchange(a, b)
  await a.signIn('owner')
  expect(await onDuty()).toMatchObject({ name: 'Esi Owusu', thisDevice: false })
  await b.core.execute({ type: 'closeTillSession', countedCash: 0 })
  await exchange(a, b)
  expect(await onDuty()).toBeNull()
  expect(await periods(a)).toEqual(['Kofi Boateng handover', 'Esi Owusu tillClosed'])
})

test('who takes over is on duty, whatever PCs that were apart and ahead of the time had said', async () => {
  const [a, b, c] = await openCounters()
  // B runs one hour ahead (0 + 1) and C two (1 + 1), and neither has heard of the other's duty.
  for (const [hours, pc] of [b, c].entries()) {
    pc.clock.now += (hours + 1) * HOUR
    await goOnDuty(pc, 'manager')
  }
  await exchange(a, b, c)
  // A is still at opening time, behind both starts. `goOnDuty` ends every open duty it finds, not
  // just the latest, so neither can outrank the seller's.
  expect(await goOnDuty(a, 'seller')).toMatchObject({ outcome: 'onDuty' })
  await exchange(a, b, c)
  for (const { core } of [a, b, c]) {
    expect(await core.query({ type: 'pharmacistOnDuty' })).toMatchObject({ name: 'Esi Owusu' })
  }
})

test('a pharmacist who went on duty on two PCs that were apart is marked off once', async () => {
  const [a, b] = await openCounters()
  await goOnDuty(a, 'manager')
  await goOnDuty(b, 'manager')
  await exchange(a, b)
  // Both duties are open now. If only the one in force ended, the other would take its place and
  // the query would still name the manager.
  await a.core.execute({ type: 'goOffDuty' })
  expect(await a.core.query({ type: 'pharmacistOnDuty' })).toBeNull()
})

test('who means the pharmacist that was on duty before the handover changes nothing, and costs the next one no try', async () => {
  const [a] = await openCounters()
  const { staffMemberId, pin } = a.people.manager
  await goOnDuty(a, 'manager')
  await goOnDuty(a, 'seller')
  const before = await a.core.log.heads()
  // The manager's PIN is compared with that of the seller, who is in force. `requireCurrent`
  // throws before `checkPin` can count the mismatch, so the heads stay equal.
  for (const command of [
    { type: 'goOffDuty', staffMemberId } as const,
    { type: 'confirmOnDuty', staffMemberId, pin } as const,
  ]) {
    await expect(a.core.execute(command)).rejects.toThrow('Another pharmacist is on duty by now.')
  }
  expect(await a.core.log.heads()).toEqual(before)
  await a.core.execute({ type: 'goOffDuty', staffMemberId: a.people.seller.staffMemberId })
  expect(await a.core.query({ type: 'pharmacistOnDuty' })).toBeNull()
})

test('nobody goes on duty without the right to it', async () => {
  const [pc] = await openCounters()
  const { core, clock, people } = pc
  const refused = async (who: Who, sentence: string) => {
    const before = await core.log.heads()
    // 1111 isn't the manager's PIN, yet the command must reject with the reason instead of
    // resolving to `wrongPin`, and must use up no try.
    await expect(goOnDuty(pc, who, '1111')).rejects.toThrow(sentence)
    expect(await core.log.heads()).toEqual(before)
  }
  await expect(core.execute({ type: 'goOffDuty' })).rejects.toThrow('No pharmacist is on duty.')
  await expect(core.execute({ type: 'confirmOnDuty', pin: '1111' })).rejects.toThrow('No pharmacist is on duty.')
  await refused('storekeeper', 'Yaw Asante holds no Pharmacist Registration.')
  await goOnDuty(pc, 'manager')
  await refused('manager', 'Kofi Boateng is already on duty.')
  clock.now += 24 * HOUR
  await refused('seller', "Esi Owusu's Pharmacist Registration expired on 2026-09-01, so they can't authorise.")
  await core.execute({ type: 'resetPin', staffMemberId: people.manager.staffMemberId, oneTimePin: '8305' })
  await refused('manager', 'Kofi Boateng must choose their own PIN first.')
  await core.execute({ type: 'closeTillSession', countedCash: 0 })
  await pc.signIn('owner')
  // The expired registration has to be renewed first, since `findPharmacist` runs before the till
  // is looked up and would refuse for the expiry.
  await core.execute({ type: 'setPharmacistRegistration', ...people.seller, number: 'PC 9' })
  await refused('seller', 'Open the till first: a Duty Period ends when its till closes.')
})
