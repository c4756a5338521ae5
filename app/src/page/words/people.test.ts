import { expect, test } from 'vitest'
import { countdownText, findPersonByTyping, initialsOf, staffRoleLine } from './people.ts'

test.each([
  ['Ama', 'A'],
  ['  kofi   yaw  addo ', 'KA'],
  ['ɛsi Ɔsei', 'ƐƆ'],
  ['', ''],
])('"%s" has the initials %s', (name, initials) => {
  expect(initialsOf(name)).toBe(initials)
})

test('typing finds the start of a name before the start of a word in one', () => {
  const people = [{ name: 'Akua Mensah' }, { name: 'Maame Addo' }, { name: 'Yaw Adom' }]
  expect(['ma', 'MEN', 'ad', 'x', ''].map(typed => findPersonByTyping(people, typed)?.name)).toEqual([
    'Maame Addo',
    'Akua Mensah',
    'Maame Addo',
    undefined,
    undefined,
  ])
})

test('roles are named in the order in which they are held, and one that is gone is left out', () => {
  const roles = [
    { roleId: 'manager', name: 'Manager' },
    { roleId: 'counterStaff', name: 'Counter Staff' },
  ]
  expect(staffRoleLine({ owner: false, roleIds: ['counterStaff', 'gone', 'manager'] }, roles)).toBe(
    'Counter Staff, Manager',
  )
  expect(staffRoleLine({ owner: true, roleIds: ['manager'] }, roles)).toBe('Owner')
})

test('a countdown never shows less time than there is', () => {
  expect([600_000, 545_000, 544_001, 1, 0, -5, 3_900_000].map(until => countdownText(until, 0))).toEqual([
    '10:00',
    '9:05',
    '9:05',
    '0:01',
    '0:00',
    '0:00',
    '65:00',
  ])
})
