/** What the columns of a shop's own list are called, and where they stand. */
import { IMPORT_COLUMNS, type ImportColumn, standardWord } from '@corvessa/domain-core/rules'
import { t } from '../../shared/texts/index.ts'

const TITLE_LENGTH_MAX = 200

/** The titles by which each column is known, in the form that `titleKey` gives them. */
const TITLES: Record<ImportColumn, string[]> = {
  name: [
    ...['productname', 'product', 'name', 'item', 'itemname', 'description', 'drug', 'medicine'],
    ...['drugname', 'medicinename', 'productdescription', 'itemdescription'],
  ],
  barcode: ['barcode', 'gtin', 'ean', 'upc'],
  pack: ['pack', 'packlevel', 'packtype'],
  unitsPerPack: ['unitsperpack', 'perpack', 'packsize', 'unitsinpack', 'qtyperpack'],
  unit: ['unit', 'baseunit'],
  quantity: ['quantity', 'qty', 'count', 'stock', 'onhand', 'quantityinpacks'],
  expiry: ['expiry', 'expirydate', 'exp', 'expdate', 'expires', 'dateofexpiry', 'expiringdate', 'expirationdate'],
  batch: ['batchnumber', 'batch', 'batchno', 'lot', 'lotnumber', 'lotno'],
  cost: ['costperpack', 'cost', 'costprice', 'unitcost', 'buyingprice'],
  price: [
    ...['sellingpriceperpack', 'sellingprice', 'price', 'retailprice', 'saleprice'],
    ...['salesprice', 'sellprice', 'selling', 'sprice', 'sp'],
  ],
}

/**
 * Titles that count only when the column has no surer one. Beside one, "Price" may be the cost, and "Stock" what a book says
 * there is.
 */
const VAGUE = ['price', 'stock']
/** Columns that are left out when two of the sheet's could be meant: the wrong one would bring a wrong price or stock. */
const TELLING: readonly ImportColumn[] = ['price', 'quantity']
/** What tells of a pack, and says nothing of the single ones in it. */
const OF_THE_PACK: readonly ImportColumn[] = ['pack', 'unitsPerPack', 'cost', 'price']
/** Columns that go on with the name. Without them, all strengths of a medicine would become one product. */
const OF_THE_NAME = ['strength', 'dosage', 'form', 'dosageform', 'formulation', 'size']
const SINGLE = ['tablet', 'capsule']
/** What a quantity's title may name. "Units" or "pcs" could be any pack. */
const COUNTED_IN = [...SINGLE, 'strip', 'bottle', 'box', 'tin', 'carton']
const KNOWN = new Set([...Object.values(TITLES).flat(), ...OF_THE_NAME])

const titleKey = (cell: unknown): string =>
  typeof cell === 'string' && cell.length <= TITLE_LENGTH_MAX
    ? cell
        .toLowerCase()
        .replaceAll(/\([^)]*\)/g, '')
        .replaceAll(/[^a-z]/g, '')
    : ''

export type Cells = readonly unknown[]

export interface Titles {
  columns: ReadonlyMap<ImportColumn, number>
  /** Where the name goes on, as with its strength. */
  ofTheName: readonly number[]
  /** The pack that the quantity's title names: "Qty (boxes)". */
  pack: string | null
  /** What all other columns are called, by their place. */
  unread: ReadonlyMap<number, string>
  /** The first row under them. */
  next: number
}

/** How many rows below the titles are looked at. Some may be blank, or headings such as "TABLETS". */
const ROWS_LOOKED_AT = 10

