/**
 * A Master Catalogue copy as it comes from outside, checked and turned into rows. One bad product refuses the whole
 * copy: half a catalogue would sell the other half under wrong rules.
 */
import type { CatalogueProduct, MasterCatalogueCopy } from '@corvessa/country-pack-ghana'
import type { Row } from '../../database/table.ts'
import { nextTurn } from '../../database/turns.ts'
import { isWholeNumber, type Unchecked, unsafeText } from '../../vocabulary/checks.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import { normalizeGtin } from '../gtin.ts'
import type { PackLevel } from '../pack-levels/pack-levels.ts'
import { productWordsOf } from '../words.ts'
import type {
  catalogueBarcodes,
  catalogueProducts,
  catalogueStarterGroups,
  catalogueWords,
} from './master-catalogue.ts'

/** The rows of a copy, or of one product of it, by their tables. */
export interface CopyRows {
  products: Row<typeof catalogueProducts>[]
  barcodes: Row<typeof catalogueBarcodes>[]
  words: Row<typeof catalogueWords>[]
  starterGroups: Row<typeof catalogueStarterGroups>[]
}

const STRETCH = 1000

/** Goes through a long list in short stretches, between which the counter gets its turn. */
export const inStretches = async <T>(list: readonly T[], work: (item: T) => void): Promise<void> => {
  for (let from = 0; from < list.length; from += STRETCH) {
    await nextTurn()
    for (let at = from; at < from + STRETCH && at < list.length; at++) work(list[at]!)
  }
}

export const checkedRows = async ({ products }: Unchecked<MasterCatalogueCopy>): Promise<CopyRows> => {
  if (!Array.isArray(products)) return refuse('invalidCatalogue', 'A Master Catalogue lists its Products.')
  const rows: CopyRows = { products: [], barcodes: [], words: [], starterGroups: [] }
  const ids = new Set<string>()
  const gtins = new Set<string>()
  await inStretches(products, product => {
    const made = catalogueRows(product)
    const [{ id }] = made.products
    if (ids.has(id)) refuseProduct(id, 'is listed twice')
    ids.add(id)
    for (const { gtin } of made.barcodes) {
      if (gtins.has(gtin)) refuseProduct(id, `shares Barcode ${gtin}`)
      gtins.add(gtin)
    }
    rows.products.push(...made.products)
    rows.barcodes.push(...made.barcodes)
    rows.words.push(...made.words)
    rows.starterGroups.push(...made.starterGroups)
  })
  return rows
}

const refuseProduct = (id: string, problem: string): never =>
  refuse('invalidCatalogue', `Catalogue Product ${id} ${problem}.`)

/** With a control character the product could never be stocked or sold, since no entry holds one. */
const plain = (text: string): string => (unsafeText(text) ? text.replace(/\p{Cc}/gu, ' ') : text)

const asText = (value: unknown): string =>
  typeof value === 'string' ? plain(value) : typeof value === 'number' ? String(value) : ''

const textOrNull = (value: unknown): string | null => (typeof value === 'string' ? plain(value) : null)

const isLevel = (level: unknown): level is PackLevel => {
  const { name, baseUnits }: Unchecked<PackLevel> = level ?? {}
  return typeof name === 'string' && name !== '' && isWholeNumber(baseUnits, 1)
}

const catalogueRows = (
  given: Unchecked<CatalogueProduct> | null,
): CopyRows & { products: [CopyRows['products'][number]] } => {
  const product: Unchecked<CatalogueProduct> = given ?? {}
  const id = asText(product.productId).trim()
  const wrong = (problem: string) => refuseProduct(id || '?', problem)

  const name = asText(product.name).trim()
  const baseUnit = asText(product.baseUnit).trim()
  if (!id || !name || !baseUnit) wrong('needs an id, a name and a Base Unit')

  const listed: unknown[] = Array.isArray(product.packLevels) ? product.packLevels : []
  const packLevels = listed.filter(isLevel).map(({ name, baseUnits }) => ({ name: plain(name), baseUnits }))
  const levelNames = new Set(packLevels.map(level => level.name))
  if (listed.length === 0 || levelNames.size < listed.length) {
    wrong('needs distinct Pack Levels of whole Base Units above zero')
  }

  const printed: (Unchecked<CatalogueProduct['barcodes'][number]> | null)[] = Array.isArray(product.barcodes)
    ? product.barcodes
    : []
  const barcodes = printed.map(barcode => {
    const text = asText(barcode?.gtin)
    const gtin = normalizeGtin(text) ?? wrong(`has Barcode "${text}", which isn't a valid GTIN`)
    const packLevel = asText(barcode?.packLevel)
    if (!levelNames.has(packLevel)) wrong(`has a Barcode for Pack Level "${packLevel}", which it doesn't have`)
    return { gtin, product_id: id, pack_level: packLevel }
  })

  const starterGroup = product.starterGroup ?? ''
  if (typeof starterGroup !== 'string') return wrong("has a starter Product Group that isn't a key")
  const kind = product.kind ?? null
  if (kind !== null && (typeof kind !== 'string' || kind === '')) return wrong("has a kind that isn't a key")

  const strength = asText(product.strength).trim() || null
  return {
    products: [
      {
        id,
        name,
        strength,
        form: asText(product.form).trim() || null,
        base_unit: baseUnit,
        pack_levels: JSON.stringify(packLevels),
        medicine_class: textOrNull(product.medicineClass),
        controlled: Number(Boolean(product.controlled)),
        precursor: Number(Boolean(product.precursor)),
        tax_category: textOrNull(product.taxCategory),
        kind,
      },
    ],
    barcodes,
    words: productWordsOf({ name, strength }).map(word => ({ product_id: id, word })),
    starterGroups: starterGroup.trim() === '' ? [] : [{ product_id: id, group_key: starterGroup.trim() }],
  }
}
