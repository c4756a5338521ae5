import { mkdtemp, rm, truncate, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import writeExcelFile from 'write-excel-file/node'
import { IMPORT_BYTES_MAX } from '../../shared/opening-import.ts'
import { readWorkbook } from './read-workbook.ts'

let folder: string
beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'workbook-'))
})
afterAll(() => rm(folder, { recursive: true }))

const inFile = async (bytes: Uint8Array | string): Promise<string> => {
  const file = path.join(folder, 'stock.xlsx')
  await writeFile(file, bytes)
  return file
}
const read = (file: string) => readWorkbook(file, new AbortController().signal)

const rows = [['Item', 'Qty'], ...Array.from({ length: 600 }, (_, index) => [`Soap ${index}`, index])]

test('a workbook comes back whole, with what it is known by', async () => {
  const book = await read(await inFile(await writeExcelFile([{ data: rows }]).toBuffer()))
  expect(book).toMatchObject({ ok: true, file: expect.stringMatching(/^[0-9a-f]{64}$/) })
  expect(book.ok && book.rows.map(({ row, name, quantity }) => [row, name, quantity])).toEqual(
    rows.slice(1).map((cells, index) => [index + 2, ...cells]),
  )
})

test('one that takes more memory than there is for it is too big', async () => {
  const letterInTheLastCell = (xml: string) =>
    xml.replace('</sheetData>', '<row r="1048576"><c r="XFD1048576" t="str"><v>x</v></c></row></sheetData>')
  const features = [{ files: { transform: { 'xl/worksheets/sheet{id}.xml': { transform: letterInTheLastCell } } } }]
  const bytes = await writeExcelFile([{ data: rows }], { features }).toBuffer()
  expect(await read(await inFile(bytes))).toEqual({ ok: false, failure: 'tooBig' })
})

test('one that is no file, or a huge one, isn’t even opened', async () => {
  expect(await read(path.join(folder, 'gone.xlsx'))).toEqual({ ok: false, failure: 'unreadable' })
  const huge = await inFile('')
  await truncate(huge, IMPORT_BYTES_MAX + 1)
  expect(await read(huge)).toEqual({ ok: false, failure: 'tooBig' })
})
