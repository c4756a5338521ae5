import { NoSuchPrinter } from '@corvessa/shell/system'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { windowsSpooler } from './windows-spooler.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a job that the system never comes back from is given up, and holds up no other printer', async () => {
  const stuck = Promise.withResolvers<void>()
  const printRaw = vi.fn((printer: string) => (printer === 'Till' ? stuck.promise : Promise.resolve()))
  const spooler = windowsSpooler({ printers: async () => [], printRaw })
  const print = (printer: string) => spooler.printRaw(printer, 'Receipt', Uint8Array.of(1))
  const silent = { name: 'PrinterUnreachable', message: '"Till" doesn\'t answer.' }

  const first = expect(print('Till')).rejects.toMatchObject(silent)
  await vi.advanceTimersByTimeAsync(60_000)
  await first
  await expect(print('Till')).rejects.toMatchObject(silent)
  await print('Office')
  expect(printRaw).toHaveBeenCalledTimes(2)

  stuck.resolve()
  await vi.advanceTimersByTimeAsync(0)
  await print('Till')
})

test('a printer that the system no longer has is unreachable; one that fails has failed', async () => {
  const failing = (error: Error) => windowsSpooler({ printers: async () => [], printRaw: () => Promise.reject(error) })
  const print = (error: Error) => failing(error).printRaw('Till', 'Receipt', Uint8Array.of(1))
  await expect(print(new NoSuchPrinter('None of that name.'))).rejects.toMatchObject({
    name: 'PrinterUnreachable',
    message: 'None of that name.',
  })
  await expect(print(new Error('It took 3 of 9 bytes.'))).rejects.toMatchObject({ name: 'Error' })
})
