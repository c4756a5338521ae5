/**
 * Finds the product and pack of a barcode. The Master Catalogue's barcodes go before those that pharmacies linked themselves.
 * Of several links of one barcode the latest counts that wasn't put right by another.
 */

import { asOfOneMoment } from '../database/one-moment.ts'
import { prepared } from '../database/prepared.ts'
import type { Db } from '../database/tables.ts'
import { byCodeUnits, orderAt } from '../log/position.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { normalizeGtin } from './gtin.ts'
import { mergedHere } from './merges/followed-merges.ts'
import { hiddenTwinsAmong } from './merges/waiting-twins.ts'
import { packLevelNamed } from './pack-levels/pack-levels.ts'
import {
  catalogueLevelsOf,
  findProduct,
  type ProductMatch,
  type ProductRecord,
  readProducts,
  stockItemFor,
} from './products.ts'

export interface BarcodePack {
  product: ProductRecord
  /** The pack level's name, as the product has it here. */
  packLevel: string
  /** The position of the link that was used; null for a barcode of the catalogue. */
  linked: string | null
  /** The size that the linking pharmacy read on the pack, if it said. */
  linkedBaseUnits: number | null
}

export interface ScannedPack {
  product: ProductMatch
  packLevel: string
}

/** The pack is of another size here than its barcode was printed or linked for. */
export interface SizeClash {
  why: 'catalogue' | 'link'
  barcodeBaseUnits: number
  ownBaseUnits: number
}

interface Link {
  position: string
  supersedes: string | null
  collected_at: number | null
}

/** How much later than its collection by the cloud a link's own time may count. */
const CLOCK_TOLERANCE_MS = 5 * 60_000

/** The links of one barcode in the order in which they are tried. */
export const linksInTurn = <L extends Link>(links: readonly L[]): L[] => {
  const timeOf = ({ position, collected_at: collectedAt }: Link) =>
    collectedAt === null ? orderAt(position) : Math.min(orderAt(position), collectedAt + CLOCK_TOLERANCE_MS)
  const putRight = new Set(links.map(({ position, supersedes }) => (supersedes === position ? null : supersedes)))
  return links
    .map(link => ({ link, time: timeOf(link), putRight: Number(putRight.has(link.position)) }))
    .sort((a, b) => a.putRight - b.putRight || b.time - a.time || byCodeUnits(b.link.position, a.link.position))
    .map(({ link }) => link)
}

const listedPack = prepared((db, p: { gtin: string }) =>
  db.selectFrom('catalogue_barcodes').select(['product_id', 'pack_level']).where('gtin', '=', p.gtin),
)

const linksOf = prepared((db, p: { gtin: string }) =>
  db.selectFrom('linked_barcodes').selectAll().where('gtin', '=', p.gtin),
)

/** The product and pack of a barcode in this pharmacy, or null. */
export const packOfBarcode = async (db: Db, scope: Scope, gtin: string): Promise<BarcodePack | null> => {
  const listed = await listedPack.first(db, { gtin })
  if (listed) {
    const product = await findProduct(db, scope, listed.product_id)
    if (!product) return null
    const packLevel = packLevelNamed(product.packLevels, listed.pack_level)?.name ?? listed.pack_level
    return { product, packLevel, linked: null, linkedBaseUnits: null }
  }
  const links = await linksOf(db, { gtin })
  if (links.length === 0) return null
  const products = await readProducts(
    db,
    scope,
    links.map(link => link.product_id),
  )
  for (const link of linksInTurn(links)) {
    const product = products.get(link.product_id)
    const level = product && packLevelNamed(product.packLevels, link.pack_level)
    if (level) return { product, packLevel: level.name, linked: link.position, linkedBaseUnits: link.base_units }
  }
  return null
}

type Pack = Pick<BarcodePack, 'product' | 'packLevel'>

/** The same pack of the product that takes this one's place in this pharmacy. Null if none does, or if it lacks the pack. */
const packHere = async (db: Db, scope: Scope, { product, packLevel }: Pack): Promise<Pack | null> => {
  const { productId, source } = product
  const twinId =
    source === 'catalogue'
      ? (await hiddenTwinsAmong(db, scope, [productId])).get(productId)
      : (await mergedHere(db, scope.pharmacyId, [productId])).get(productId)?.productId
  const twin = twinId === undefined ? undefined : await findProduct(db, scope, twinId)
  const level = twin && packLevelNamed(twin.packLevels, packLevel)
  return level ? { product: twin, packLevel: level.name } : null
}

const sizeClash = async (db: Db, found: BarcodePack, held: Pack): Promise<SizeClash | null> => {
  const ownBaseUnits = packLevelNamed(held.product.packLevels, held.packLevel)?.baseUnits
  const printed =
    found.linked === null
      ? packLevelNamed((await catalogueLevelsOf(db, found.product.productId)) ?? [], found.packLevel)?.baseUnits
      : found.linkedBaseUnits
  if (!ownBaseUnits || !printed || printed === ownBaseUnits) return null
  return { why: found.linked === null ? 'catalogue' : 'link', barcodeBaseUnits: printed, ownBaseUnits }
}

/**
 * Finds the product and pack of a scan. `sizesDiffer` means that the pack's size here isn't what its barcode says: the person
 * who scans is warned before the pack is used.
 */
export const productByBarcode = async (
  db: Db,
  scope: Scope,
  scanned: unknown,
): Promise<ScannedPack | { sizesDiffer: SizeClash & ScannedPack } | null> => {
  const gtin = typeof scanned === 'string' ? normalizeGtin(scanned) : null
  if (gtin === null) return null
  return asOfOneMoment(db, async db => {
    const found = await packOfBarcode(db, scope, gtin)
    if (!found) return null
    const { product, packLevel } = (await packHere(db, scope, found)) ?? found
    const stockItem = await stockItemFor(db, scope, product.productId)
    const pack = { product: { ...product, stockItem }, packLevel }
    const clash = await sizeClash(db, found, pack)
    return clash ? { sizesDiffer: { ...clash, ...pack } } : pack
  })
}
