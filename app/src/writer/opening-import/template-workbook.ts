/** The workbook that a pharmacy fills in with what stands on its shelves. */
import { IMPORT_COLUMNS, type ImportColumn } from '@corvessa/domain-core/rules'
import writeExcelFile, { type CellObject, type Row } from 'write-excel-file/node'
import { t } from '../../shared/texts/index.ts'

const COLUMN_WIDTHS: Record<ImportColumn, number> = {
  name: 34,
  barcode: 16,
  pack: 12,
  unitsPerPack: 14,
  unit: 12,
  quantity: 11,
  expiry: 12,
  batch: 14,
  cost: 18,
  price: 22,
}
const INSTRUCTION_WIDTHS = [30, 90, ...IMPORT_COLUMNS.slice(2).map(column => COLUMN_WIDTHS[column])]

/** A spreadsheet turns "03/2027" into a day and drops the zeros before a number, unless the column holds text. */
const TEXT_COLUMNS: readonly ImportColumn[] = ['barcode', 'expiry', 'batch']

const EXAMPLES: Partial<Record<ImportColumn, string | number>>[] = [
  {
    name: 'Paracetamol 500mg tablets',
    barcode: '6031000000015',
    pack: 'box',
    quantity: 12,
    expiry: '03/2027',
    batch: 'PC2291',
    cost: 45,
    price: 60,
  },
  { name: 'Amoxicillin 500mg capsules', pack: 'strip', quantity: 40, expiry: '2026-11', cost: 9.5, price: 14 },
  { name: 'Shea butter soap', pack: 'box', unitsPerPack: 12, unit: 'bar', quantity: 3, price: 90 },
]

const columnTitle = (column: ImportColumn, currency: string): string => t(`import.column.${column}`, { currency })

const bold = (value: string, look: CellObject = {}): CellObject => ({ value, fontWeight: 'bold', ...look })

export const templateWorkbook = (currency: string): Promise<Buffer> => {
  const titles = IMPORT_COLUMNS.map(column => columnTitle(column, currency))
  const firstToFillIn: Row = IMPORT_COLUMNS.map(column =>
    TEXT_COLUMNS.includes(column) ? { type: String, format: '@' } : null,
  )
  return writeExcelFile(
    [
      {
        sheet: t('import.template.sheet'),
        columns: IMPORT_COLUMNS.map(column => ({ width: COLUMN_WIDTHS[column] })),
        stickyRowsCount: 1,
        data: [titles.map(title => bold(title, { backgroundColor: '#E8EFE9' })), firstToFillIn],
      },
      {
        sheet: t('import.template.instructionsSheet'),
        columns: INSTRUCTION_WIDTHS.map(width => ({ width })),
        data: [
          [bold(t('import.template.title'), { fontSize: 14 })],
          [t('import.template.intro')],
          [],
          [bold(t('import.template.columnHeading')), bold(t('import.template.whatHeading'))],
          ...IMPORT_COLUMNS.map((column, index) => [titles[index], t(`import.help.${column}`)]),
          [],
          [bold(t('import.template.rulesHeading'))],
          [t('import.template.rule.matching')],
          [t('import.template.rule.new')],
          [t('import.template.rule.batches')],
          [t('import.template.rule.counted')],
          [t('import.template.rule.again')],
          [t('import.template.rule.problems')],
          [],
          [bold(t('import.template.exampleHeading'))],
          titles.map(title => bold(title)),
          ...EXAMPLES.map(example => IMPORT_COLUMNS.map(column => example[column] ?? '')),
        ],
      },
    ],
    { fontFamily: 'Calibri', fontSize: 11, features: [wholeTextColumns] },
  ).toBuffer()
}

/** Formats whole columns, while the library formats only cells: each column takes the format of its cell in row 2. */
const wholeTextColumns = {
  files: {
    transform: {
      'xl/worksheets/sheet{id}.xml': {
        transform: (xml: string, { sheet }: { sheet?: string }) => {
          if (sheet !== t('import.template.sheet')) return xml
          const styles = new Map(
            Array.from(xml.matchAll(/<c r="([A-Z])2" s="(\d+)"/g), ([, letter = '', style]) => [
              letter.charCodeAt(0) - 64,
              style,
            ]),
          )
          return xml.replaceAll(/<col min="(\d+)"/g, (column, number) => {
            const style = styles.get(Number(number))
            return style === undefined ? column : `${column} style="${style}"`
          })
        },
      },
    },
  },
}
