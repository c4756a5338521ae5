import { settingKinds } from '@corvessa/domain-core/testing'
import { expect, test } from 'vitest'
import { settingName } from './settings.ts'

test('whatever PCs apart may change has a name', () => {
  const keys = [...settingKinds].flatMap(([kind, { fields }]) => fields.map(field => `${kind}.${field}`))
  expect(keys.filter(key => settingName(key) === key)).toEqual([])
  expect(settingName('role.permissions')).toBe('Role Permissions')
  expect(settingName('pharmacy.soundOfTheBell')).toBe('pharmacy.soundOfTheBell')
})
