/**
 * Suggests the product of each row of a workbook. A barcode that is known here decides; otherwise the row's name is compared
 * with those of all products.
 */
import { productByBarcode } from '../../catalogue/barcodes.ts'
import { standingHere } from '../../catalogue/merges/standing-products.ts'
import { samePackLevel } from '../../catalogue/pack-levels/pack-levels.ts'
import { type ProductMatch, readMatches } from '../../catalogue/products.ts'
import { textsIn } from '../../database/dialect.ts'
import { asOfOneMoment } from '../../database/one-moment.ts'
import { prepared } from '../../database/prepared.ts'
import type { Db } from '../../database/tables.ts'
import type { RequireActor } from '../../people/actor.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { existingLocalFor, packLevelFor } from './import-packs.ts'
import type { ImportRowRead, MatchCandidate, OpeningImportMatch, WorkbookRow } from './import-records.ts'
import { type CellCurrency, type RowReading, readImportRow } from './import-rows.ts'
import { checkedRows, importedRows, localByName, requireImporter } from './known-rows.ts'
import { type NamesFor, openLikelyProducts, type RowNames } from './likely-products.ts'

const ROWS_MAX = 1000
/** Below it a row is taken for something new. */
const UNSURE_CONFIDENCE = 50
const SURE_CONFIDENCE = 90
/** By how much the best match must be better than the next. */
const SURE_MARGIN = 10

export interface ImportMatchesDeps {
  db: Db
  scope: Scope
  countryPack: { currency: CellCurrency }
  requireActor: RequireActor
}

export const openImportMatches = ({ db, scope, countryPack, requireActor }: ImportMatchesDeps) => {
  const { readNames, likelyProducts } = openLikelyProducts(scope)

  const matchesOf = async (
    db: Db,
    namesFor: NamesFor,
    file: string,
    rows: readonly WorkbookRow[],
  ): Promise<OpeningImportMatch[]> => {
    const imported = await importedRows(db, scope, file, rows)
    const readings = rows.map(row => readImportRow(row, countryPack.currency))
    const reads = readings.flatMap(({ read }) => (read ? [read] : []))
    const scanned = await packsScanned(db, scope, reads)
    const byName = reads.filter(({ barcode }) => barcode === null || !scanned.has(barcode))
    const likely = await likelyProducts(db, namesFor, new Set(byName.map(({ name }) => name)))
    const found = [...scanned.values(), ...[...likely.values()].flat()].map(({ productId }) => productId)
    const products = await readMatches(db, scope, found)
    const counted = await countedAmong(db, products.values())
    const own = await localByName(db, scope, reads)

    const candidate = (productId: string, confidence: number, packOf: (product: ProductMatch) => string | null) => {
      const product = products.get(productId)
      if (!product) return []
      const { source, name, strength, form, baseUnit, packLevels, stockItem } = product
      return [
        {
          productId,
          source,
          name,
          strength: strength ?? '',
          form: form ?? '',
          baseUnit,
          packLevels,
          confidence,
          packLevel: packOf(product),
          stocked: stockItem !== null,
          counted: stockItem !== null && counted.has(stockItem.stockItemId),
        } satisfies MatchCandidate,
      ]
    }
    const candidatesOf = (read: ImportRowRead): Pick<OpeningImportMatch, 'by' | 'candidates'> => {
      const pack = read.barcode === null ? undefined : scanned.get(read.barcode)
      const candidates = pack
        ? candidate(pack.productId, 100, ({ packLevels }) => packScanned(read, packLevels, pack))
        : (likely.get(read.name) ?? []).flatMap(({ productId, confidence }) =>
            candidate(productId, confidence, ({ packLevels }) => packLevelFor(read, packLevels)),
          )
      return { by: candidates.length === 0 ? null : pack ? 'barcode' : 'name', candidates }
    }

    return rows.map(({ row }, at) => {
      const reading = readings[at]!
      const { read } = reading
      const matched = read ? candidatesOf(read) : { by: null, candidates: [] }
      return {
        row,
        read,
        ...matched,
        existingLocal: read && (existingLocalFor(own, read)?.productId ?? null),
        ...statusOf(reading, matched, imported.has(row)),
      }
    })
  }

  return {
    /** Sales wait while a query runs. So the caller cuts the rows by the time they take, not by their number. */
    openingImportMatches: async (asked: {
      file: string
      rows: WorkbookRow[]
      /**
       * The names of all the workbook's rows, when `rows` are only some of them. Pass the same array in each call: what is read
       * for it is kept.
       */
      rowNames?: RowNames
    }): Promise<OpeningImportMatch[]> => {
      await requireImporter(db, requireActor)
      if (!Array.isArray(asked.rows)) refuse('invalidImport', "Send the workbook's rows.")
      const rows = checkedRows(asked.rows, ROWS_MAX)
      const file = typeof asked.file === 'string' ? asked.file : ''
      const rowNames = Array.isArray(asked.rowNames) ? asked.rowNames : rows.map(({ name }) => name)
      const namesFor = await readNames(db, rowNames)
      return asOfOneMoment(db, db => matchesOf(db, namesFor, file, rows))
    },
  }
}

