import { exchange, openStaffedPcs } from '@corvessa/testing'
import { expect, test } from 'vitest'

const ONE_TIME_PIN = '8305'

test('everyone does only what their roles allow', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core, people } = pc
  const add = (name: string, roleIds: string[], owner = false) =>
    core.execute({ type: 'addStaffMember', name, roleIds, owner, oneTimePin: ONE_TIME_PIN })
  const { roleId } = await core.execute({
    type: 'defineRole',
    name: ' Shift   lead',
    permissions: ['manageStaff', 'sell'],
  })

  await pc.signIn('manager')
  await expect(add('Efua', [], true)).rejects.toThrow('Only an Owner can do that.')
  await expect(add('Efua', [])).rejects.toThrow('Give them at least one Role.')
  await expect(add('ESI  owusu', [roleId])).rejects.toThrow('Someone called ESI owusu already works here.')
  const { staffMemberId } = await add('Efua Osei-Bonsu', [roleId, roleId])
  await expect(
    core.execute({ type: 'resetPin', staffMemberId: people.owner.staffMemberId, oneTimePin: '8305' }),
  ).rejects.toThrow("You can't change someone who can do more than you.")
  await expect(core.execute({ type: 'defineRole', name: 'Mine', permissions: ['sell'] })).rejects.toThrow(
    'Only an Owner can do that.',
  )
  await expect(
    core.execute({ type: 'removeStaffMember', staffMemberId: people.manager.staffMemberId }),
  ).rejects.toThrow("You can't remove yourself.")

  await core.execute({ type: 'signIn', staffMemberId, pin: ONE_TIME_PIN })
  await core.execute({ type: 'changePin', newPin: '6937' })
  expect(await core.query({ type: 'session' })).toEqual({
    staffMemberId,
    name: 'Efua Osei-Bonsu',
    owner: false,
    roleNames: ['Shift lead'],
    permissions: ['sell', 'manageStaff'],
    readsDispensing: false,
    mustChangePin: false,
  })
  expect((await core.query({ type: 'roles' })).filter(role => role.grantable).map(({ name }) => name)).toEqual([
    'Shift lead',
  ])
  await expect(add('Yaa', ['counterStaff'])).rejects.toThrow(
    "You can't give the Counter Staff Role: it has Permissions you don't hold.",
  )
  await expect(add('Yaa', ['nobody knows'])).rejects.toThrow('There is no Role nobody knows.')
  await expect(core.execute({ type: 'addPatient', name: 'Adwoa' })).rejects.toThrow(
    "You don't have permission to do that.",
  )
  const staff = await core.query({ type: 'staff' })
  expect(staff.map(({ name, manageable }) => [name, manageable])).toEqual([
    ['Ama Mensah', false],
    ['Efua Osei-Bonsu', true],
    ['Esi Owusu', false],
    ['Kofi Boateng', false],
    ['Yaw Asante', false],
  ])

  await pc.signIn('owner')
  await core.execute({ type: 'changeRole', roleId, permissions: ['sellOnCredit'] })
  await core.execute({ type: 'signIn', staffMemberId, pin: '6937' })
  await core.execute({ type: 'addPatient', name: 'Adwoa' })
})

test('a role is renamed and allowed more, once for each change', async () => {
  const [{ core }] = await openStaffedPcs('a')
  const change = async (what: { name?: string; permissions?: string[] }) => {
    const before = (await core.query({ type: 'entries' })).length
    await core.execute({ type: 'changeRole', roleId: 'counterStaff', ...what })
    return (await core.query({ type: 'entries' })).slice(before).map(({ payload }) => payload)
  }
  expect(await change({ name: 'counter staff' })).toMatchObject([{ name: 'counter staff' }])
  expect(await change({ permissions: ['receiveStock', 'sell', 'sellOnCredit', 'sell'] })).toEqual([])
  expect(await change({ permissions: ['sell'], name: 'counter staff' })).toMatchObject([
    { permissions: ['sell'], previousPermissions: ['sell', 'sellOnCredit', 'receiveStock'] },
  ])
  await expect(change({ name: 'MANAGER' })).rejects.toThrow('There is already a Role called MANAGER.')
  await expect(change({ permissions: [] })).rejects.toThrow('A Role needs at least one Permission.')
  await expect(change({ permissions: ['sell', 'fly'] })).rejects.toThrow(
    "A Role's Permissions must each be one the counter knows.",
  )
})

test('the staff list is narrowed by words, roles and what is up with people', async () => {
  const [{ core, people }] = await openStaffedPcs('a')
  const { staffMemberId } = await core.execute({
    type: 'addStaffMember',
    name: 'Akosua Ɔkyere-Bonsu',
    roleIds: ['counterStaff'],
    oneTimePin: ONE_TIME_PIN,
  })
  await core.execute({ type: 'setPharmacistRegistration', staffMemberId, number: 'PC 7', expiry: '2026-09-01' })
  for (let tries = 0; tries < 5; tries++) {
    await core.execute({ type: 'signIn', staffMemberId: people.seller.staffMemberId, pin: '1111' })
  }
  const names = async (question: Omit<Parameters<typeof core.query<'staffMembers'>>[0], 'type'>) => {
    const { rows, next, total } = await core.query({ type: 'staffMembers', ...question })
    expect(total).toBeGreaterThanOrEqual(rows.length)
    return [...rows.map(({ name }) => name.split(' ')[0]), ...(next ? [next] : [])]
  }
  expect(await names({})).toEqual(['Akosua', 'Ama', 'Esi', 'Kofi', 'Yaw'])
  expect(await names({ limit: 2, after: '2', sort: 'nameDescending' })).toEqual(['Esi', 'Ama', '4'])
  expect(await names({ text: 'ɔkyere-bonsu AKO' })).toEqual(['Akosua'])
  expect(await names({ text: 'onsu' })).toEqual([])
  expect(await names({ text: '%' })).toHaveLength(5)
  expect(await names({ roleId: 'counterStaff' })).toEqual(['Akosua', 'Esi'])
  expect(await names({ filter: 'owners' })).toEqual(['Ama'])
  expect(await names({ filter: 'pharmacists' })).toEqual(['Akosua'])
  expect(await names({ filter: 'oneTimePin' })).toEqual(['Akosua'])
  expect(await names({ filter: 'lockedOut' })).toEqual(['Esi'])
  await expect(names({ after: 'two' })).rejects.toThrow("That isn't a page of this list.")
})

