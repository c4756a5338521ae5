/** Products, groups, prices and what the catalogue changed, worked by who never waits while each answer takes its time. */
import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { expectUsableInEveryWindow, press } from './counter.ts'
import { openBrowser } from './plain-page.ts'
import { openToldPage } from './told-page.ts'

let browser: Browser
let counter: Awaited<ReturnType<typeof openToldPage>>

beforeAll(async () => {
  browser = await openBrowser()
})
afterAll(() => browser?.close())

beforeEach(async () => {
  counter = await openToldPage(browser, { goods: ['Bitters', 'Shea butter'] })
  await counter.pc.core.loadMasterCatalogue(ghanaCatalogueFixture)
  await counter.page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
  counter.page.setDefaultTimeout(12_000)
  counter.takes = 300
  return () => counter.close()
})

const heading = (name: string) => counter.page.getByRole('heading', { name, exact: true }).waitFor()
const said = (text: string) => counter.page.getByText(text, { exact: true }).waitFor()
const focus = (name: string) => counter.page.getByRole('button', { name, exact: true }).focus()

test('what is saved beside an unsaved class leaves it as it was chosen, and is said of its own product alone', async () => {
  const { page, pc } = counter
  const products = async () => (await pc.core.query({ type: 'products', filter: 'local' })).rows
  await press(page, 'Control+4')
  await said('Find a product and pick it to see its details.')
  await press(page, 'bitters', 'ArrowDown')
  await heading('Bitters')
  await page.getByRole('combobox', { name: 'Medicine Class' }).focus()
  await press(page, 'ArrowDown', 'ArrowDown')
  await focus('Pinned')
  await press(page, 'Enter')
  await said('Saved. The sale screen’s tiles change at once.')
  await page.getByRole('checkbox', { name: 'Stomach' }).focus()
  await press(page, 'Space')
  await page.getByRole('checkbox', { name: 'Stomach', checked: true }).waitFor()
  await page.getByRole('textbox', { name: 'Reorder when stock falls to' }).focus()
  await press(page, '0', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'Type a whole number from 1 to 10000000.' }).waitFor()
  await press(page, 'Backspace', '30', 'Enter')
  await page.getByRole('button', { name: 'Clear', exact: true }).waitFor()
  expect(await products()).toMatchObject([{ tile: 'pinned', reorderLevel: 30, medicineClass: null }, {}])
  await expectUsableInEveryWindow(page)

  expect(await page.getByRole('combobox', { name: 'Medicine Class' }).inputValue()).toBe('B')
  await page.getByRole('button', { name: 'Save', exact: true }).last().focus()
  await press(page, 'Enter')
  await said('Saved.')
  expect(await products()).toMatchObject([{ medicineClass: 'B', controlled: false }, {}])

  await page.getByRole('searchbox').focus()
  await press(page, 'Escape', 'shea', 'ArrowDown')
  await heading('Shea butter')
  expect(await page.getByText('Saved.', { exact: true }).count()).toBe(0)
})
