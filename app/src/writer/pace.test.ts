import { expect, test, vi } from 'vitest'
import { openPace } from './pace.ts'

test.each([
  ['a fast PC', 1, 0.1, 200],
  ['a slow processor', 1, 2, 20],
  ['a slow disk', 100, 0.1, 10],
])('%s does as much at once as it can without keeping anybody waiting', async (_, eachPart, eachPiece, settlesAt) => {
  let now = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now)
  const pace = openPace({ least: 10, first: 50, most: 200 })
  for (let part = 0; part < 30; part++) {
    const { amount } = pace
    await pace.timed(amount, () => {
      now += eachPart + amount * eachPiece
    })
  }
  clock.mockRestore()
  expect(pace.amount).toBe(settlesAt)
})