test('a removal is final, wherever and whenever it is heard of', async () => {
  const [a, b, c] = await openStaffedPcs('a', 'b', 'c')
  const { staffMemberId } = a.people.seller
  await a.core.execute({ type: 'removeStaffMember', staffMemberId })
  b.clock.now += 60_000
  await b.core.execute({ type: 'setStaffRoles', staffMemberId, roleIds: ['manager'] })
  await exchange(b, c)
  await exchange(a, b, c)
  for (const { core } of [a, b, c]) {
    expect((await core.query({ type: 'staff' })).map(({ name }) => name)).not.toContain('Esi Owusu')
    await expect(core.execute({ type: 'signIn', staffMemberId, pin: '6283' })).rejects.toThrow(
      `No Staff Member ${staffMemberId} here.`,
    )
  }
})

test('roles given on a slow PC to someone added on a fast one count', async () => {
  const [fast, slow] = await openStaffedPcs('a', 'b')
  fast.clock.now += 3_600_000
  const { roleId } = await fast.core.execute({ type: 'defineRole', name: 'Trainee', permissions: ['sell'] })
  const { staffMemberId } = await fast.core.execute({
    type: 'addStaffMember',
    name: 'Efua',
    roleIds: [roleId],
    oneTimePin: ONE_TIME_PIN,
  })
  await exchange(fast, slow)
  await slow.core.execute({ type: 'setStaffRoles', staffMemberId, roleIds: [roleId, 'manager'] })
  await slow.core.execute({ type: 'changeRole', roleId, name: 'Apprentice' })
  await exchange(fast, slow)
  for (const { core } of [fast, slow]) {
    await core.rebuildProjections()
    expect((await core.query({ type: 'staff' })).find(({ name }) => name === 'Efua')?.roleIds).toEqual([
      roleId,
      'manager',
    ])
    expect((await core.query({ type: 'roles' })).map(({ name }) => name)).toContain('Apprentice')
  }
})

test('whatever another PC says of roles, people and settings, everyone here signs in and works on', async () => {
  const [{ core, people }] = await openStaffedPcs('a')
  const { pharmacyId, businessId } = core.device
  const { staffMemberId } = people.seller
  const added = {
    staffMemberId: 'x',
    businessId,
    pharmacyId,
    name: 'X',
    owner: false,
    pinHash: 'x',
    pinIsOneTime: true,
  }
  const odd: [type: string, version: number, payload: object][] = [
    ['roleDefined', 1, { roleId: 'x', businessId, name: 'X', permissions: null }],
    ['roleChanged', 2, { roleId: 'counterStaff', permissions: 'manageStaff' }],
    ['roleChanged', 2, { roleId: 'counterStaff', permissions: 5 }],
    ['staffMemberAdded', 1, { ...added, roleIds: null }],
    ['staffRolesSet', 2, { staffMemberId, pharmacyId, roleIds: null }],
    ['staffRolesSet', 2, { staffMemberId, pharmacyId, roleIds: 'counterStaff manager' }],
    ['pharmacySettingsSet', 9, { pharmacyId, mainPc: ['pc'], coverTargetDays: 0, pharmacyName: 'Osu Chemists' }],
  ]
  const [last] = (await core.query({ type: 'entries' })).slice(-1)
  for (const [at, [type, version, payload]] of odd.entries()) {
    const deviceId = `odd${at}`
    const place = { id: `${deviceId}-1`, deviceId, sequence: 1, order: last!.order + at, previousHash: null }
    await core.log.receive([{ ...last!, ...place, type, version, payload: { by: 'x', seen: [], ...payload } }])
  }
  expect((await core.query({ type: 'staff' })).map(({ name }) => name)).toHaveLength(4)
  await core.execute({ type: 'signIn', ...people.seller })
  expect(await core.query({ type: 'session' })).toMatchObject({ permissions: ['sell', 'sellOnCredit', 'receiveStock'] })
  expect(await core.query({ type: 'pharmacySettings' })).toMatchObject({
    mainPc: null,
    coverTargetDays: 14,
    pharmacyName: 'Osu Chemists',
  })
})

test('who lost every role to changes made apart is still there, and is given one again', async () => {
  const [a, b] = await openStaffedPcs('a', 'b')
  const { staffMemberId } = a.people.seller
  await a.core.execute({ type: 'setStaffRoles', staffMemberId, roleIds: ['manager'] })
  await b.core.execute({ type: 'setStaffRoles', staffMemberId, roleIds: ['counterStaff'] })
  await exchange(a, b)
  for (const { core } of [a, b]) {
    expect(await core.query({ type: 'staff' })).toContainEqual(expect.objectContaining({ staffMemberId, roleIds: [] }))
  }
  await a.core.execute({ type: 'setStaffRoles', staffMemberId, roleIds: ['manager'] })
  await a.signIn('seller')
  await a.close()
  await b.close()
})
