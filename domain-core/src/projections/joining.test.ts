import {
  bring,
  compareRows,
  openPc,
  openStaffedPcs,
  openTill,
  projectedRows,
  sell,
  stockShelves,
} from '@corvessa/testing'
import { expect, test } from 'vitest'

test('a PC on which nobody can sign in keeps what comes, also when it is killed or updated, and works it out as if it had come bit by bit', async () => {
  const [old] = await openStaffedPcs('a')
  const [soap] = await stockShelves(old, ['Soap'])
  await openTill(old)
  await sell(old, [{ ...soap, quantity: 2 }])
  const { staffMemberId } = old.people.seller
  await old.core.execute({ type: 'removeStaffMember', staffMemberId })
  const usual = await openPc('c')
  await bring(old, usual)

  const before = await openPc('b')
  const { device } = old.core
  const all = (await old.core.log.heads())[0]!.sequence
  await before.core.log.keep(await old.core.log.read(device.id, 0, 12))
  // As an earlier program left it.
  await before.db.updateTable('core_meta').set({ value: '57' }).where('key', '=', 'projectionsVersion').execute()
  const joined = await openPc('b', { db: before.db })
  const staff = () => joined.core.query({ type: 'staff' })
  expect(await joined.core.holdsKeptEntries()).toBe(true)
  await joined.core.log.keep(await old.core.log.read(device.id, 12, 1000))
  expect(await staff()).toEqual([])

  await joined.core.workOutKept(() => {})
  expect((await staff()).map(person => person.staffMemberId)).not.toContain(staffMemberId)
  compareRows('Worked out at once, and bit by bit', await projectedRows(joined), await projectedRows(usual))

  await sell(old, [{ ...soap, quantity: 1 }])
  const later = await old.core.log.read(device.id, all, 1000)
  expect(await joined.core.log.keep(later)).toBe(false)
  await joined.core.log.receive(later)
  await bring(old, usual)
  expect(await joined.core.holdsKeptEntries()).toBe(false)
  compareRows('And what came later', await projectedRows(joined), await projectedRows(usual))
  for (const pc of [old, usual, joined]) await pc.close()
})

test('a PC whose disk was full while it worked them out opens again, whatever it recorded since', async () => {
  const [old] = await openStaffedPcs('a')
  const joined = await openPc('b')
  const { log, workOutKept, noteClockChange } = joined.core
  await log.keep(await old.core.log.read(old.core.device.id, 0, 1000))
  const full = (done: number, of: number) => {
    if (done > of / 2) throw new Error('The disk is full.')
  }
  await expect(workOutKept(full)).rejects.toThrow('full')
  for (const by of [0, -7_200_000]) {
    joined.clock.now += by
    await noteClockChange({ change: 'setBack', source: 'own', by })
  }

  const again = await openPc('b', { db: joined.db })
  expect(await again.core.holdsKeptEntries()).toBe(false)
  const opened = await projectedRows(again)
  await again.core.rebuildProjections()
  compareRows('Opened, and worked out anew', opened, await projectedRows(again))
  for (const pc of [old, again]) await pc.close()
})

test('nobody becomes the first Owner of a pharmacy whose records are only kept', async () => {
  const [old] = await openStaffedPcs('a')
  const joined = await openPc('b')
  await joined.core.log.keep(await old.core.log.read(old.core.device.id, 0, 1000))
  const owner = { name: 'Ama Mensah', pin: '9317', pharmacy: { name: 'As signed up' } }
  await expect(joined.core.execute({ type: 'setUpFirstOwner', ...owner })).rejects.toMatchObject({
    code: 'alreadySetUp',
  })
  for (const pc of [old, joined]) await pc.close()
})
