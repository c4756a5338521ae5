import { rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openBrowser } from '@corvessa/testing/counter-page'
import type { Walk } from '@corvessa/testing/walk'
import { press, untilRead } from '../../../../../test/counter.ts'
import { setUpOwner } from '../../../../../test/page-core.ts'
import { type StockRow, writeStockWorkbook } from '../../../../../test/stock-workbook.ts'
import { openToldPage } from '../../../../../test/told-page.ts'
import type { ImportState } from '../../../../shared/opening-import.ts'

/** In this file the walk names the workbook that the file dialog answers. */
const answer = path.join(tmpdir(), `import-walk-${process.pid}`)

const known = (name: string, pack: string, more: StockRow = {}): StockRow => ({
  'Product name': name,
  Pack: pack,
  Quantity: 40,
  Price: 14,
  ...more,
})
const ROWS: StockRow[] = [
  known('Paracetamol 500mg tablets', 'box', { Barcode: '6031000000015' }),
  known('Amox 500 caps', 'strip', { Expiry: '2028-11' }),
  known('Amox 500 caps', 'strip', { Quantity: 25, Expiry: '2029-02', 'Batch number': 'AX-7' }),
  known('Artem + lumef', 'blister', { 'Batch number': 'CV0098', 'Cost per pack': 41 }),
  known('Shea butter soap', 'bar'),
  known('Folic acid 5mg tablets', 'strip', { Quantity: '3 or 4' }),
  known('Ibuprofen 400mg tablets', 'strip', { Expiry: '31/03/2029' }),
  known('Cetrizine', 'strip', { Barcode: '12345' }),
  known('Metro 400', 'box'),
  { 'Product name': 'Losartan 50mg tablets', Pack: 'strip', Quantity: 18 },
  known('Hand-woven basket, large, with a lid, from the women’s cooperative in Bolgatanga', 'piece'),
]

const WORKING: Pick<ImportState, 'phase' | 'done' | 'total'>[] = [
  { phase: 'reading', done: 0, total: 0 },
  { phase: 'matching', done: 1250, total: 2000 },
  { phase: 'importing', done: 400, total: 1987 },
]

export const walk: Walk = {
  args: [`--dialog-answer=${answer}`],
  inNewPharmacy: true,
  go: async (page, picture) => {
    const workbook = path.join(tmpdir(), 'Asanka Lane opening stock.xlsx')
    const template = path.join(tmpdir(), 'Corvessa opening stock.xlsx')
    const pressButton = (name: string | RegExp) => page.getByRole('button', { name }).first().click()
    const choose = async (button: string) => {
      await writeFile(answer, workbook)
      await pressButton(button)
    }
    await setUpOwner(page)
    await press(page, 'Control+4')
    await page.getByRole('tab', { name: 'Import' }).click()
    await writeFile(answer, template)
    await pressButton('Save the template')
    await page.getByText('Saved to').waitFor()
    await picture('import-start')
    await writeFile(workbook, 'no workbook')
    await choose('Choose a workbook')
    await page.getByText('isn’t an Excel workbook').waitFor()
    await picture('import-failed')

    await writeStockWorkbook(workbook, ROWS)
    await choose('Choose a workbook')
    await page.getByText('4 rows to confirm before importing').waitFor()
    await picture('import-review')
    await pressButton(/^To confirm/)
    await page.getByText('4 of 4').waitFor()
    await pressButton(/^5 Artem/)
    await untilRead(page) // sooner, nobody has read what stands there
    await pressButton(/^Artemether \+ Lumefantrine 20/)
    await page.getByText('Which pack is the quantity in?').waitFor()
    await picture('import-pack')
    await pressButton('Put it away')
    await picture('import-leave')
    await press(page, 'Escape')
    for (;;) {
      await untilRead(page)
      if (await page.getByText('ready to import').first().isVisible()) break
      await page.locator('.import-choices, .import-packs').last().getByRole('button').first().click()
    }
    await picture('import-ready')
    await pressButton(/^Import \d/)
    await pressButton('Show them')
    await page.getByText('2 of 2').waitFor()
    await picture('import-done')

    const browser = await openBrowser()
    const counter = await openToldPage(browser)
    for (const { phase, ...far } of WORKING) {
      const fileName = path.basename(workbook)
      const counts = { all: 2000, toConfirm: 0, matched: 0, new: 0, problems: 0, imported: 0, notImported: 0 }
      counter.says.import = {
        phase,
        fileName,
        ...far,
        counts,
        unconfirmed: 0,
        toImport: 0,
        failure: null,
        result: null,
      }
      await counter.page.getByRole('textbox', { name: 'Find a product' }).waitFor()
      await press(counter.page, 'Control+4')
      await counter.page.getByRole('tab', { name: 'Import' }).click()
      await counter.page.getByRole('progressbar').waitFor()
      await picture(`import-${phase}`, counter.page)
      await press(counter.page, 'Control+1')
    }
    await counter.close()
    await browser.close()
    for (const file of [workbook, template]) await rm(file, { force: true })
  },
}
