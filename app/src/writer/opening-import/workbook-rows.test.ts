/** Workbooks as people, spreadsheets and mischief make them. */
import { deflateRawSync } from 'node:zlib'
import { expect, test } from 'vitest'
import writeExcelFile from 'write-excel-file/node'
import { IMPORT_UNZIPPED_BYTES_MAX } from '../../shared/opening-import.ts'
import { pack } from './capped-archive.ts'
import { templateWorkbook } from './template-workbook.ts'
import { workbookRows as readRows } from './workbook-rows.ts'

/** The rows alone: what wasn't read has a test of its own. */
const workbookRows = async (bytes: Buffer) => {
  const read = await readRows(bytes)
  return read.ok ? { ok: read.ok, rows: read.rows } : read
}

type Cell = string | number | boolean | null

const saved = (...sheets: { name?: string; rows: Cell[][] }[]): Promise<Buffer> =>
  writeExcelFile(sheets.map(({ name, rows }, index) => ({ sheet: name ?? `Sheet${index + 1}`, data: rows }))).toBuffer()

/** The number formats of the cells' styles, by their index. */
const FORMATS = [
  'General',
  'mmm\\-yy',
  'dd/mm/yyyy;@',
  '[$GH₵-en-GH]#,##0.00',
  '"days" 0',
  'd\\-mmm',
  '[h]:mm',
  '[$-409]mm/yyyy',
  '0.0%',
]
const [, MONTH, DAY, CEDIS, DAYS, NO_YEAR, HOURS, MONTH_IN_ENGLISH, PERCENT] = FORMATS.keys()

const XML = '<?xml version="1.0" encoding="UTF-8"?>'
const RELATION = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'

/** A workbook whose first sheet has these rows, as they stand in the file. */
const written = (rows: string, { since1904 = false, styles = 'styles' } = {}): Buffer =>
  pack(
    Object.entries({
      'xl/workbook.xml': `${XML}<workbook xmlns:r="${RELATION}"><workbookPr date1904="${since1904 ? 1 : 0}"/><sheets><sheet name="Stock" sheetId="1" r:id="rId1"/></sheets></workbook>`,
      'xl/_rels/workbook.xml.rels': `${XML}<Relationships><Relationship Id="rId1" Type="${RELATION}/worksheet" Target="worksheets/sheet1.xml"/><Relationship Id="rId2" Type="${RELATION}/styles" Target="${styles}.xml"/></Relationships>`,
      [`xl/${styles}.xml`]: `${XML}<styleSheet><numFmts>${FORMATS.map((code, index) => `<numFmt numFmtId="${164 + index}" formatCode="${code.replaceAll('"', '&quot;')}"/>`).join('')}</numFmts><cellXfs>${FORMATS.map((_, index) => `<xf numFmtId="${164 + index}"/>`).join('')}</cellXfs></styleSheet>`,
      'xl/worksheets/sheet1.xml': `${XML}<worksheet><sheetData>${rows}</sheetData></worksheet>`,
    }).map(([name, text]) => ({ name, data: Buffer.from(text) })),
  )

const text = (address: string, said: string) => `<c r="${address}" t="inlineStr"><is><t>${said}</t></is></c>`
const TITLES = `<row r="1">${text('A1', 'Item')}${text('B1', 'Qty')}${text('C1', 'Expiry')}${text('D1', 'Cost')}</row>`

test('the first sheet with titles is read, the template’s own before all others', async () => {
  const titles = ['Name', 'Product', 'Qty.', 'Selling Price (GHS)', 'Lot No.']
  const book = await saved(
    {
      name: 'Summary',
      rows: [
        ['Item', 'Quantity'],
        ['Not this one', 1],
      ],
    },
    {
      name: 'opening stock',
      rows: [
        ['Stock of June'],
        [],
        [null, 'by Ama'],
        titles,
        ['Soap', 'x', 3, 4.5, '007'],
        [],
        ['', 'y', null, null, null],
      ],
    },
  )
  expect(await workbookRows(book)).toEqual({
    ok: true,
    rows: [
      { row: 5, name: 'Soap', quantity: 3, price: 4.5, batch: '007' },
      { row: 7, name: null, quantity: null, price: null, batch: null },
    ],
  })
})

