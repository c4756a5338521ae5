import { exchange, openDispensary, openStaffedPcs } from '@corvessa/testing'
import { expect, test } from 'vitest'
import type { PatientsQuestion } from './patient-lists.ts'

test('patients are found by parts of their name and phone', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core } = pc
  const add = async (name: string, phone?: string) =>
    (await core.execute({ type: 'addPatient', name, ...(phone ? { phone } : {}) })).patientId
  const adwoa = await add('  Adwoa   SARPONG ', ' 024 555 0101 ')
  await add('Kojo Antwi', '024-666-0202')
  await add('Abena Addo')
  const found = async (question: PatientsQuestion) => {
    const { rows, next } = await core.query({ type: 'patients', ...question })
    return [...rows.map(({ name }) => name.split(' ')[0]), ...(next ? [next] : [])]
  }
  expect(await found({})).toEqual(['Abena', 'Adwoa', 'Kojo'])
  expect(await found({ sort: 'newest', limit: 2 })).toEqual(['Abena', 'Kojo', '2'])
  expect(await found({ sort: 'recent', limit: 2, after: '2' })).toEqual(['Kojo'])
  expect(await found({ text: 'sar' })).toEqual(['Adwoa'])
  expect(await found({ text: 'arpong' })).toEqual([])
  expect(await found({ text: '024' })).toEqual(['Adwoa', 'Kojo'])
  expect(await found({ text: '6 02 02' })).toEqual(['Kojo'])
  expect(await found({ text: 'adwoa 555' })).toEqual(['Adwoa'])
  expect(await found({ text: 'adwoa 666' })).toEqual([])

  const addedAt = pc.clock.now
  const dispense = await openDispensary(pc)
  for (const controlled of [false, true, true]) {
    pc.clock.now += 60_000
    await dispense({ patientId: adwoa, controlled })
  }
  await pc.db.updateTable('dispensings').set({ pharmacy_id: 'another' }).where('at', '=', pc.clock.now).execute()
  expect(await found({ sort: 'recent' })).toEqual(['Adwoa', 'Abena', 'Kojo'])
  expect(await found({ filter: 'dispensed' })).toEqual(['Adwoa'])
  expect(await found({ filter: 'controlled' })).toEqual(['Adwoa'])
  expect(await core.query({ type: 'patient', patientId: adwoa })).toEqual({
    patientId: adwoa,
    name: 'Adwoa SARPONG',
    phone: '024 555 0101',
    addedAt,
    lastDispensedAt: addedAt + 120_000,
    dispensings: 2,
  })
  await pc.close()
})

test('only what changed is recorded, and what was dispensed is not for everyone', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core } = pc
  await pc.signIn('seller')
  const { patientId } = await core.execute({ type: 'addPatient', name: 'Adwoa', phone: '024 555 0101' })
  const before = (await core.query({ type: 'entries' })).length
  await core.execute({ type: 'changePatient', patientId, name: null, phone: '024 555 0101' })
  expect(await core.query({ type: 'entries' })).toHaveLength(before)
  await core.execute({ type: 'changePatient', patientId, name: ' Adwoa Sarpong', phone: ' ' })
  expect(await core.query({ type: 'patient', patientId })).toMatchObject({
    name: 'Adwoa Sarpong',
    phone: null,
    dispensings: null,
  })

  await expect(core.query({ type: 'patients', sort: 'recent' })).rejects.toThrow(
    "A Patient's dispensing history is for Owners, pharmacists and those who may see Reports.",
  )
  await pc.signIn('storekeeper')
  await expect(core.query({ type: 'patient', patientId })).rejects.toThrow("You don't have permission to do that.")
  await expect(core.execute({ type: 'addPatient', name: ' ' })).rejects.toThrow('A Patient needs a name.')
  await expect(core.execute({ type: 'addPatient', name: 'a'.repeat(81) })).rejects.toThrow(
    "A Patient's name is at most 80 characters.",
  )
  await pc.signIn('owner')
  await expect(core.execute({ type: 'changePatient', patientId: 'x', name: 'A' })).rejects.toThrow('No Patient x here.')
})

test('a change that is heard of before its patient waits for them', async () => {
  const [a, b, c] = await openStaffedPcs('a', 'b', 'c')
  a.clock.now += 3_600_000
  const { patientId } = await a.core.execute({ type: 'addPatient', name: 'Adwoa', phone: '024 555 0101' })
  await exchange(a, b)
  await b.core.execute({ type: 'changePatient', patientId, phone: null })
  const held = new Map((await c.core.log.heads()).map(({ deviceId, sequence }) => [deviceId, sequence]))
  for (const { id } of [b.core.device, a.core.device]) {
    await c.core.log.receive(await b.core.log.read(id, held.get(id) ?? 0, 100))
  }
  expect(await c.core.query({ type: 'patient', patientId })).toMatchObject({ name: 'Adwoa', phone: null })
})
