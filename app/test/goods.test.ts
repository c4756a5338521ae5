/** Goods come in, are ordered and paid for, by who never waits while each answer takes its time. */
import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { expectUsableInEveryWindow, press, scan } from './counter.ts'
import { openBrowser } from './plain-page.ts'
import { openToldPage } from './told-page.ts'

let browser: Browser
let counter: Awaited<ReturnType<typeof openToldPage>>

beforeAll(async () => {
  browser = await openBrowser()
})
afterAll(() => browser?.close())

const GOODS = [
  'Amoxicillin',
  'Bitters',
  'Cetirizine',
  'Diclofenac',
  'Eye drops',
  'Folic acid',
  'Gauze',
  'Honey',
] as const

beforeEach(async () => {
  counter = await openToldPage(browser, { goods: [...GOODS] })
  await counter.page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
  counter.page.setDefaultTimeout(12_000)
  counter.takes = 300
  return () => counter.close()
})

const said = (text: string | RegExp) => counter.page.getByText(text).waitFor()
const refused = (text: string) => counter.page.getByRole('alert').filter({ hasText: text }).waitFor()
const pressOn = async (name: string) => {
  await counter.page.getByRole('button', { name, exact: true }).focus()
  await press(counter.page, 'Enter')
}

test('a delivery of ten lines is typed in on credit', async () => {
  const { page, pc } = counter
  await press(page, 'Control+4')
  await page.getByRole('tab', { name: 'Deliveries' }).click()
  await press(page, 'INV-7', 'Enter')
  await scan(page, '4006381333931')
  await refused('That was a barcode.')
  await press(page, 'osu', 'Enter')
  await page.getByRole('heading', { name: 'Add a Supplier' }).waitFor()
  await press(page, 'Enter')
  const lines = [...GOODS, 'Amoxicillin', 'Bitters']
  for (const [at, name] of lines.entries()) {
    await press(
      page,
      name.slice(0, 4),
      'Enter',
      `${at + 1}`,
      'Enter',
      `NEW${at}`,
      'Enter',
      '31122030',
      'Enter',
      '2.5',
      'Enter',
    )
  }
  await said('GHS 137.50')
  await expectUsableInEveryWindow(page)
  await pressOn('On credit')
  await said('GHS 137.50 goes on osu’s balance.')
  await pressOn('Record Delivery')
  await press(page, 'Enter', 'Enter')
  await said('Delivery recorded from invoice INV-7. osu is now owed GHS 137.50.')
  expect((await pc.core.query({ type: 'suppliers' })).rows).toMatchObject([{ name: 'osu', balance: 13_750 }])
  expect(await pc.db.selectFrom('batches').select('id').where('batch_number', 'like', 'NEW%').execute()).toHaveLength(
    10,
  )
})
