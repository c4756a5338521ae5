import { exchange, openStaffedPcs } from '@corvessa/testing'
import { expect, test } from 'vitest'

test('settings changed on two PCs apart are told to the owner on both', async () => {
  const pcs = await openStaffedPcs('a', 'b')
  const [a, b] = pcs
  const set = ({ core }: typeof a, settings: { expiringSoonDays?: number; pharmacyName?: string }) =>
    core.execute({ type: 'setPharmacySettings', ...settings })
  const { staffMemberId: by } = a.people.owner
  await a.core.execute({ type: 'namePc', deviceId: a.core.device.id, name: 'Front' })

  await set(a, { expiringSoonDays: 60 })
  b.clock.now += 60_000
  await set(b, { expiringSoonDays: 30 })
  await a.core.execute({ type: 'removeStaffMember', staffMemberId: a.people.seller.staffMemberId })
  await b.signIn('seller')
  await b.signIn('owner')
  await exchange(a, b)
  // Made after the PCs had heard of both changes, so this one overrules nothing unseen.
  await set(b, { pharmacyName: 'Mensah Pharmacy' })
  await exchange(a, b)

  const owner = { by, byName: 'Ama Mensah', deviceLabel: null }
  for (const { core, db } of pcs) {
    expect(await core.query({ type: 'pharmacySettings' })).toMatchObject({ expiringSoonDays: 30 })
    expect(await core.query({ type: 'lostChanges', subject: 'pharmacy' })).toEqual([
      {
        setting: 'pharmacy.expiringSoonDays',
        lost: { ...owner, value: 60, at: a.clock.now, deviceId: a.core.device.id, deviceName: 'Front' },
        kept: { ...owner, value: 30, at: b.clock.now, deviceId: b.core.device.id, deviceName: null },
      },
    ])
    await expect(core.query({ type: 'lostChanges', subject: 'supplier' })).rejects.toMatchObject({
      code: 'invalidFilter',
    })
    const flagged = db.selectFrom('exceptions').select(['subject', 'detail']).where('kind', '=', 'actionAfterRemoval')
    expect(await flagged.execute()).toEqual([{ subject: 'staffSignedIn', detail: 'removed' }])
    await core.rebuildProjections()
    expect(await flagged.execute()).toHaveLength(1)
  }
  for (const pc of pcs) await pc.close()
})
