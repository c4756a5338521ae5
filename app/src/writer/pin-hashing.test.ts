import { expect, test } from 'vitest'
import { isScryptHash, scryptPinHasher as pins } from './pin-hashing.ts'

const bytes = (length: number) => Buffer.alloc(length, 7).toString('base64')
const hashWith = ({ N = 2 ** 14, r = 8, p = 1, salt = bytes(16), key = bytes(32) }) =>
  ['scrypt', N, r, p, salt, key].join('$')

test('a PIN passes against each of its hashes, and no other PIN does', async () => {
  const [first, second] = await Promise.all([pins.hash('4071'), pins.hash('4071')])
  expect(first).toMatch(/^scrypt\$16384\$8\$1\$[^$]{24}\$[^$]{44}$/)
  expect(first).not.toBe(second)
  const checks = [pins.verify('4071', first), pins.verify('4071', `${second}$more`), pins.verify('4072', first)]
  expect(await Promise.all(checks)).toEqual([true, true, false])
  expect([isScryptHash(first), pins.needsRehash(first)]).toEqual([true, false])
})

test.each([
  '',
  'scrypt$16384$8$1$$',
  'bcrypt$16384$8$1$c2FsdA==$a2V5',
  hashWith({ key: '=' }),
  hashWith({ key: bytes(31) }),
])('no PIN passes against %j', async pinHash => {
  expect(await pins.verify('4071', pinHash)).toBe(false)
})

test.each([{ N: 3 }, { p: 100_000 }])(
  'a hash made with %j cannot be checked: a fault, not a wrong PIN',
  async settings => {
    await expect(pins.verify('4071', hashWith(settings))).rejects.toThrow()
  },
)

test('another request is answered while a PIN is checked', async () => {
  const request = new Promise(resolve => setImmediate(resolve, 'answered'))
  expect(await Promise.race([pins.verify('4071', hashWith({})), request])).toBe('answered')
})

test.each([
  [{ N: 2 ** 17, r: 9 }, true],
  [{ N: 2 ** 17, r: 10 }, false],
  [{ N: 3 * 2 ** 14 }, false],
  [{ N: 2 ** 13 }, false],
  [{ N: 2 ** 14 + 2 ** -38 }, false],
  [{ N: Number.NaN }, false],
  [{ r: 17 }, false],
  [{ r: 8.5 }, false],
  [{ p: 5 }, false],
  [{ salt: bytes(15) }, false],
  [{ key: bytes(31) }, false],
])('a hash from signup with %j is taken: %s', (settings, expected) => {
  expect(isScryptHash(hashWith(settings))).toBe(expected)
})

test.each([hashWith({ N: 2 ** 15 }), 'bcrypt$1$2$3$a$b', ''])('%j is made again at the next sign-in', pinHash => {
  expect(pins.needsRehash(pinHash)).toBe(true)
})
