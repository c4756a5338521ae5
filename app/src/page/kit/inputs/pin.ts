/** A PIN as it is typed: 4 to 6 digits. Whether it is too easy to guess, the records decide. */
export const PIN_MIN_DIGITS = 4
export const PIN_MAX_DIGITS = 6

export const pinDigits = (text: string): string => text.replaceAll(/\D/g, '').slice(0, PIN_MAX_DIGITS)

export const pinWithKey = (pin: string, key: string): string => {
  if (key === 'Backspace') return pin.slice(0, -1)
  return /^\d$/.test(key) && pin.length < PIN_MAX_DIGITS ? pin + key : pin
}