test.for<[what: string, rows: Cell[][], read: object[]]>([
  [
    'another table below, in another order',
    [['Item', 'Qty', 'Price'], ['Soap', 3, 5], [], ['Item', 'Price', 'Qty'], ['Comb', 6, 4]],
    [
      { row: 2, name: 'Soap', quantity: 3, price: 5 },
      { row: 5, name: 'Comb', quantity: 4, price: 6 },
    ],
  ],
  [
    'another table beside, which alone has prices',
    [
      ['Item', 'Qty', null, 'Item', 'Qty', 'Price'],
      ['Soap', 3, null, 'Comb', 4, 6],
    ],
    [{ row: 2, name: 'Soap', quantity: 3 }],
  ],
  [
    'titles that others say better',
    [
      ['Item', 'Description', 'Stock', 'Count', 'Price', 'Sales price'],
      [1, 'Soap', 30, 3, 4, 5],
    ],
    [{ row: 2, name: 'Soap', quantity: 3, price: 5 }],
  ],
  [
    'numbered items, and a heading of its own over them',
    [['Item', 'Description', 'Qty'], ['SOAPS'], [1, 'Soap', 3], [2, 'Soap for babies', 4]],
    [
      { row: 2, name: null, quantity: null },
      { row: 3, name: 'Soap', quantity: 3 },
      { row: 4, name: 'Soap for babies', quantity: 4 },
    ],
  ],
  [
    'a heading that could be a title',
    [['Group', 'Item', 'Qty'], ['Medicine'], [null, 'Soap', 3]],
    [
      { row: 2, name: null, quantity: null },
      { row: 3, name: 'Soap', quantity: 3 },
    ],
  ],
  [
    'one title over the number and the name',
    [
      ['Item (No.)', 'Item (Name)', 'Qty'],
      [1, 'Soap', 3],
    ],
    [{ row: 2, name: 'Soap', quantity: 3 }],
  ],
  [
    'one title over two prices',
    [
      ['Product', 'Qty', 'Price (old)', 'Price (new)'],
      ['Soap', 3, 4, 5],
    ],
    [{ row: 2, name: 'Soap', quantity: 3 }],
  ],
  [
    'what it cost beside what it sells for, in a shop’s own short words',
    [
      ['Product', 'Qty', 'Price', 'S/Price'],
      ['Soap', 3, 4, 5],
    ],
    [{ row: 2, name: 'Soap', quantity: 3, price: 5 }],
  ],
  [
    'what it cost beside what it sells for, in letters',
    [
      ['Product', 'Qty', 'Price', 'S.P.'],
      ['Soap', 3, 4, 5],
    ],
    [{ row: 2, name: 'Soap', quantity: 3, price: 5 }],
  ],
  [
    'what it sells for beside what a supplier asks',
    [
      ['Product', 'Qty', 'Supplier price', 'Price'],
      ['Soap', 3, 4, 5],
    ],
    [{ row: 2, name: 'Soap', quantity: 3, price: 5 }],
  ],
  [
    'the pack over its quantities',
    [
      ['Product', 'Pack', 'Qty (TABS)'],
      ['Soap', null, 300],
      ['Comb', 'box', 3],
    ],
    [
      { row: 2, name: 'Soap', pack: 'TABS', quantity: 300 },
      { row: 3, name: 'Comb', pack: 'box', quantity: 3 },
    ],
  ],
  [
    'single ones beside what a box holds and sells for',
    [
      ['Product', 'Pack', 'Pack size', 'Qty (tablets)', 'Price'],
      ['Soap', 'box', 100, 300, 22],
    ],
    [{ row: 2, name: 'Soap', pack: 'tablets', quantity: 300 }],
  ],
  [
    'titles that go on in the row below',
    [
      ['Product', 'Qty', 'Price', null],
      [null, null, 'Cost', 'Selling'],
      ['Soap', 3, 4, 5],
    ],
    [{ row: 3, name: 'Soap', quantity: 3, cost: 4, price: 5 }],
  ],
])('no price or number is taken from the wrong column of a sheet with %s', async ([, rows, read]) => {
  expect(await workbookRows(await saved({ rows }))).toEqual({ ok: true, rows: read })
})

test('a strength beside the name belongs to it, and what isn’t read is named', async () => {
  const titles = ['No.', 'DRUG NAME', 'STRENGTH', 'FORM', 'QTY', 'REMARKS', 'SUPPLIER', null]
  const names: [written: Cell[], read: string | null][] = [
    [['Zinnat', 250, 'Tab'], 'Zinnat 250 Tab'],
    [['Zinnat', '500mg', ' '], 'Zinnat 500mg'],
    [['Zinnat', '#N/A', 'Tab'], null],
    [['Paracetamol 500 MG tablets', '500mg', 'TAB'], 'Paracetamol 500 MG tablets'],
    [['Amlodipine 10mg', 1, null], 'Amlodipine 10mg 1'],
  ]
  const rows = names.map(([written], at) => [at + 1, ...written, 3, null, at === 2 ? 'Ernest' : null, 'by Ama'])
  const syrups = [['Syrups on the top shelf'], ['Zincofer', 4]]
  const book = await saved({ rows: [titles, ...rows] }, { name: 'Syrups', rows: syrups }, { name: 'Sheet9', rows: [] })
  expect(await readRows(book)).toEqual({
    ok: true,
    rows: names.map(([, name], at) => ({ row: at + 2, name, quantity: 3 })),
    unread: { columns: ['No.', 'H (it has no title)', 'SUPPLIER'], sheets: ['Syrups'] },
  })
})

