/**
 * PINs as the records keep them: "scrypt$N$r$p$salt$key", salt and key in base64. The hash travels in entries,
 * so that every PC of a pharmacy can check every PIN; what makes it hard to guess the PIN from it is the cost
 * of each try.
 */
import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from 'node:crypto'

const COST = 2 ** 14
const BLOCK_SIZE = 8
const PARALLELISM = 1
const SALT_LENGTH = 16
const KEY_LENGTH = 32
const MAX_MEMORY = 160 * 1024 * 1024
const MAX_PARALLELISM = 4

interface StoredHash {
  N: number
  r: number
  p: number
  salt: string
  key: string
}

/**
 * Reads a hash; null when it isn't in scrypt's form. Fields after the sixth are ignored, and a number that is none fails every
 * later check.
 */
const parse = (pinHash: string): StoredHash | null => {
  const [scheme, N, r, p, salt, key] = pinHash.split('$')
  return scheme === 'scrypt' && salt && key ? { N: Number(N), r: Number(r), p: Number(p), salt, key } : null
}

/** Runs on another thread: the counter goes on working while a PIN is checked. */
const derive = (pin: string, salt: Buffer, length: number, settings: ScryptOptions): Promise<Buffer> =>
  new Promise((resolve, reject) => {
    scrypt(pin, salt, length, { ...settings, maxmem: MAX_MEMORY }, (error, key) =>
      error ? reject(error) : resolve(key),
    )
  })

const decoded = (base64: string): Buffer => Buffer.from(base64, 'base64')

export const scryptPinHasher = {
  hash: async (pin: string): Promise<string> => {
    const salt = randomBytes(SALT_LENGTH)
    const key = await derive(pin, salt, KEY_LENGTH, { N: COST, r: BLOCK_SIZE, p: PARALLELISM })
    return ['scrypt', COST, BLOCK_SIZE, PARALLELISM, salt.toString('base64'), key.toString('base64')].join('$')
  },

  verify: async (pin: string, pinHash: string): Promise<boolean> => {
    const stored = parse(pinHash)
    if (!stored) return false
    const key = decoded(stored.key)
    // An empty key would fit every PIN, and a short one many.
    if (key.length < KEY_LENGTH) return false
    const { N, r, p, salt } = stored
    // The limit of memory bounds the time of each run, but not how many runs (`p`) a hash asks for: some would last for hours.
    if (p > MAX_PARALLELISM) throw new Error('A PIN hash asks for more than this PC can do.')
    return timingSafeEqual(await derive(pin, decoded(salt), key.length, { N, r, p }), key)
  },

  needsRehash: (pinHash: string): boolean => {
    const stored = parse(pinHash)
    return stored?.N !== COST || stored.r !== BLOCK_SIZE || stored.p !== PARALLELISM
  },
}

const isWholeFrom = (least: number, most: number, value: number) =>
  Number.isInteger(value) && value >= least && value <= most

const memoryOf = ({ N, r, p }: StoredHash): number => 128 * r * (N + 2 + p)

/** Whether to take a hash that comes from outside: it must be no weaker than today's, and this PC must be able to check it. */
export const isScryptHash = (pinHash: string): boolean => {
  const stored = parse(pinHash)
  return (
    stored !== null &&
    isWholeFrom(2 ** 14, 2 ** 17, stored.N) &&
    Number.isInteger(Math.log2(stored.N)) &&
    isWholeFrom(8, 16, stored.r) &&
    isWholeFrom(1, MAX_PARALLELISM, stored.p) &&
    memoryOf(stored) <= MAX_MEMORY &&
    decoded(stored.salt).length >= SALT_LENGTH &&
    decoded(stored.key).length >= KEY_LENGTH
  )
}
