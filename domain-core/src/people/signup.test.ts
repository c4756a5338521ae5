import { openPc, quickPins } from '@corvessa/testing'
import { expect, test } from 'vitest'

const signup = {
  type: 'setUpFirstOwner',
  name: '  Ama   Mensah ',
  staffMemberId: 'owner-1',
  pinHash: await quickPins.hash('4071'),
  pharmacy: { name: 'Mensah Pharmacy', address: ' Osu, Accra ', phone: '   ' },
  pharmacistRegistration: 'PC  1234',
  taxRegistration: { tin: 'c00 12', registeredOn: '2025-04-01' },
} as const

const written = async ({ core }: Awaited<ReturnType<typeof openPc>>) =>
  (await core.query({ type: 'entries' })).map(({ type }) => type)

test('a sign-up sets the pharmacy up with its owner, roles and details, and signs the owner in', async () => {
  const pc = await openPc()
  expect(await pc.core.execute(signup)).toEqual({ staffMemberId: 'owner-1' })
  expect(await pc.core.query({ type: 'session' })).toMatchObject({ name: 'Ama Mensah', owner: true, roleNames: [] })
  expect((await pc.core.query({ type: 'roles' })).map(({ name }) => name)).toEqual(['Counter Staff', 'Manager'])
  expect(await pc.core.query({ type: 'pharmacySettings' })).toMatchObject({
    pharmacyName: 'Mensah Pharmacy',
    pharmacyAddress: 'Osu, Accra',
    pharmacyPhone: null,
    superintendentPharmacistId: 'owner-1',
  })
  expect(await pc.core.query({ type: 'pharmacists' })).toMatchObject([{ registration: { number: 'PC 1234' } }])
  expect(await written(pc)).toEqual([
    'roleDefined',
    'roleDefined',
    'staffMemberAdded',
    'pharmacistRegistrationSet',
    'taxRegistrationSet',
    'pharmacySettingsSet',
    'staffSignedIn',
  ])
  expect(await pc.core.query({ type: 'taxRegistration' })).toMatchObject({
    tin: 'C0012',
    vatRegistered: true,
    from: '2025-04-01',
    byName: null,
  })
  const exceptions = await pc.db.selectFrom('exceptions').selectAll().execute()
  expect(exceptions).toEqual([])
})

test('run again, it completes what is missing and overwrites nothing', async () => {
  const pc = await openPc()
  // What the sign-up got wrong of its taxes stops nothing.
  const taxRegistration = { tin: 'C0012', registeredOn: 'April' }
  await pc.core.execute({ ...signup, pharmacy: undefined, taxRegistration })
  await pc.core.execute({ type: 'setPharmacySettings', pharmacyName: 'By hand' })
  await pc.core.execute({ type: 'signOut' })
  const before = (await written(pc)).length
  expect(await pc.core.execute(signup)).toEqual({ staffMemberId: 'owner-1' })
  expect((await written(pc)).slice(before)).toEqual(['taxRegistrationSet', 'pharmacySettingsSet'])
  expect(await pc.core.query({ type: 'pharmacySettings' })).toMatchObject({
    pharmacyName: 'By hand',
    pharmacyAddress: 'Osu, Accra',
  })
  expect(await pc.core.query({ type: 'session' })).toBeNull()

  await pc.core.execute(signup)
  expect(await written(pc)).toHaveLength(before + 2)
})

test('nobody becomes first owner of a pharmacy that has staff', async () => {
  const pc = await openPc()
  await pc.core.execute(signup)
  const refused = { code: 'alreadySetUp' }
  await expect(pc.core.execute({ type: 'setUpFirstOwner', name: 'Kofi', pin: '5192' })).rejects.toMatchObject(refused)
  await expect(pc.core.execute({ ...signup, staffMemberId: 'owner-2' })).rejects.toMatchObject(refused)
  await expect(pc.core.execute({ ...signup, pinHash: 'another' })).rejects.toMatchObject(refused)
  await pc.core.execute({ type: 'addStaffMember', name: 'Esi', roleIds: ['manager'], oneTimePin: '8305' })
  await expect(pc.core.execute(signup)).rejects.toMatchObject(refused)
})

test.each([
  [{ name: ' ' }, 'A Staff Member needs a name.'],
  [{ pinHash: 'a hash' }, "That isn't a PIN's hash."],
  [{ staffMemberId: 'Ama Mensah' }, "That isn't a staff id."],
  [{ pharmacy: { name: 'P'.repeat(49) } }, "The Pharmacy's name prints on receipts: 48 characters at most."],
  [{ pharmacistRegistration: '1'.repeat(31) }, 'A registration number is at most 30 characters.'],
])('%o is refused, and nothing is written', async (wrong, sentence) => {
  const pc = await openPc()
  await expect(pc.core.execute({ ...signup, ...wrong })).rejects.toThrow(sentence)
  expect(await written(pc)).toEqual([])
})