/** A row with such a name that matches no product may be a total, as "Grand total (GHS)" and "SHELF 3 TOTAL:" are. */
const TOTAL = /^(?:(?:grand|overall|sub)[\s-]*)?totals?\b|\btotals?\W*$/i

const statusOf = (
  reading: RowReading,
  { by, candidates }: Pick<OpeningImportMatch, 'by' | 'candidates'>,
  wasImported: boolean,
): Pick<OpeningImportMatch, 'status' | 'problem' | 'problemValue'> => {
  if (!reading.read) return { status: 'invalid', problem: reading.problem, problemValue: reading.value }
  const plain = { problem: null, problemValue: null }
  if (wasImported) return { status: 'imported', problem: 'imported', problemValue: null }
  const [first, second] = candidates
  if (!first || first.confidence < UNSURE_CONFIDENCE) {
    return TOTAL.test(reading.read.name)
      ? { status: 'unsure', problem: 'isTotal', problemValue: null }
      : { status: 'new', ...plain }
  }
  const leads = !second || first.confidence - second.confidence >= SURE_MARGIN
  const isSure = by === 'barcode' || (first.confidence >= SURE_CONFIDENCE && leads)
  if (isSure && first.counted) return { status: 'counted', problem: 'counted', problemValue: null }
  if (first.packLevel === null) return { status: 'unsure', problem: 'pickPack', problemValue: null }
  if (reading.warning) return { status: 'unsure', problem: 'badBarcode', problemValue: reading.warning.value }
  return { status: isSure ? 'matched' : 'unsure', ...plain }
}

interface PackScanned {
  productId: string
  /** Null when this pharmacy stocks another product in its place, whose packs may differ. */
  packLevel: string | null
  /** The pack is of another size here than when its barcode was printed or linked. */
  sizesDiffer: boolean
}

/** The pack that each barcode of the rows stands for at this pharmacy's till. */
const packsScanned = async (
  db: Db,
  scope: Scope,
  reads: readonly ImportRowRead[],
): Promise<Map<string, PackScanned>> => {
  const packs = new Map<string, PackScanned>()
  for (const barcode of new Set(reads.map(read => read.barcode))) {
    const scanned = await productByBarcode(db, scope, barcode)
    if (barcode === null || !scanned) continue
    const sizesDiffer = 'sizesDiffer' in scanned
    const { product, packLevel } = sizesDiffer ? scanned.sizesDiffer : scanned
    packs.set(barcode, { productId: product.productId, packLevel, sizesDiffer })
  }
  // The till sells the catalogue's pack where the pharmacy's own product lacks it. The import must stock the own product: with
  // both stocked, they could never be merged.
  const standing = await standingHere(
    db,
    scope,
    [...packs.values()].map(({ productId }) => productId),
  )
  for (const [barcode, pack] of packs) {
    const productId = standing(pack.productId)
    if (productId !== pack.productId) packs.set(barcode, { productId, packLevel: null, sizesDiffer: true })
  }
  return packs
}

/** When a pack's size isn't what its barcode says, nobody can tell which one was counted, unless the row names another pack. */
const packScanned = (
  read: ImportRowRead,
  packLevels: MatchCandidate['packLevels'],
  { packLevel, sizesDiffer }: PackScanned,
): string | null => {
  if (!sizesDiffer) return packLevelFor(read, packLevels, packLevel)
  const named = read.pack === null ? null : packLevelFor(read, packLevels)
  return named !== null && packLevel !== null && samePackLevel(named, packLevel) ? null : named
}

const countedItems = prepared((db, p: { items: string }) =>
  db.selectFrom('counted_stock_items').select('stock_item_id').where('stock_item_id', 'in', textsIn(db, p.items)),
)

/** The stock items among the products' that were counted. */
const countedAmong = async (db: Db, products: Iterable<ProductMatch>): Promise<Set<string>> => {
  const items = [...products].flatMap(({ stockItem }) => (stockItem ? [stockItem.stockItemId] : []))
  return new Set((await countedItems(db, { items: JSON.stringify(items) })).map(row => row.stock_item_id))
}
