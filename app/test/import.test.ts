/** A shop's own workbook becomes its opening stock, by keyboard. */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openBrowser } from '@corvessa/testing/counter-page'
import type { RunningProgram } from '@corvessa/testing/program'
import type { Browser, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { expectUsableInEveryWindow, placeOf, press, startCounter, untilRead } from './counter.ts'
import { pageCore, setUpOwner } from './page-core.ts'
import { type StockRow, writeStockWorkbook } from './stock-workbook.ts'
import { openToldPage } from './told-page.ts'

let folder: string
let browser: Browser
let program: RunningProgram | undefined

beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'import-'))
  browser = await openBrowser()
})
afterAll(async () => {
  await program?.stop()
  await browser?.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

const pressOn = async (page: Page, name: string) => {
  await page.getByRole('button', { name, exact: true }).focus()
  await press(page, 'Enter')
}

/** Waits until the row is there, and somebody can have read it: no press decides it sooner. */
const read = async (page: Page, row: string) => {
  await page.getByRole('heading', { name: row, exact: true }).waitFor()
  await page.getByRole('button', { name: 'Leave this row out', exact: true, disabled: false }).waitFor()
  await untilRead(page)
}

const openImport = async (page: Page) => {
  await press(page, 'Control+4')
  await page.getByRole('tab', { name: 'Import' }).click()
}

/** As people write them: none is surely one product, and the last one doesn't come in strips. */
const NAMES = ['Ibupr', 'Metro', 'Cipro', 'Omepr', 'Metfo', 'Amlod', 'Lisin', 'Losar', 'Nifed', 'Azith']

test('two hundred rows are settled and imported, and the same workbook never counts twice', async () => {
  const picked = path.join(folder, 'picked')
  const counter = await startCounter(path.join(folder, 'pc'), `--dialog-answer=${picked}`)
  program = counter.program
  const { page } = counter
  const said = (text: string) => page.getByText(text).first().waitFor()
  await setUpOwner(page)
  await openImport(page)
  const template = path.join(folder, 'template.xlsx')
  await writeFile(picked, template)
  await pressOn(page, 'Save the template')
  await said(`Saved to ${template}`)
  expect((await readFile(template)).subarray(0, 2).toString()).toBe('PK')

  const workbook = path.join(folder, 'Two hundred.xlsx')
  const rows = Array.from({ length: 200 }, (_, at) => ({
    'Product name': NAMES[at % 10]!,
    Pack: 'strip',
    Quantity: 2,
    'Batch number': `B${at}`,
    Price: 12,
  }))
  await writeStockWorkbook(workbook, rows)
  await writeFile(picked, workbook)
  await pressOn(page, 'Choose a workbook')
  await said('200 rows to confirm before importing')

  // Enter in the search leads to the choices for the first row. Each row that is settled leads to the next.
  await read(page, 'Ibupr')
  await press(page, 'Enter')
  for (const name of NAMES) {
    await read(page, name)
    await press(page, 'Enter')
  }
  await said('20 rows to confirm before importing')
  await page.getByRole('button', { name: 'pack of 3 (3 tablets)' }).waitFor()
  await read(page, 'Azith')
  await press(page, 'Enter')
  await said('200 rows ready to import')
  await pressOn(page, 'Import 200 rows')
  await said('Imported 200 rows: 10 products counted, 0 of them new.')
  const { core } = pageCore(page)
  const recorded = async () => (await core.query({ type: 'activity', limit: 1 })).rows[0]?.entryId
  const last = await recorded()

  await writeFile(picked, workbook)
  await pressOn(page, 'Choose another workbook')
  await said('0 rows ready to import')
  await said('Imported before')
  expect(await page.getByRole('button', { name: 'Import 0 rows' }).isDisabled()).toBe(true)
  expect(await recorded()).toBe(last)

  // A corrected workbook is another one. Somebody who only presses Enter leaves its row out, since the product is counted.
  await writeStockWorkbook(workbook, [{ ...rows[0], Quantity: 3 }])
  await writeFile(picked, workbook)
  await pressOn(page, 'Choose another workbook')
  await page.getByRole('button', { name: 'Choose another', exact: true }).click()
  await said('1 row to confirm before importing')
  await read(page, 'Ibupr')
  await press(page, 'Enter')
  await read(page, 'Ibupr')
  await press(page, 'Enter')
  await said('Left out')
})

/** Opens a counter with these goods, and with the workbook that its file dialog will give. */
const openWith = async (goods: [string, ...string[]], rows: StockRow[]) => {
  const counter = await openToldPage(browser, { goods })
  counter.opens = path.join(folder, 'Our stock.xlsx')
  await writeStockWorkbook(counter.opens, rows)
  await counter.page.getByRole('textbox', { name: 'Find a product' }).waitFor()
  return counter
}

test('everybody can use the import in each of its phases', async () => {
  const counter = await openWith(
    ['Amoxicillin'],
    [
      { 'Product name': 'Amoxicillin', Pack: 'blister', Quantity: 3 },
      { 'Product name': 'Shea butter soap', Quantity: 'some' },
    ],
  )
  const { page } = counter
  await openImport(page)
  await page.getByRole('button', { name: 'Choose a workbook' }).waitFor()
  await expectUsableInEveryWindow(page)
  await pressOn(page, 'Choose a workbook')
  await page.getByText('1 row to confirm before importing').waitFor()
  await read(page, 'Amoxicillin')
  await page.getByRole('group', { name: 'Which product is it?' }).getByRole('button').first().click()
  const strip = page.getByRole('button', { name: 'strip (10 tablets)' })
  await strip.waitFor()
  // No pack is chosen yet: the row names a blister, which the product doesn't have.
  expect(await strip.getAttribute('aria-pressed')).toBe('false')
  await expectUsableInEveryWindow(page)
  await strip.click()
  // A second click half a second later doesn't close the result.
  const { x, y } = await placeOf(page.getByRole('button', { name: 'Import 1 row', disabled: false }))
  await page.mouse.click(x + 10, y + 10)
  await page.waitForTimeout(500)
  await page.mouse.click(x + 10, y + 10)
  await page.getByText('1 row wasn’t imported.').waitFor()
  await expectUsableInEveryWindow(page)
  await page.getByText('1 row wasn’t imported.').waitFor()
  await counter.close()
})

test('who has gone on to another row, or to the search, stays there when the one before is settled', async () => {
  const goods = ['Amoxicillin', 'Bitters', 'Cetirizine', 'Diclofenac', 'Erythromycin'] as const
  const rows = goods.map(name => ({ 'Product name': name.slice(0, 5), Quantity: 2 }))
  const counter = await openWith([...goods], rows)
  const { page } = counter
  const toConfirm = (count: number) => page.getByText(`${count} rows to confirm before importing`).waitFor()
  const leaveOut = async (row: string) => {
    await read(page, row)
    await pressOn(page, 'Leave this row out')
  }
  // The state of the import can't be read at first.
  counter.unread.add('import')
  await openImport(page)
  await expect.poll(() => counter.asked.filter(kind => kind === 'import').length).toBeGreaterThan(1)
  counter.unread.delete('import')
  await pressOn(page, 'Choose a workbook')
  await toConfirm(5)

  counter.takes = 500
  await read(page, 'Amoxi')
  await press(page, 'Enter')
  await read(page, 'Amoxi')
  await press(page, 'ArrowDown', 'ArrowDown', 'Enter')
  await toConfirm(4)
  await leaveOut('Bitte')
  await page.getByRole('button', { name: 'Diclo' }).first().click()
  await toConfirm(3)
  await leaveOut('Diclo')
  await page.getByRole('searchbox').focus()
  await press(page, 'eryt')
  await toConfirm(2)
  await page.getByText('1 of 1').waitFor()
  expect(await page.getByRole('searchbox').evaluate(box => box.matches(':focus'))).toBe(true)
  await counter.close()
})
