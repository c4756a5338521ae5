/** What the columns of a shop's own list are called, and where they stand. */
import { IMPORT_COLUMNS, type ImportColumn } from '@corvessa/domain-core/rules'

const TITLE_LENGTH_MAX = 200

/** The titles by which each column is known, in the form that `titleKey` gives them. */
const TITLES: Record<ImportColumn, string[]> = {
  name: ['productname', 'product', 'name', 'item', 'itemname', 'description', 'drug', 'medicine'],
  barcode: ['barcode', 'gtin', 'ean', 'upc'],
  pack: ['pack', 'packlevel', 'packtype'],
  unitsPerPack: ['unitsperpack', 'perpack', 'packsize', 'unitsinpack', 'qtyperpack'],
  unit: ['unit', 'baseunit'],
  quantity: ['quantity', 'qty', 'count', 'stock', 'onhand', 'quantityinpacks'],
  expiry: ['expiry', 'expirydate', 'exp', 'expdate', 'expires', 'dateofexpiry', 'expiringdate', 'expirationdate'],
  batch: ['batchnumber', 'batch', 'batchno', 'lot', 'lotnumber', 'lotno'],
  cost: ['costperpack', 'cost', 'costprice', 'unitcost', 'buyingprice'],
  price: ['sellingpriceperpack', 'sellingprice', 'price', 'retailprice', 'saleprice'],
}

/**
 * Titles that count only when the column has no surer one. Beside one, "Price" may be the cost, and "Stock" what a book says
 * there is.
 */
const VAGUE = ['price', 'stock']
/** Columns that are left out when two of the sheet's could be meant: the wrong one would bring a wrong price or stock. */
const TELLING: readonly ImportColumn[] = ['price', 'quantity']
const SELLS_FOR = /^s[a-z]*price$/
const KNOWN = new Set(Object.values(TITLES).flat())
/** Columns that go on with the name. Without them, all strengths of a medicine would become one product. */
const OF_THE_NAME = ['strength', 'dosage', 'form', 'dosageform', 'formulation', 'size']

const titleKey = (cell: unknown): string =>
  typeof cell === 'string' && cell.length <= TITLE_LENGTH_MAX
    ? cell
        .toLowerCase()
        .replaceAll(/\([^)]*\)/g, '')
        .replaceAll(/[^a-z]/g, '')
    : ''

export type Cells = readonly unknown[]
type Columns = ReadonlyMap<ImportColumn, number>

/** How many rows below the titles are looked at. Some may be blank, or headings such as "TABLETS". */
const ROWS_LOOKED_AT = 10

/** Finds the columns by a row of titles; null when the row isn't one. */
const columnsIn = (titles: readonly string[], below: readonly Cells[]): Columns | null => {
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
    (own.indexOf(title) !== own.lastIndexOf(title) || (title === 'price' && own.some(other => SELLS_FOR.test(other))))
  const places = new Map<ImportColumn, number>()
  for (const vague of [false, true]) {
    for (const [place, title] of own.entries()) {
      if (isVague(title, place) !== vague) continue
      const column = IMPORT_COLUMNS.find(named => !places.has(named) && TITLES[named].includes(title))
      if (column && !isUnclear(column, title)) places.set(column, place)
    }
  }
  return places.has('name') && places.has('quantity') ? places : null
}

export interface Titles {
  columns: Columns
  /** Where the rest of the name stands, as its strength. */
  ofTheName: readonly number[]
  /** What the columns are called that nothing is read from. */
  unread: readonly string[]
  /** The first row under them. */
  next: number
}

const titlesOf = (columns: Columns, rows: readonly Cells[], next: number): Titles => {
  const titled = rows.flatMap(cells =>
    cells.flatMap((cell, place) => (titleKey(cell) ? [{ cell: String(cell), place }] : [])),
  )
  const places = [...columns.values()]
  const left = titled.filter(({ place }) => !places.includes(place))
  // What comes after the next name belongs to another table.
  const end = left.find(({ cell, place }) => TITLES.name.includes(titleKey(cell)) && place > Math.max(...places))?.place
  const isOfTheName = ({ cell, place }: { cell: string; place: number }) =>
    OF_THE_NAME.includes(titleKey(cell)) && place < (end ?? Infinity)
  return {
    columns,
    ofTheName: left.filter(isOfTheName).map(({ place }) => place),
    unread: left.filter(one => !isOfTheName(one)).map(({ cell }) => cell.trim()),
    next,
  }
}

/** Reads the titles of a table that begins with this row. */
export const titlesAt = (index: number, sheet: readonly Cells[]): Titles | null => {
  const [cells = [], ...under] = sheet.slice(index, index + 1 + ROWS_LOOKED_AT)
  const [below = [], ...next] = under
  const upper = cells.map(titleKey)
  const columns = columnsIn(upper, under)
  if (!columns) return null
  // The titles may take two rows, with "Price" over "Cost" and "Selling price". A "Medicine" alone is a heading of what
  // follows.
  const lower = below.map(titleKey)
  const goesOn = lower.some(title => KNOWN.has(title) && !TITLES.name.includes(title)) && !below[columns.get('name')!]
  if (!goesOn || below.some(cell => typeof cell === 'number')) return titlesOf(columns, [cells], index + 1)
  const both = Array.from({ length: Math.max(upper.length, lower.length) }, (_, place) => {
    const title = lower[place] ?? ''
    return KNOWN.has(title) ? title : (upper[place] ?? '')
  })
  const joined = columnsIn(both, next)
  return joined && titlesOf(joined, [cells, below], index + 2)
}
