import { exchange, openPc, openSqlite, openStaffedPcs, quickPins, type StaffedPc, staffPcs } from '@corvessa/testing'
import { expect, test } from 'vitest'

const MINUTE = 60_000

const wrong = ({ core, people }: StaffedPc) =>
  core.execute({ type: 'signIn', staffMemberId: people.seller.staffMemberId, pin: '1111' })

const lockOut = async (pc: StaffedPc) => {
  for (let tries = 0; tries < 4; tries++) await wrong(pc)
  return wrong(pc)
}

test('five wrong PINs in a row lock a person out of the PC for five minutes', async () => {
  const [pc, other] = await openStaffedPcs('a', 'b')
  const answers = []
  for (let tries = 0; tries < 4; tries++) answers.push(await wrong(pc))
  expect(answers).toEqual([4, 3, 2, 1].map(triesLeft => ({ outcome: 'wrongPin', triesLeft })))
  expect(await pc.core.query({ type: 'session' })).toBeNull()

  const lockedUntil = pc.clock.now + 5 * MINUTE
  expect(await wrong(pc)).toEqual({ outcome: 'lockedOut', lockedUntil })
  pc.clock.now = lockedUntil - 1
  const entries = (await pc.core.query({ type: 'entries' })).length
  const { seller } = pc.people
  expect(await pc.core.execute({ type: 'signIn', ...seller })).toEqual({ outcome: 'lockedOut', lockedUntil })
  expect(await pc.core.query({ type: 'entries' })).toHaveLength(entries)
  const seen = async (at: StaffedPc) =>
    (await at.core.query({ type: 'staff' })).find(({ staffMemberId }) => staffMemberId === seller.staffMemberId)
  expect(await seen(pc)).toMatchObject({ lockedUntil })

  await exchange(pc, other)
  expect(await seen(other)).toMatchObject({ lockedUntil: null })
  await other.signIn('seller')

  pc.clock.now = lockedUntil
  expect(await wrong(pc)).toEqual({ outcome: 'wrongPin', triesLeft: 4 })
  await pc.signIn('seller')
  expect(await wrong(pc)).toEqual({ outcome: 'wrongPin', triesLeft: 4 })
})

test('a third lockout within a day is told to the owner', async () => {
  const [pc] = await openStaffedPcs('a')
  for (let lockouts = 0; lockouts < 4; lockouts++) {
    await lockOut(pc)
    pc.clock.now += (lockouts === 0 ? 24 * 60 : 6) * MINUTE
  }
  const told = (await pc.core.query({ type: 'entries' })).filter(({ type }) => type === 'staffLockedOut')
  expect(told.map(({ payload }) => payload)).toMatchObject([
    { lockoutsInLastDay: 1, repeated: false },
    { lockoutsInLastDay: 1, repeated: false },
    { lockoutsInLastDay: 2, repeated: false },
    { lockoutsInLastDay: 3, repeated: true },
  ])
  const exceptions = await pc.db
    .selectFrom('exceptions')
    .select('staff_member_id')
    .where('kind', '=', 'repeatedLockouts')
  expect(await exceptions.execute()).toEqual([{ staff_member_id: pc.people.seller.staffMemberId }])
})

test('a lockout outlives a restart, and a new PIN ends it', async () => {
  const db = openSqlite()
  const device = { id: 'pc-1', pharmacyId: 'here', businessId: 'us', receiptPrefix: 'AA' }
  const [pc] = await staffPcs(await openPc('a', { db, device }))
  const { seller, owner } = pc.people
  await lockOut(pc)

  const { core } = await openPc('a', { db, device })
  expect(await core.query({ type: 'session' })).toBeNull()
  expect(await core.execute({ type: 'signIn', ...seller })).toMatchObject({ outcome: 'lockedOut' })
  await core.execute({ type: 'signIn', ...owner })
  await core.execute({ type: 'resetPin', staffMemberId: seller.staffMemberId, oneTimePin: '8305' })
  expect(await core.execute({ type: 'signIn', ...seller, pin: '8305' })).toEqual({
    outcome: 'signedIn',
    mustChangePin: true,
  })
})

