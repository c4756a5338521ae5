import { expect, test } from 'vitest'
import { openAllowances } from './allowances.ts'

const open = () => {
  const signIn = { number: 1 }
  const allowances = openAllowances<string>(() => signIn.number)
  const spend = (id: string, then: () => Promise<void> = async () => {}) =>
    allowances.spending(async take => {
      const taken = take(id, allowed => allowed === 'payout')
      await then()
      return taken
    })
  return { signIn, allowances, spend }
}

test('of two commands sent together only one gets what was allowed', async () => {
  const { allowances, spend } = open()
  allowances.hold('a', 1, 'payout')
  const later = () => new Promise<void>(done => setTimeout(done, 1))
  expect(await Promise.all([spend('a', later), spend('a', later)])).toEqual(['payout', null])
})

test('a command that fails leaves it for the next try, and no other sign-in gets it', async () => {
  const { signIn, allowances, spend } = open()
  allowances.hold('a', 1, 'payout')
  await expect(spend('a', () => Promise.reject(new Error('refused')))).rejects.toThrow('refused')
  signIn.number = 2
  expect(await spend('a')).toBeNull()
  signIn.number = 1
  expect(await spend('a')).toBe('payout')
  // The person who asked signed out before the allowance was held.
  signIn.number = 2
  allowances.hold('b', 1, 'payout')
  expect(await spend('b')).toBeNull()
})