test('the template is empty, and its titles are known again', async () => {
  expect(await workbookRows(await templateWorkbook('GHS'))).toEqual({ ok: false, failure: 'empty' })
})

const dayNumber = (year: number, month: number, day: number, since = Date.UTC(1899, 11, 30)) =>
  (Date.UTC(year, month - 1, day) - since) / 86_400_000
const [march1, march15, march27, march31] = [1, 15, 27, 31].map(day => dayNumber(2027, 3, day))

test.for<[what: string, cell: string, expiry: Cell]>([
  ['a month, which a spreadsheet keeps as its first day', `<c r="C2" s="${MONTH}"><v>${march1}</v></c>`, '2027-03'],
  ['a day of which only the month is shown', `<c r="C2" s="${MONTH}"><v>${march15}</v></c>`, '2027-03-15'],
  ['a month in a language of its own', `<c r="C2" s="${MONTH_IN_ENGLISH}"><v>${march1}</v></c>`, '2027-03'],
  ['a day', `<c r="C2" s="${DAY}"><v>${march31}</v></c>`, '2027-03-31'],
  ['a day with its hour', `<c r="C2" s="${DAY}"><v>${march31! + 0.99}</v></c>`, '2027-03-31'],
  ['“Mar 27”, which became a day of this year', `<c r="C2" s="${NO_YEAR}"><v>${march27}</v></c>`, '27-Mar'],
  ['a date that no calendar has', `<c r="C2" s="${DAY}"><v>99999999</v></c>`, '99999999'],
  ['a date before all dates', `<c r="C2" s="${DAY}"><v>-3</v></c>`, '-3'],
  ['an hour', `<c r="C2" s="${HOURS}"><v>0.5</v></c>`, '0.5'],
  ['a date as the file format has them too', '<c r="C2" t="d"><v>2027-03-31T00:00:00</v></c>', '2027-03-31'],
  ['an amount', `<c r="C2" s="${CEDIS}"><v>1250.5</v></c>`, 1250.5],
  ['a strength in percent', `<c r="C2" s="${PERCENT}"><v>0.003</v></c>`, '0.3%'],
  ['a number with a word', `<c r="C2" s="${DAYS}"><v>12</v></c>`, 12],
  ['a formula that gave a text', '<c r="C2" t="str"><f>A1</f><v>03/2027</v></c>', '03/2027'],
  ['a formula that gave a number', '<c r="C2"><f>1+1</f><v>2</v></c>', 2],
  ['a formula that gave no text', '<c r="C2" t="str"><f>A9&amp;""</f><v></v></c>', null],
  ['a formula that was never worked out', '<c r="C2" t="str"><f>A1</f></c>', null],
  ['an error', '<c r="C2" t="e"><f>A1/0</f><v>#DIV/0!</v></c>', '#DIV/0!'],
  ['yes', '<c r="C2" t="b"><v>1</v></c>', true],
  ['a look and nothing else', `<c r="C2" s="${DAY}"/>`, null],
])('an expiry cell that holds %s', async ([, cell, expiry]) => {
  const read = await workbookRows(
    written(`${TITLES}<row r="2">${text('A2', 'Soap')}<c r="B2"><v>1</v></c>${cell}</row>`),
  )
  expect(read).toEqual({ ok: true, rows: [{ row: 2, name: 'Soap', quantity: 1, expiry, cost: null }] })
})

test('dates may count from 1904, and an error in a name leaves it empty', async () => {
  const day = dayNumber(2027, 3, 31, Date.UTC(1904, 0, 1))
  const row = `<row r="9"><c r="A9" t="e"><v>#N/A</v></c><c r="B9" t="e"><v>#REF!</v></c><c r="C9" s="${DAY}"><v>${day}</v></c></row>`
  const read = await workbookRows(written(TITLES + row, { since1904: true }))
  expect(read).toEqual({
    ok: true,
    rows: [{ row: 9, name: null, quantity: '#REF!', expiry: '2027-03-31', cost: null }],
  })
})

/** As some programs write them: every size takes 64 bits, however small it is. */
const withLongSizes = (archive: Buffer): Buffer => {
  const end = archive.length - 22
  const parts = [archive.subarray(0, archive.readUInt32LE(end + 16))]
  for (let at = parts[0]!.length; at < end; ) {
    const next = at + 46 + archive.readUInt16LE(at + 28)
    const header = Buffer.concat([archive.subarray(at, next), Buffer.alloc(20)])
    const sizes = next - at
    header.writeUInt16LE(1, sizes)
    header.writeUInt16LE(16, sizes + 2)
    header.writeBigUInt64LE(BigInt(archive.readUInt32LE(at + 24)), sizes + 4)
    header.writeBigUInt64LE(BigInt(archive.readUInt32LE(at + 20)), sizes + 12)
    header.fill(0xff, 20, 28)
    header.writeUInt16LE(20, 30)
    parts.push(header)
    at = next
  }
  return Buffer.concat([...parts, archive.subarray(end)])
}

