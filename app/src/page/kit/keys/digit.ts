/** From 1 to 9 by the physical key, so that a digit is the same one in every keyboard layout and on the number pad; else 0. */
export const digitOf = ({ code }: Pick<KeyboardEvent, 'code'>): number =>
  Number(/^(?:Digit|Numpad)(\d)$/.exec(code)?.[1] ?? 0)
