/** A shop's own workbook becomes its opening stock, by who works it with the keyboard. */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { expectUsableInEveryWindow, press, startCounter } from './counter.ts'
import { pageCore, setUpOwner } from './page-core.ts'
import { openBrowser } from './plain-page.ts'
import { writeStockWorkbook } from './stock-workbook.ts'
import { openToldPage } from './told-page.ts'

/** As people write them: none is surely one product, and the last one doesn't come in strips. */
const NAMES = ['Ibupr', 'Metro', 'Cipro', 'Omepr', 'Metfo', 'Amlod', 'Lisin', 'Losar', 'Nifed', 'Azith']

const pressOn = async (page: Page, name: string) => {
  await page.getByRole('button', { name, exact: true }).focus()
  await press(page, 'Enter')
}

test('two hundred rows are settled and imported, and the same workbook never counts twice', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'import-'))
  const picked = path.join(folder, 'picked')
  const { program, page } = await startCounter(path.join(folder, 'pc'), `--dialog-answer=${picked}`)
  const said = (text: string) => page.getByText(text).first().waitFor()
  await setUpOwner(page)
  await press(page, 'Control+4')
  await page.getByRole('tab', { name: 'Import' }).click()

  const template = path.join(folder, 'template.xlsx')
  await writeFile(picked, template)
  await pressOn(page, 'Save the template')
  await said(`Saved to ${template}`)
  expect((await readFile(template)).subarray(0, 2).toString()).toBe('PK')
  await expectUsableInEveryWindow(page)

  const workbook = path.join(folder, 'Our stock.xlsx')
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

  // From the search to what the first row may be; each that is settled leads to the next.
  await press(page, 'Enter')
  const settle = async () => {
    await page.waitForTimeout(600) // sooner, nobody has read what stands there
    await press(page, 'Enter')
  }
  for (let left = 180; left > 0; left -= 20) {
    await settle()
    await said(`${left} rows to confirm before importing`)
  }
  await settle()
  await said('Its pack isn’t one of the product’s: say which pack the quantity is in.')
  await page.getByRole('button', { name: 'pack of 3 (3 tablets)' }).waitFor()
  await expectUsableInEveryWindow(page)
  await settle()
  await said('200 rows ready to import')
  await pressOn(page, 'Import 200 rows')
  await said('Imported 200 rows: 10 products counted, 0 of them new.')
  await expectUsableInEveryWindow(page)
  const { core } = pageCore(page)
  const recorded = async () => (await core.query({ type: 'activity', limit: 1 })).rows[0]?.entryId
  const last = await recorded()

  await writeFile(picked, workbook)
  await pressOn(page, 'Choose another workbook')
  await said('0 rows ready to import')
  await said('Imported before')
  expect(await page.getByRole('button', { name: 'Import 0 rows' }).isDisabled()).toBe(true)
  expect(await recorded()).toBe(last)

  await program.stop()
  await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

test('who has gone on to another row, or to the search, stays there when the one before is settled', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'import-'))
  const browser = await openBrowser()
  const goods = ['Amoxicillin', 'Bitters', 'Cetirizine', 'Diclofenac', 'Erythromycin'] as const
  const counter = await openToldPage(browser, { goods: [...goods] })
  const { page } = counter
  const shows = (name: string) => page.getByRole('heading', { name, exact: true }).waitFor()
  const leaveOut = async () => {
    await page.waitForTimeout(600) // sooner, nobody has read what stands there
    await pressOn(page, 'Leave this row out')
  }
  counter.opens = path.join(folder, 'Our stock.xlsx')
  const names = goods.map(name => name.slice(0, 5))
  await writeStockWorkbook(
    counter.opens,
    names.map(name => ({ 'Product name': name, Quantity: 2 })),
  )
  await page.getByRole('textbox', { name: 'Find a product' }).waitFor()
  // Where the import stands can't be read at first.
  counter.unread.add('import')
  await press(page, 'Control+4')
  await page.getByRole('tab', { name: 'Import' }).click()
  await expect.poll(() => counter.asked.filter(kind => kind === 'import').length).toBeGreaterThan(1)
  counter.unread.delete('import')
  await pressOn(page, 'Choose a workbook')
  await page.getByText('5 rows to confirm before importing').waitFor()

  counter.takes = 500
  await press(page, 'Enter')
  await page.waitForTimeout(600) // sooner, nobody has read what stands there
  await press(page, 'ArrowDown', 'ArrowDown', 'Enter')
  await page.getByText('4 rows to confirm before importing').waitFor()
  await shows('Bitte')
  await leaveOut()
  await page.getByRole('button', { name: 'Diclo' }).first().click()
  await page.getByText('3 rows to confirm before importing').waitFor()
  await shows('Diclo')
  await leaveOut()
  await page.getByRole('searchbox').focus()
  await press(page, 'eryt')
  await page.getByText('2 rows to confirm before importing').waitFor()
  await page.getByText('1 of 1').waitFor()
  expect(await page.getByRole('searchbox').evaluate(box => box.matches(':focus'))).toBe(true)

  await counter.close()
  await browser.close()
  await rm(folder, { recursive: true, force: true })
})
