/** What sells and what tax it adds up to is read and saved as a file, by keyboard, while the records take their time. */
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { sell } from '@corvessa/testing'
import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { expectUsableInEveryWindow, press } from './counter.ts'
import { openBrowser } from './plain-page.ts'
import { openToldPage } from './told-page.ts'

let browser: Browser
let counter: Awaited<ReturnType<typeof openToldPage>>
let folder: string

beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'reports-'))
  browser = await openBrowser()
  counter = await openToldPage(browser)
  counter.pc.clock.now = Date.now()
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
  expect((await readFile(counter.saveTo, 'utf8')).trim().split('\r\n')).toHaveLength(2)

  await page.getByRole('combobox', { name: 'When' }).selectOption('Any time')
  await page.getByText('1–31 of 3,660').waitFor()
  await press(page, 'PageDown')
  await page.getByText('32–62 of 3,660').waitFor()
})
