import { expect, test } from 'vitest'
import type { Pc, RetiredPc } from '../../shared/writer-requests.ts'
import { pcLookup, pcNameWithPrefix } from './pcs.ts'

test.each([
  [{ deviceId: '0123456789ab', prefix: null, name: null }, 'PC 01234567'],
  [{ deviceId: '0123456789ab', prefix: 'KT', name: null }, 'PC KT'],
  [{ deviceId: '0123456789ab', prefix: 'KT', name: 'Front' }, 'Front (PC KT)'],
  [{ deviceId: '0123456789ab', prefix: null, name: 'Front' }, 'Front'],
])('%o is called %s', (pc, name) => {
  expect(pcNameWithPrefix(pc)).toBe(name)
})

test('a PC keeps the name that it is known by', () => {
  const pc = { deviceId: 'a', prefix: 'KT', name: null, thisPc: true, on: true, lastSeenAt: null } satisfies Pc
  const gone = { retiredAt: 1, reason: 'lost', replacedBy: null, dataLoss: false }
  const retired: RetiredPc[] = [
    { ...gone, deviceId: 'a', prefix: 'XX', name: 'Old' },
    { ...gone, deviceId: 'b', prefix: 'KU', name: null },
  ]
  const pcOf = pcLookup({ registered: true, pcs: [pc], retired, checkedAt: 2 }, [
    { deviceId: 'b', prefix: null, name: 'Back' },
  ])
  expect(pcOf('a')).toEqual({ deviceId: 'a', prefix: 'KT', name: 'Old' })
  expect(pcOf('b')).toEqual({ deviceId: 'b', prefix: 'KU', name: 'Back' })
  expect(pcOf('c')).toEqual({ deviceId: 'c', prefix: null, name: null })
})