test('a lockout from before the clock was put right by hours keeps nobody waiting', async () => {
  const [pc] = await openStaffedPcs('a')
  pc.clock.now += 480 * MINUTE
  await lockOut(pc)
  pc.clock.now -= MINUTE
  expect(await wrong(pc)).toMatchObject({ outcome: 'lockedOut' })
  pc.clock.now -= 479 * MINUTE
  expect((await pc.core.query({ type: 'staffMembers', filter: 'lockedOut' })).total).toBe(0)
  await pc.signIn('seller')
})

test('a one-time PIN allows nothing but choosing one of their own', async () => {
  const [{ core, people }] = await openStaffedPcs('a')
  const { staffMemberId } = people.manager
  const noNeed = { code: 'notPermitted', message: 'Ask someone who manages staff to reset your PIN.' }
  await expect(core.execute({ type: 'changePin', newPin: '6283' })).rejects.toMatchObject(noNeed)
  await core.execute({ type: 'resetPin', staffMemberId, oneTimePin: '8305' })
  await core.execute({ type: 'signIn', staffMemberId, pin: '8305' })

  await expect(core.execute({ type: 'addPatient', name: 'Adwoa' })).rejects.toMatchObject({ code: 'mustChangePin' })
  expect((await core.query({ type: 'staff' })).some(({ manageable }) => manageable)).toBe(false)
  await expect(core.execute({ type: 'changePin', newPin: '8305' })).rejects.toMatchObject({ code: 'pinUnchanged' })
  await core.execute({ type: 'changePin', newPin: '6283' })
  await core.execute({ type: 'addPatient', name: 'Adwoa' })
  expect(await core.execute({ type: 'signIn', staffMemberId, pin: '6283' })).toMatchObject({ mustChangePin: false })
})

test('whoever signs in while a new PIN is made does not get it', async () => {
  const made = Promise.withResolvers<void>()
  let slow = false
  const hash = async (pin: string) => {
    if (slow) await made.promise
    return quickPins.hash(pin)
  }
  const [pc] = await staffPcs(await openPc('a', { pins: { ...quickPins, hash } }))
  const { core, people } = pc
  await core.execute({ type: 'resetPin', staffMemberId: people.seller.staffMemberId, oneTimePin: '8305' })
  await core.execute({ type: 'signIn', staffMemberId: people.seller.staffMemberId, pin: '8305' })
  slow = true
  const changed = core.execute({ type: 'changePin', newPin: '9162' })
  await core.execute({ type: 'signIn', ...people.manager })
  made.resolve()
  await expect(changed).rejects.toMatchObject({ code: 'notSignedIn' })
  await pc.signIn('manager')
})

test('a PIN that is still being checked or chosen when its page has gone counts no more', async () => {
  let checking = Promise.withResolvers<void>()
  const hash = async (pin: string) => {
    await checking.promise
    return quickPins.hash(pin)
  }
  const verify = async (pin: string, pinHash: string) => (await hash(pin)) === pinHash
  const { core } = await openPc('a', { pins: { ...quickPins, hash, verify } })
  const signedIn = () => core.query({ type: 'session' })

  const settingUp = core.execute({ type: 'setUpFirstOwner', name: 'Ama', pin: '4071' })
  core.giveUpSignIn()
  checking.resolve()
  const { staffMemberId } = await settingUp
  expect(await signedIn()).toBeNull()

  checking = Promise.withResolvers()
  const before = await core.log.heads()
  const signingIn = core.execute({ type: 'signIn', staffMemberId, pin: '4071' })
  core.giveUpSignIn()
  checking.resolve()
  await expect(signingIn).rejects.toMatchObject({ code: 'notSignedIn' })
  expect(await signedIn()).toBeNull()
  expect(await core.log.heads()).toEqual(before)

  const guessing = core.execute({ type: 'signIn', staffMemberId, pin: '1111' })
  core.giveUpSignIn()
  expect(await guessing).toEqual({ outcome: 'wrongPin', triesLeft: 4 }) // loading the page again wins nobody a try

  await core.execute({ type: 'signIn', staffMemberId, pin: '4071' })
  core.giveUpSignIn()
  expect(await signedIn()).toMatchObject({ staffMemberId })

  const kofi = { name: 'Kofi', roleIds: ['counterStaff'], oneTimePin: '5839' }
  const added = await core.execute({ type: 'addStaffMember', ...kofi })
  await core.execute({ type: 'signIn', staffMemberId: added.staffMemberId, pin: '5839' })
  const changing = core.execute({ type: 'changePin', newPin: '7305' })
  core.giveUpSignIn()
  await expect(changing).rejects.toMatchObject({ code: 'notSignedIn' })
  expect(await signedIn()).toMatchObject({ name: 'Kofi', mustChangePin: true })
  await core.execute({ type: 'changePin', newPin: '9162' }) // the page asked them again
  expect(await signedIn()).toMatchObject({ name: 'Kofi', mustChangePin: false })
})