/** Finds the columns by a row of titles; null when the row isn't one. */
const titlesIn = (cells: Cells, below: readonly Cells[], next: number): Titles | null => {
  const titles = cells.map(titleKey)
  const isName = (title: string) => TITLES.name.includes(title)
  const counts = titles.findIndex(title => TITLES.quantity.includes(title))
  const again = titles.findIndex((title, place) => isName(title) && titles.indexOf(title) < place && place > counts)
  // When a name's title comes again after the quantity, another table begins there, beside the first. "Item (no.)" and "Item
  // (name)" before it belong to one table.
  const own = again < 0 ? titles : titles.slice(0, again)
  const countBelow = (place: number, type: 'number' | 'string') =>
    below.filter(cells => typeof cells[place] === type).length
  // An "Item" may be the number of the row, whose "Description" is the name.
  const isVague = (title: string, place: number) =>
    VAGUE.includes(title) || (isName(title) && countBelow(place, 'number') > countBelow(place, 'string'))
  // Of "Price (old)" and "Price (new)" nobody can tell which one holds. Beside "S/Price" a "Price" is what it cost.
  const isUnclear = (column: ImportColumn, title: string) =>
    TELLING.includes(column) &&
    (own.indexOf(title) !== own.lastIndexOf(title) ||
      (title === 'price' && own.some(other => other !== title && TITLES.price.includes(other))))
  const columns = new Map<ImportColumn, number>()
  for (const vague of [false, true]) {
    for (const [place, title] of own.entries()) {
      if (isVague(title, place) !== vague) continue
      const column = IMPORT_COLUMNS.find(named => !columns.has(named) && TITLES[named].includes(title))
      if (column && !isUnclear(column, title)) columns.set(column, place)
    }
  }
  if (!columns.has('name') || !columns.has('quantity')) return null
  const pack = packIn(String(cells[columns.get('quantity')!]))
  // Beside "Pack size", nobody can tell whether a price is a box's, or that of the single ones in "Qty (tablets)".
  const isOfSingles = columns.has('unitsPerPack') && pack !== null && SINGLE.includes(standardWord(pack))
  const ofThePack = isOfSingles ? OF_THE_PACK.flatMap(column => columns.get(column) ?? []) : []
  if (isOfSingles) for (const column of OF_THE_PACK) columns.delete(column)
  const ofTheName = [...own.keys()].filter(place => OF_THE_NAME.includes(own[place]!))
  const read = new Set([...columns.values(), ...ofTheName])
  // Without a title, a column before the name has the rows' numbers. One behind it may have the strengths.
  const unread = [...titles.keys()].filter(place => !read.has(place) && (titles[place] || place > columns.get('name')!))
  const calledAt = (place: number): [number, string] => {
    if (!titles[place]) return [place, t('import.unread.untitled', { column: letterOf(place) })]
    const column = String(cells[place]).trim()
    return [place, ofThePack.includes(place) ? t('import.unread.ofThePack', { column }) : column]
  }
  return { columns, ofTheName, pack, unread: new Map(unread.map(calledAt)), next }
}

const packIn = (title: string): string | null => {
  const [, written = ''] = /\(([^)]*)\)/.exec(title) ?? []
  return COUNTED_IN.includes(standardWord(written)) ? written.trim() : null
}

/** A column as spreadsheets call it: "A", or "AB". */
const letterOf = (place: number): string =>
  (place < 26 ? '' : letterOf(Math.floor(place / 26) - 1)) + String.fromCharCode(65 + (place % 26))

/** Reads the titles of a table that begins with this row. */
export const titlesAt = (index: number, sheet: readonly Cells[]): Titles | null => {
  const [upper = [], ...under] = sheet.slice(index, index + 1 + ROWS_LOOKED_AT)
  const [lower = [], ...below] = under
  const titles = titlesIn(upper, under, index + 1)
  if (!titles) return null
  // The titles may take two rows, with "Price" over "Cost" and "Selling price". A "Medicine" alone is a heading of what
  // follows.
  const isKnown = (cell: unknown) => KNOWN.has(titleKey(cell))
  const goesOn =
    lower.some(cell => isKnown(cell) && !TITLES.name.includes(titleKey(cell))) && !lower[titles.columns.get('name')!]
  if (!goesOn || lower.some(cell => typeof cell === 'number')) return titles
  const both = Array.from({ length: Math.max(upper.length, lower.length) }, (_, place) =>
    isKnown(lower[place]) ? lower[place] : (upper[place] ?? lower[place]),
  )
  return titlesIn(both, below, index + 2)
}
