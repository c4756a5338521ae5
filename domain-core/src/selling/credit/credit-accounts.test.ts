import { exchange, openStaffedPcs } from '@corvessa/testing'
import { expect, test } from 'vitest'

test('names are taken in any letter case, numbers are checked, and only what changed is recorded', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core, people } = pc
  const { creditAccountId } = await core.execute({
    type: 'addCreditAccount',
    name: ' Élan Clinic ',
    phone: ' +233 24-000 ',
    tin: ' c0012-x ',
  })
  await core.execute({ type: 'addCreditAccount', name: 'Hill Top', phone: ' ' })
  const change = (to: object) => core.execute({ type: 'changeCreditAccount', creditAccountId, ...to })
  const recorded = async () =>
    (await core.query({ type: 'entries' }))
      .filter(({ type }) => type === 'creditAccountChanged')
      .map(({ payload }) => payload)

  await change({ name: 'Élan Clinic', phone: '+233 24-000', tin: 'C0012-X', creditLimit: null })
  expect(await recorded()).toEqual([])
  await change({ name: 'ÉLAN Clinic', phone: null, creditLimit: 0 })
  expect(await recorded()).toMatchObject([
    { creditAccountId, name: 'ÉLAN Clinic', phone: null, creditLimit: 0, by: people.owner.staffMemberId },
  ])
  expect(await core.query({ type: 'creditAccount', creditAccountId })).toEqual({
    creditAccountId,
    name: 'ÉLAN Clinic',
    phone: null,
    tin: 'C0012-X',
    creditLimit: 0,
    balance: 0,
    overLimit: false,
    blocked: false,
    lastUsedAt: null,
  })

  for (const [to, code, sentence] of [
    [{ name: 'hILL TOP' }, 'creditAccountNameTaken', 'There is already a Credit Account called hILL TOP.'],
    [{ name: ' ' }, 'invalidCreditAccount', 'A Credit Account needs a name, up to 80 characters.'],
    [{ phone: '024 a' }, 'invalidCreditAccount', 'A phone number is digits, with spaces or dashes if you like.'],
    [{ tin: '-1' }, 'invalidCreditAccount', 'A TIN is letters, digits and dashes, up to 20 characters.'],
    [{ creditLimit: -1 }, 'invalidCreditAccount', 'A credit limit is a whole number of minor units, zero or more.'],
    [{ creditAccountId: 'x' }, 'unknownCreditAccount', 'No Credit Account x here.'],
  ] as const) {
    await expect(change(to), JSON.stringify(to)).rejects.toMatchObject({ code, message: sentence })
  }
})

test('only a manager sets, changes or removes a limit, and a form may hold it unchanged', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core } = pc
  const { creditAccountId } = await core.execute({ type: 'addCreditAccount', name: 'Osu', creditLimit: 100 })
  const credit = { name: 'Credit clerk', permissions: ['sell', 'sellOnCredit'] }
  const { roleId } = await core.execute({ type: 'defineRole', ...credit })
  const { staffMemberId } = pc.people.seller
  await core.execute({ type: 'setStaffRoles', staffMemberId, roleIds: [roleId] })

  await pc.signIn('seller')
  const refusal = { code: 'notPermitted', message: 'Only a manager can set a credit limit.' }
  await core.execute({ type: 'addCreditAccount', name: 'Adom' })
  await expect(core.execute({ type: 'addCreditAccount', name: 'B', creditLimit: 1 })).rejects.toMatchObject(refusal)
  const change = (to: object) => core.execute({ type: 'changeCreditAccount', creditAccountId, ...to })
  await change({ phone: '024', creditLimit: 100 })
  await expect(change({ creditLimit: null })).rejects.toMatchObject(refusal)
})

test('a change stands over what a PC with a fast clock added, its limit too, wherever it is heard of first', async () => {
  const [a, b, c] = await openStaffedPcs('a', 'b', 'c')
  a.clock.now += 3_600_000
  const { creditAccountId } = await a.core.execute({
    type: 'addCreditAccount',
    name: 'Osu',
    phone: '030',
    creditLimit: 5,
  })
  await exchange(a, b)
  await b.core.execute({ type: 'changeCreditAccount', creditAccountId, creditLimit: 900 })
  const held = new Map((await c.core.log.heads()).map(({ deviceId, sequence }) => [deviceId, sequence]))
  for (const { id } of [b.core.device, a.core.device]) {
    await c.core.log.receive(await b.core.log.read(id, held.get(id) ?? 0, 100))
  }
  for (const { core } of [b, c]) {
    const account = await core.query({ type: 'creditAccount', creditAccountId })
    expect(account).toMatchObject({ name: 'Osu', phone: '030', creditLimit: 900 })
  }
})
