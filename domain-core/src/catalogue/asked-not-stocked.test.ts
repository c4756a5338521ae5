import { openStaffedPcs } from '@corvessa/testing'
import { expect, test } from 'vitest'

test('what customers asked for in vain is counted by its word, however it was written', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core, clock } = pc
  const note = (word: string, more: object = {}) => core.execute({ type: 'recordAskedNotStocked', word, ...more })
  const packLevels = [{ name: 'strip', baseUnits: 10 }]
  const product = { name: 'Cafe au lait', baseUnit: 'tablet', packLevels }
  const { productId } = await core.execute({ type: 'addLocalProduct', ...product })

  for (const [word, more, code] of [
    ['x'.repeat(61), {}, 'invalidAskedWord'],
    ['two\nlines', {}, 'invalidAskedWord'],
    ['?!', {}, 'invalidAskedWord'],
    ['zinc', { count: 0 }, 'invalidAskedWord'],
    ['zinc', { count: 100 }, 'invalidAskedWord'],
    ['zinc', { productId: 'nothing' }, 'unknownProduct'],
  ] as const) {
    await expect(note(word, more), word).rejects.toMatchObject({ code })
  }

  await note('  Para-cetamol   syrup ')
  const first = clock.now
  await note('Café', { count: 3, productId })
  clock.now += 86_400_000
  await note('cafe')
  await note('𝒳'.repeat(60), { count: 2 })

  const asked = async (more: object = {}) => (await core.query({ type: 'askedNotStocked', ...more })).rows
  const [cafe, long, syrup] = await asked()
  const times = { firstAskedAt: first, lastAskedAt: clock.now }
  expect(cafe).toMatchObject({ word: 'cafe', asked: 4, notes: 2, ...times, productId, product: { stockItem: null } })
  expect(long).toMatchObject({ asked: 2, product: null })
  expect(syrup).toMatchObject({ word: 'Para-cetamol syrup', asked: 1 })
  expect(await asked({ text: 'CETAMOL' })).toEqual([syrup])
  expect(await asked({ text: '?!' })).toHaveLength(3)
  expect(await asked({ to: '2026-09-01', sort: 'word' })).toMatchObject([{ word: 'Café', asked: 3 }, syrup])
  await pc.signIn('seller')
  await expect(asked()).rejects.toMatchObject({ code: 'notPermitted' })
  await pc.close()
})
