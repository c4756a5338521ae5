import { exchange, type Happening, hearInEveryOrder, openPc, openStaffedPcs } from '@corvessa/testing'
import { expect, test } from 'vitest'

test('of owners who removed each other on PCs apart one stays, whatever is heard first, and goes on', async () => {
  const listener = await openPc('listener')
  const { pharmacyId } = listener.core.device
  const adds = (staffMemberId: string) => ({
    type: 'staffMemberAdded',
    version: 1,
    payload: {
      staffMemberId,
      pharmacyId,
      businessId: 'business',
      name: staffMemberId,
      owner: true,
      roleIds: [],
      pinHash: 'hash',
      pinIsOneTime: false,
      by: null,
    },
  })
  const removes = (by: string, staffMemberId: string) => ({
    type: 'staffMemberRemoved',
    version: 1,
    payload: { staffMemberId, pharmacyId, by },
  })
  const happens: Happening[] = [
    { pc: 'a', at: 1, does: adds('ama') },
    { pc: 'b', at: 1, does: adds('yaw') },
    { pc: 'c', at: 1, does: adds('esi') },
    { pc: 'a', at: 2, saw: ['b', 'c'], does: removes('ama', 'yaw') },
    { pc: 'b', at: 3, saw: ['a', 'c'], does: removes('yaw', 'esi') },
    { pc: 'c', at: 4, saw: ['a', 'b'], does: removes('esi', 'ama') },
  ]
  await hearInEveryOrder(listener, happens, async order => {
    const owners = await listener.db.selectFrom('staff_members').select('name').where('owner', '=', 1).execute()
    expect(owners, order).toEqual([{ name: 'esi' }])
  })
  await listener.close()
})

test('the owner who stays is known on every PC, and may do all that an owner may', async () => {
  const [a, b] = await openStaffedPcs('a', 'b')
  const { staffMemberId: ama } = a.people.owner
  const added = { name: 'Yaw Antwi', owner: true, oneTimePin: '8305' }
  const { staffMemberId: yaw } = await a.core.execute({ type: 'addStaffMember', ...added })
  await exchange(a, b)
  await b.core.execute({ type: 'signIn', staffMemberId: yaw, pin: '8305' })
  await b.core.execute({ type: 'changePin', newPin: '5927' })
  await b.core.execute({ type: 'removeStaffMember', staffMemberId: ama })
  a.clock.now += 60_000
  b.clock.now += 120_000
  await a.core.execute({ type: 'removeStaffMember', staffMemberId: yaw })
  await exchange(a, b)
  for (const { core } of [a, b]) {
    const owners = (await core.query({ type: 'staff' })).filter(({ owner }) => owner)
    expect(owners.map(({ name }) => name)).toEqual(['Yaw Antwi'])
  }
  expect(await a.core.query({ type: 'session' })).toBeNull()
  await b.core.execute({ type: 'addStaffMember', ...added, name: 'Adwoa Sarpong' })
  const { rows } = await b.core.query({ type: 'exceptions', kind: 'actionAfterRemoval' })
  expect(rows).toMatchObject([{ staffName: 'Ama Mensah', subject: 'staffMemberRemoved' }])
  for (const pc of [a, b]) await pc.close()
})
