import { expect, test } from 'vitest'
import { checkNewPin, isWeakPin } from './pins.ts'

test.each(['1234', '456789', '9876', '43210', '7777', '555555', '1212', '272727', '123123', '2580', '1998'])(
  '%s is easy to guess',
  pin => expect(isWeakPin(pin)).toBe(true),
)

test.each(['1235', '8901', '12121', '4071', '121213'])('%s will do', pin => expect(checkNewPin(pin)).toBe(pin))

test.each(['123', '4071932', '40a1', '٤٠٧١', 4071, undefined])('%s is no PIN', pin =>
  expect(() => checkNewPin(pin)).toThrow('A PIN is 4 to 6 digits.'),
)
