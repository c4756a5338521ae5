import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { readEscPos } from '@corvessa/receipt'
import { openReceiptPrinter, type ReceiptPrinter } from '@corvessa/testing/paper'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Counter, expectUsableInEveryWindow, press, startCounter } from './counter.ts'
import { pageCore, setUpOwner } from './page-core.ts'
import { tradeWithReturns } from './returned-goods.ts'

let userData: string
let counter: Counter
let printer: ReceiptPrinter

beforeAll(async () => {
  userData = await mkdtemp(path.join(tmpdir(), 'counter-'))
  printer = await openReceiptPrinter()
  counter = await startCounter(userData)
  const { page } = counter
  await setUpOwner(page)
  await press(page, '100', 'Enter')
  await tradeWithReturns(pageCore(page))
  const request = {
    type: 'setHardware',
    setup: { printer: { kind: 'network', host: '127.0.0.1', port: printer.port }, paper: '58mm', drawerPin: 2 },
  } as const
  await page.evaluate(asked => corvessaWriter.call({ kind: 'hardware', request: asked }), request)
})
afterAll(async () => {
  await counter?.program.stop()
  await printer?.switchOff()
  await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

const printed = (job: number): string =>
  readEscPos(printer.jobs[job] ?? new Uint8Array())
    .map(item => (item.kind === 'text' ? item.text : item.kind))
    .join('\n')

test('a receipt is found by its number and printed again, as a copy that opens no drawer', async () => {
  const { page } = counter
  await page.getByRole('button', { name: 'Receipts' }).click()
  await page.getByText('30 of 42').waitFor()
  await expectUsableInEveryWindow(page)

  // The sale that was voided, typed by somebody who doesn't wait for the list.
  await press(page, '000039', 'Enter', 'F7')
  await page.getByText('Copy printed').waitFor()
  await page.getByText('Voided since. A copy says so.').waitFor()
  await page.getByText('As it prints on 58mm paper, 32 characters across.').waitFor()
  await expectUsableInEveryWindow(page)
  expect(printer.jobs).toHaveLength(1)
  expect(printed(0)).toMatch(/^COPY\nVOIDED\n/)
  expect(printed(0)).toContain('-000039')
  expect(printed(0)).not.toContain('drawer')

  await page.getByRole('button', { name: 'Returns', exact: true }).click()
  await press(page, 'ArrowDown')
  await page.getByRole('figure', { name: /R000004/ }).waitFor()
  await expect.poll(() => page.getByText('Copy printed').count()).toBe(0)
  await expectUsableInEveryWindow(page)
})