test('while someone signs in, nobody is signed in; a hash made with old settings is made again', async () => {
  const checked: string[] = []
  const pins = {
    hash: async (pin: string) => `new ${await quickPins.hash(pin)}`,
    verify: async (pin: string, hash: string) => {
      checked.push(hash)
      return quickPins.verify(pin, hash.replace('new ', ''))
    },
    needsRehash: (hash: string) => !hash.startsWith('new '),
  }
  const { core } = await openPc('a', { pins })
  const pinHash = (await quickPins.hash('4071')).replaceAll(' ', '')
  const { staffMemberId } = await core.execute({ type: 'setUpFirstOwner', name: 'Ama', pinHash })
  const signingIn = core.execute({ type: 'signIn', staffMemberId, pin: '4071' })
  await expect(core.execute({ type: 'addPatient', name: 'Adwoa' })).rejects.toMatchObject({ code: 'notSignedIn' })
  expect(await signingIn).toEqual({ outcome: 'signedIn', mustChangePin: false })
  await core.execute({ type: 'signIn', staffMemberId, pin: '4071' })
  expect(checked).toEqual([pinHash, `new ${pinHash}`])
})

test('a person removed on another PC is signed out by what they do next', async () => {
  const [a, b] = await openStaffedPcs('a', 'b')
  await b.signIn('manager')
  await a.core.execute({ type: 'removeStaffMember', staffMemberId: b.people.manager.staffMemberId })
  await exchange(a, b)
  await expect(b.core.execute({ type: 'addPatient', name: 'Adwoa' })).rejects.toMatchObject({ code: 'notSignedIn' })
  await expect(b.signIn('manager')).rejects.toMatchObject({ code: 'unknownStaffMember' })
})

test('a PIN that was reset on a PC whose clock is fast can be changed on the others, and guessed at no longer than any', async () => {
  const [fast, slow] = await openStaffedPcs('a', 'b')
  const { staffMemberId } = fast.people.seller
  fast.clock.now += 3_600_000
  await fast.core.execute({ type: 'resetPin', staffMemberId, oneTimePin: '8305' })
  await exchange(fast, slow)
  expect(await lockOut(slow)).toMatchObject({ outcome: 'lockedOut' })
  expect((await slow.core.query({ type: 'staffMembers', filter: 'lockedOut' })).total).toBe(1)

  await slow.core.execute({ type: 'signIn', ...slow.people.owner })
  await slow.core.execute({ type: 'resetPin', staffMemberId, oneTimePin: '8305' })
  await slow.core.execute({ type: 'signIn', staffMemberId, pin: '8305' })
  await slow.core.execute({ type: 'changePin', newPin: '6937' })
  await exchange(fast, slow)
  for (const { core } of [fast, slow]) {
    await core.rebuildProjections()
    expect(await core.execute({ type: 'signIn', staffMemberId, pin: '6937' })).toEqual({
      outcome: 'signedIn',
      mustChangePin: false,
    })
  }
})
