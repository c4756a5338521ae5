/** A workbook as a shop keeps its stock in: its own titles, and whatever it writes under them. */
import { writeFile } from 'node:fs/promises'
import writeExcelFile from 'write-excel-file/node'

const TITLES = [
  'Product name',
  'Barcode',
  'Pack',
  'Quantity',
  'Expiry',
  'Batch number',
  'Cost per pack',
  'Price',
] as const

export type StockRow = Partial<Record<(typeof TITLES)[number], string | number>>

export const writeStockWorkbook = async (file: string, rows: readonly StockRow[]): Promise<void> => {
  const cells = rows.map(row => TITLES.map(title => row[title] ?? null))
  await writeFile(file, await writeExcelFile([{ sheet: 'Stock', data: [[...TITLES], ...cells] }]).toBuffer())
}
