import { openReceiptPrinter, type PrinterHabits, type ReceiptPrinter } from '@corvessa/testing/paper'
import { afterEach, expect, test } from 'vitest'
import { tcpPrinter } from './tcp-printer.ts'

let printer: ReceiptPrinter
afterEach(() => printer.switchOff())

const bytes = (length: number, fill = 65) => new Uint8Array(length).fill(fill)
const open = async (habits: PrinterHabits = {}) => {
  printer = await openReceiptPrinter(habits)
  const { send } = tcpPrinter({ timeoutMs: 400 })
  return (job: Uint8Array) => send('127.0.0.1', printer.port, job)
}
const lengths = () => printer.jobs.map(job => job.length)

test('a printer that talks and takes its time gets the end of the receipt too, and then the next one', async () => {
  const send = await open({ talks: true, slowMs: 100 })
  await send(bytes(7_000))
  expect(lengths()).toEqual([0])
  await send(bytes(5, 66))
  expect(lengths()).toEqual([7_000, 0])
  await expect.poll(lengths).toEqual([7_000, 5])
})

test('a printer that is slower than the next job waits prints both whole', async () => {
  const send = await open({ talks: true, slowMs: 1_000 })
  await send(bytes(7_000))
  await send(bytes(5, 66))
  await expect.poll(lengths).toEqual([7_000, 5])
})

test('a printer that never hangs up holds the next job only for a while', async () => {
  const send = await open({ jammed: true })
  await send(bytes(10))
  printer.habits = {}
  await send(bytes(20))
  await expect.poll(lengths).toEqual([0, 20])
})

test('a printer that takes nothing, breaks off or is gone is unreachable, and the next job finds it again', async () => {
  const send = await open({ jammed: true })
  const address = `127.0.0.1:${printer.port}`
  const unreachable = (message: string) => ({ name: 'PrinterUnreachable', message })
  const long = bytes(20_000_000)
  await expect(send(long)).rejects.toMatchObject(unreachable(`No answer from ${address} in time.`))
  printer.habits = { breaksOff: true }
  await expect(send(long)).rejects.toMatchObject(unreachable(`Can't reach ${address} (ECONNRESET).`))
  printer.habits = {}
  await send(bytes(30))
  await expect.poll(() => printer.jobs.at(-1)).toHaveLength(30)
  await printer.switchOff()
  await expect(send(bytes(30))).rejects.toMatchObject(unreachable(`Can't reach ${address} (ECONNREFUSED).`))
})
