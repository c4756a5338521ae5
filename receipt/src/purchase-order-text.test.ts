import { expect, test } from 'vitest'
import { whatsAppLink, whatsAppNumber } from './purchase-order-text.ts'

const ghana = { callingCode: '233', trunkPrefix: '0' }

test.each([
  ['0241234567', '233241234567'],
  ['024 123 4567', '233241234567'],
  [' +233 24 123 4567', '233241234567'],
  ['00233241234567', '233241234567'],
  ['233241234567', '233241234567'],
  ['241234567', '233241234567'],
  ['12345', null],
  ['01234', null],
  ['+233241', null],
  [null, null],
])('the phone %s is reached at %s', (phone, number) => expect(whatsAppNumber(phone, ghana)).toBe(number))

test('a chat opens with its text, whoever it is with', () => {
  expect(whatsAppLink('*Order*\n3 boxes & 1', '233241234567')).toBe(
    'https://wa.me/233241234567?text=*Order*%0A3%20boxes%20%26%201',
  )
  expect(whatsAppLink('a', null)).toBe('https://wa.me/?text=a')
})