test('formats may lie in another place', async () => {
  const row = `<row r="2">${text('A2', 'Soap')}<c r="B2"><v>1</v></c><c r="C2" s="${DAY}"><v>${march31}</v></c></row>`
  const read = await workbookRows(written(TITLES + row, { styles: 'looks' }))
  expect(read).toMatchObject({ rows: [{ expiry: '2027-03-31' }] })
})

const manyRows = (count: number) =>
  Array.from({ length: count }, (_, index) => `<row r="${index + 2}"><c r="B${index + 2}"><v>1</v></c></row>`).join('')

/** An archive with one packed file, which is said to be of another size. */
const packed = (data: Buffer, saidSize: number, method = 8): Buffer => {
  const archive = pack([{ name: 'xl/workbook.xml', data: deflateRawSync(data) }])
  const listed = archive.indexOf('PK\x01\x02')
  archive.writeUInt16LE(method, listed + 10)
  archive.writeUInt32LE(saidSize, listed + 24)
  return archive
}
/**
 * Titles that a careless pattern takes minutes to look through. Longer ones keep the library itself busy for minutes, on a busy
 * machine.
 */
const BRACKETS = Array.from('ABCDEFGHIJKLMNOPQRSTUVWXYZ', column => text(`${column}1`, '('.repeat(150_000)))
const zeros = Buffer.alloc(IMPORT_UNZIPPED_BYTES_MAX + 1)

test.for<[what: string, book: () => Buffer | Promise<Buffer>, comesTo: string]>([
  [
    'an older workbook, or one with a password',
    () => Buffer.from('d0cf11e0a1b11ae1'.padEnd(2_000, '0'), 'hex'),
    'notWorkbook',
  ],
  ['a list that was only renamed', () => Buffer.from('Item,Qty\nSoap,3\n'), 'notWorkbook'],
  ['nothing', () => Buffer.alloc(0), 'notWorkbook'],
  ['another archive', () => pack([{ name: 'photo.png', data: Buffer.from('PNG') }]), 'notWorkbook'],
  ['half a workbook', async () => (await saved({ rows: [['Item', 'Qty']] })).subarray(0, 900), 'notWorkbook'],
  ['a damaged cell', () => written(`${TITLES}<row r="2"><c r="A2" t="s"><v>77</v></c></row>`), 'notWorkbook'],
  ['a cell without an end', () => written(`${TITLES}<row r="2"><c r="A2" t="e"><v>7</row>`), 'notWorkbook'],
  ['titles that are nothing but brackets', () => written(`<row>${BRACKETS.join('')}</row>`), 'noHeader'],
  ['a way of packing that nobody knows', () => packed(Buffer.from('x'), 1, 99), 'notWorkbook'],
  ['a size that is too much', () => packed(zeros, zeros.length), 'tooBig'],
  ['a size that is a lie', () => packed(zeros, 10), 'tooBig'],
  [
    'no titles',
    () =>
      saved({
        rows: [
          ['Product', 'Price'],
          ['Soap', 3],
        ],
      }),
    'noHeader',
  ],
  [
    'titles in row 21',
    () => saved({ rows: [...Array.from({ length: 20 }, () => []), ['Item', 'Qty'], ['a', 1]] }),
    'noHeader',
  ],
  [
    'titles and nothing else',
    () =>
      saved(
        { rows: [['Item', 'Qty']] },
        {
          rows: [
            ['Item', 'Qty'],
            ['Soap', 3],
          ],
        },
      ),
    'empty',
  ],
  ['sizes of 64 bits', () => withLongSizes(written(TITLES + manyRows(3))), '3'],
  ['20,000 rows', () => written(TITLES + manyRows(20_000)), '20000'],
  ['20,001 rows', () => written(TITLES + manyRows(20_001)), 'tooMany'],
])('a workbook with %s', async ([, book, comesTo]) => {
  const read = await workbookRows(await book())
  expect(read.ok ? String(read.rows.length) : read.failure).toBe(comesTo)
})

test('one long text in many cells is too big', async () => {
  const long = 'x'.repeat(20_000)
  const read = await workbookRows(
    await saved({ rows: [['Item', 'Qty'], ...Array.from({ length: 1_000 }, () => [long, 1])] }),
  )
  expect(read).toEqual({ ok: false, failure: 'tooBig' })
})
