import { type JobState, NoSuchPrinter } from '@corvessa/shell/system'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { windowsSpooler } from './windows-spooler.ts'

type System = NonNullable<Parameters<typeof windowsSpooler>[0]>
const spoolerOf = (system: Partial<System>) =>
  windowsSpooler({
    printers: async () => [],
    printRaw: async () => null,
    jobState: async () => 'gone',
    takeJobBack: async () => true,
    ...system,
  })

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a job that the system never comes back from is given up, and holds up no other printer', async () => {
  const stuck = Promise.withResolvers<null>()
  const printRaw = vi.fn((printer: string) => (printer === 'Till' ? stuck.promise : Promise.resolve(null)))
  const spooler = spoolerOf({ printRaw })
  const print = (printer: string) => spooler.printRaw(printer, 'Receipt', Uint8Array.of(1))
  const silent = { name: 'PrinterUnreachable', message: '"Till" doesn\'t answer.' }

  const first = expect(print('Till')).rejects.toMatchObject(silent)
  await vi.advanceTimersByTimeAsync(60_000)
  await first
  await expect(print('Till')).rejects.toMatchObject(silent)
  await print('Office')
  expect(printRaw).toHaveBeenCalledTimes(2)

  stuck.resolve(null)
  await vi.advanceTimersByTimeAsync(0)
  await print('Till')
})

test('a printer that the system no longer has is unreachable; one that fails has failed', async () => {
  const failing = (error: Error) => spoolerOf({ printRaw: () => Promise.reject(error) })
  const print = (error: Error) => failing(error).printRaw('Till', 'Receipt', Uint8Array.of(1))
  await expect(print(new NoSuchPrinter('None of that name.'))).rejects.toMatchObject({
    name: 'PrinterUnreachable',
    message: 'None of that name.',
  })
  await expect(print(new Error('It took 3 of 9 bytes.'))).rejects.toMatchObject({ name: 'Error' })
})

test.each<[string, JobState, boolean, string | null]>([
  ['is off', 'offline', true, '"Till" is off, or not connected.'],
  ['is out of paper', 'paperOut', true, '"Till" is out of paper.'],
  ['has just got it all', 'offline', false, null],
  ['waits for a reason that nobody knows', 'waiting', true, null],
])('what the system holds for a printer that %s', async (_, state, isThere, told) => {
  const takeJobBack = vi.fn(async () => isThere)
  const { printRaw } = spoolerOf({ printRaw: async () => 7, jobState: async () => state, takeJobBack })
  const printed = printRaw('Till', 'Receipt', Uint8Array.of(1)).then(
    () => null,
    ({ name, message }) => [name, message],
  )
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await printed).toEqual(told && ['PrinterUnreachable', told])
  expect(takeJobBack).toHaveBeenCalledTimes(state === 'waiting' ? 0 : 1)
})

test('a receipt that leaves the system for its printer has printed at once', async () => {
  const states: JobState[] = ['waiting', 'offline', 'gone']
  const { printRaw } = spoolerOf({ printRaw: async () => 7, jobState: async () => states.shift()! })
  const printed = printRaw('Till', 'Receipt', Uint8Array.of(1))
  await vi.advanceTimersByTimeAsync(400)
  await printed
})
