import { refuse } from '../vocabulary/refusal.ts'

/** Makes and checks what the records keep of a PIN. Both take long on purpose, so they run outside any transaction. */
export interface PinHasher {
  hash(pin: string): Promise<string>
  verify(pin: string, pinHash: string): Promise<boolean>
  /** Whether the hash was made with other settings than today's, and is made again at the next sign-in. */
  needsRehash(pinHash: string): boolean
}

const PIN = /^[0-9]{4,6}$/
const PIN_HASH_MAX = 512

/** What people choose that is neither a run nor a repeat: keys in a line or the corners, years, and well-known numbers. */
const COMMON_PINS = ['2580', '0852', '1379', '1397', '1004', '1998', '2000', '112233', '147258', '159753']

/** A PIN that someone chose, for themselves or for another. */
export const checkNewPin = (pin: unknown): string => {
  if (typeof pin !== 'string' || !PIN.test(pin)) return refuse('invalidPin', 'A PIN is 4 to 6 digits.')
  return isWeakPin(pin) ? refuse('weakPin', 'That PIN is too easy to guess. Choose another.') : pin
}

/** Whether a PIN of 4 to 6 digits is among the first that a stranger would try. */
export const isWeakPin = (pin: string): boolean => {
  const steps = [...pin].slice(1).map((digit, at) => Number(digit) - Number(pin[at]))
  const isRun = steps.every(step => step === 1) || steps.every(step => step === -1)
  const isRepeat = [1, 2, 3].some(length => pin === pin.slice(0, length).repeat(pin.length / length))
  return isRun || isRepeat || COMMON_PINS.includes(pin)
}

/** A hash that comes with a sign-up, made elsewhere. */
export const checkPinHash = (pinHash: unknown): string =>
  typeof pinHash === 'string' && pinHash !== '' && pinHash.length <= PIN_HASH_MAX && !/\s/.test(pinHash)
    ? pinHash
    : refuse('invalidPin', "That isn't a PIN's hash.")
