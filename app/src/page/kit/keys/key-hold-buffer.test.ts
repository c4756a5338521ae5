import { expect, test } from 'vitest'
import { KeyHoldBuffer } from './key-hold-buffer.ts'

const typed = (key: string) => ({ key, at: 0 })

test('keys come back in the order typed, also those typed while earlier ones are given back', () => {
  const buffer = new KeyHoldBuffer()
  const given: string[] = []
  const giveAll = (onKey = (_key: string) => {}) => {
    const send = ({ key }: { key: string }) => {
      given.push(key)
      onKey(key)
    }
    while (buffer.replayNext(send, () => {}));
  }

  expect(buffer.offer(typed('x'))).toBe(false)
  const release = buffer.hold()
  expect(['1', '2', 'Enter', '3'].map(key => buffer.offer(typed(key)))).toEqual([true, true, true, true])
  giveAll()
  expect(given).toEqual([])

  release()
  release()
  let checked = () => {}
  giveAll(key => {
    if (key === '1') expect(buffer.offer(typed('4'))).toBe(true)
    if (key === 'Enter') checked = buffer.hold()
  })
  expect(given).toEqual(['1', '2', 'Enter'])
  buffer.offer(typed('5'))

  checked()
  expect(buffer.offer(typed('6'))).toBe(true)
  giveAll()
  expect(given).toEqual(['1', '2', 'Enter', '3', '4', '5', '6'])
  expect(buffer.offer(typed('x'))).toBe(false)
})

test('a key that fails does not stop the others, and a part that goes gives up what it holds', () => {
  const buffer = new KeyHoldBuffer()
  buffer.hold()()
  const failures: unknown[] = []
  const release = buffer.hold()
  for (const key of ['a', 'b', 'c']) buffer.offer(typed(key))
  release()
  const fault = new Error('no such screen')
  const sent = buffer.replayNext(
    () => {
      throw fault
    },
    error => failures.push(error),
  )
  expect([sent, failures]).toEqual([true, [fault]])
  buffer.hold()
  expect(buffer.takeAll()).toEqual(['b', 'c'].map(typed))
})
