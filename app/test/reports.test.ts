/** What sells and what tax it adds up to is read and saved as a file, by keyboard, while the records take their time. */
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { sell, stockShelves } from '@corvessa/testing'
import { openBrowser } from '@corvessa/testing/counter-page'
import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { expectUsableInEveryWindow, press } from './counter.ts'
import { openToldPage } from './told-page.ts'

const DAY_MS = 86_400_000

let browser: Browser
let counter: Awaited<ReturnType<typeof openToldPage>>
let folder: string

beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'reports-'))
  browser = await openBrowser()
  counter = await openToldPage(browser)
  counter.pc.clock.now += 115 * DAY_MS // the stock has a past
  await counter.page.reload()
  await counter.page.getByRole('button', { name: /^Stock/ }).waitFor()
  counter.takes = 300
})
afterAll(async () => {
  await counter?.close()
  await browser?.close()
  await rm(folder, { recursive: true, force: true })
})

test('a month’s tax is looked at and saved', async () => {
  const { page, pc, goods } = counter
  await press(page, 'Control+5')
  await page.getByRole('tab', { name: 'Tax' }).click()
  await page.getByText('No taxable Sales on these days.').waitFor()
  await pc.core.execute({ type: 'setTaxRegistration', vatRegistered: true, from: '2026-01-01', tin: 'C0001234567' })
  await sell(pc, [{ ...goods, quantity: 2 }])
  await page.getByRole('combobox', { name: 'When' }).selectOption('Today')
  await page.getByText('1–1 of 1').waitFor()
  await expectUsableInEveryWindow(page)

  const days = page.getByRole('button', { name: 'Save daily totals' })
  await days.focus()
  await press(page, 'Enter')
  await page.getByText('Saving…').waitFor()
  await days.waitFor()
  counter.saveTo = path.join(folder, 'none', 'tax.csv')
  await press(page, 'Enter')
  await page.getByText('The file couldn’t be saved there. Try another folder.').waitFor()
  counter.saveTo = path.join(folder, 'tax.csv')
  await press(page, 'Enter')
  await page.getByText('Saved 1 rows as a CSV file.').waitFor()
  const [heading, ...totals] = (await readFile(counter.saveTo, 'utf8')).trim().split('\r\n')
  expect(heading).toContain('Date,Sales,Returns')
  expect(totals).toHaveLength(1)

  await page.getByRole('combobox', { name: 'When' }).selectOption('Any time')
  await page.getByText('1–31 of 3,660').waitFor()
  await press(page, 'PageDown')
  await page.getByText('32–62 of 3,660').waitFor()

  // A date that is typed only in part is refused, and doesn't count as no date, which would mean ten years.
  await page.getByRole('combobox', { name: 'When' }).selectOption('Pick days')
  const from = page.getByLabel('From', { exact: true })
  await from.fill('01/12')
  await days.focus()
  await press(page, 'Enter')
  await page.getByRole('alert').filter({ hasText: 'Type the whole date' }).waitFor()
  await from.and(page.locator(':focus')).waitFor()
})

test('each view of what sells is read, narrowed and saved', async () => {
  const { page, pc, goods } = counter
  await press(page, 'Control+4')
  await page.getByRole('tab', { name: 'Analytics' }).click()
  await page.getByText('Nothing to reorder just now.').waitFor()
  await page.getByRole('button', { name: 'Change the Cover Target' }).click()
  await page.getByLabel('Cover Target').fill('91')
  await press(page, 'Enter')
  await page.getByText('Type a whole number from 1 to 90.').waitFor()
  await pc.core.execute({ type: 'setReorderLevel', stockItemId: goods.stockItemId, reorderLevel: 5000 })
  await page.getByLabel('Cover Target').fill('30')
  await press(page, 'Enter')
  await page.getByText('Suggestions aim for 30 days of cover').waitFor()
  await page.locator('[aria-label="Change the Cover Target"]:focus').waitFor()

  await pc.core.execute({ type: 'recordAskedNotStocked', word: 'Zincovit' })
  const views = page.getByRole('group', { name: 'Stock analytics' }).getByRole('button')
  await page.getByRole('button', { name: 'Expiry Risk' }).click()
  await page.getByRole('button', { name: 'Every Batch' }).click()
  await page.getByRole('button', { name: 'Clear filters' }).waitFor()
  for (const [place, { says, saves }] of [
    { says: 'Under its reorder level of 5,000 tablets', saves: true },
    { says: '20 tablets over 90 days in stock', saves: true },
    { says: 'No Stock Item ran out in the last 90 days.', saves: true },
    { says: 'None of the Batches expiring soon is expected to be left unsold.', saves: true },
    { says: '8.33', saves: true },
    { says: 'No fast movers yet: it takes at least five Stock Items with enough history to rank.', saves: true },
    { says: 'No dead stock: everything on hand has sold in the last 90 days.', saves: true },
    { says: 'Zincovit', saves: false },
  ].entries()) {
    await views.nth(place).click()
    await page.getByText(says).first().waitFor()
    await expectUsableInEveryWindow(page)
    const save = page.getByRole('button', { name: 'Save as CSV' })
    expect(await save.count()).toBe(saves ? 1 : 0)
    if (saves) {
      counter.saveTo = path.join(folder, `${place}.csv`)
      await save.focus()
      await press(page, 'Enter')
      await page.getByText(/^Saved \d+ rows as a CSV file\.$/).waitFor()
    }
    await page.getByRole('searchbox').fill('nowhere')
    await page.getByText('Nothing matches.').waitFor()
    await page.getByRole('searchbox').press('Escape')
  }
})

test('what was asked for in vain gets its price there, and is stocked', async () => {
  const { page, pc } = counter
  const packLevels = [{ name: 'strip', baseUnits: 10 }]
  const named = { name: 'Zinc', baseUnit: 'tablet', packLevels }
  const { productId } = await pc.core.execute({ type: 'addLocalProduct', ...named })
  await pc.core.execute({ type: 'recordAskedNotStocked', word: 'zinc', productId })
  await press(page, 'Control+1', 'Control+4')
  await page.getByRole('tab', { name: 'Analytics' }).click()
  await page.getByRole('button', { name: 'Asked for', exact: true }).click()
  await page.getByRole('button', { name: 'Set price for Zinc' }).click()
  await press(page, '12.50', 'Enter')
  await page.getByText('Stocked', { exact: true }).waitFor()
})

test('what sold at no known cost is told of, also when that is all there is; and who may no longer see it reads that', async () => {
  const told = await openToldPage(browser)
  const { page, pc } = told
  const [soap] = await stockShelves(pc, ['Soap'], { quantity: 0 })
  await sell(pc, [{ ...soap, quantity: 1 }])
  await page.getByRole('button', { name: /^Stock/ }).waitFor()
  await press(page, 'Control+4')
  await page.getByRole('tab', { name: 'Analytics' }).click()
  await page.getByRole('button', { name: 'Sales ranking' }).click()
  await page.getByRole('button', { name: 'Margin' }).click()
  await page.getByText('Stock Items sold with a cost not known: 1, with GHS 5.00 in sales.').waitFor()

  told.refuses = 'notPermitted'
  await page.getByRole('button', { name: 'Movers' }).click()
  await page.getByText('You don’t have permission to do that.').waitFor()
  await told.close()
})
