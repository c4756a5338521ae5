/**
 * Commands about products themselves: to add one that the Master Catalogue lacks, to add packs and barcodes, and to set or
 * suggest medicine classes. All pharmacies of the business share them.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { prepared } from '../database/prepared.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { formId } from '../log/sent-again.ts'
import type { Add } from '../log/write-entries.ts'
import type { Actor, WriteAs } from '../people/actor.ts'
import type { Unchecked } from '../vocabulary/checks.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { type BarcodePack, packOfBarcode } from './barcodes.ts'
import { isAddedAlready, type LocalProductAdded } from './contributions.ts'
import { normalizeGtin } from './gtin.ts'
import { type PackLevel, packLevelNamed, samePackLevel } from './pack-levels/pack-levels.ts'
import {
  listedOrNull,
  packSize,
  refuseClassOnKind,
  standardLevels,
  standardOrNull,
  trimmedText,
  validateKind,
  validatePackLevels,
  validateRegulatoryAttributes,
} from './product-checks.ts'
import { findProduct, type ProductRecord, type RegulatoryAttributes, toProductRow } from './products.ts'
import { standardWord } from './words.ts'

export interface ProductCommandsDeps {
  scope: Scope
  ids: { next(): string }
  countryPack: CountryPack
  writeAs: WriteAs
}

export interface NewProduct extends Partial<RegulatoryAttributes> {
  /** Made by the form: sent again under the same id, it is added once. */
  productId?: string
  name: string
  strength?: string | null
  form?: string | null
  baseUnit: string
  packLevels: PackLevel[]
  kind?: string | null
}

/** Adds a product in the caller's transaction, with no more than its name, base unit and packs. */
export type AddLocalProductIn = (
  add: Add,
  actor: Actor,
  product: { productId: string } & Pick<NewProduct, 'name' | 'baseUnit' | 'packLevels'>,
) => Promise<void>

const PACK_LEVEL_NAME_MAX = 100

export const openProductCommands = (deps: ProductCommandsDeps) => {
  const { scope, ids, countryPack, writeAs } = deps

  const productHere = async (trx: Db, productId: unknown): Promise<ProductRecord> =>
    (await findProduct(trx, scope, productId)) ?? refuse('unknownProduct', `No Product ${productId}.`)

  const addLocalProductIn: AddLocalProductIn = async (add, { staff }, { productId, name, baseUnit, packLevels }) => {
    await add('localProductAdded', {
      ...NOTHING_SAID,
      productId,
      businessId: scope.businessId,
      name,
      baseUnit: standardWord(baseUnit),
      packLevels: validatePackLevels(standardLevels(packLevels)),
      by: staff.staffMemberId,
    })
  }

  return {
    addLocalProductIn,
    commands: {
      addLocalProduct: async (product: NewProduct) => {
        const name = trimmedText(product.name)
        if (name === '') refuse('invalidProduct', 'A Product needs a name.')
        const baseUnit = standardOrNull(product.baseUnit) ?? refuse('invalidProduct', 'A Product needs a Base Unit.')
        const packLevels = validatePackLevels(standardLevels(product.packLevels))
        const attributes = validateRegulatoryAttributes(product, countryPack)
        const kind = validateKind(product.kind, countryPack)
        refuseClassOnKind(kind, attributes, countryPack)
        const productId = formId(product.productId, ids)
        const { businessId } = scope
        const facts = {
          ...NOTHING_SAID,
          name,
          strength: trimmedText(product.strength) || null,
          form: standardOrNull(product.form),
          baseUnit,
          ...attributes,
        }
        await writeAs('editStockItems', async (trx, add, { staff }) => {
          const row = toProductRow(productId, { ...facts, kind }, packLevels)
          if (await isAddedAlready(trx, { ...row, business_id: businessId })) return
          await add('localProductAdded', {
            productId,
            businessId,
            ...facts,
            packLevels,
            ...(kind !== null && { kind }),
            by: staff.staffMemberId,
          })
        })
        return { productId }
      },

      /** For the business's own products only. The Master Catalogue sets the attributes of its products. */
      setRegulatoryAttributes: async (set: { productId: string } & Partial<RegulatoryAttributes>) => {
        const attributes = validateRegulatoryAttributes(set, countryPack)
        await writeAs('editStockItems', async (trx, add, { staff }) => {
          const { productId, source, kind } = await productHere(trx, set.productId)
          if (source === 'catalogue') {
            refuse(
              'catalogueProductLocked',
              "The regulatory attributes of a Master Catalogue Product can't be changed here.",
            )
          }
          refuseClassOnKind(kind, attributes, countryPack)
          if (Object.keys(attributes).length === 0) return
          await add('regulatoryAttributesSet', { productId, ...attributes, by: staff.staffMemberId })
        })
        return {}
      },

      linkBarcode: async (link: { productId: string; packLevel: string; gtin: string }) => {
        const gtin =
          normalizeGtin(trimmedText(link.gtin)) ??
          refuse('invalidBarcode', "A Barcode is a pack's GTIN: 8, 12, 13 or 14 digits.")
        const asked = trimmedText(link.packLevel)
        const linked = await writeAs('editStockItems', async (trx, add, { staff }) => {
          const { productId, packLevels } = await productHere(trx, link.productId)
          const level =
            packLevelNamed(packLevels, asked) ?? refuse('unknownPackLevel', `The Product has no Pack Level "${asked}".`)
          const isThisPack = ({ product, packLevel, linkedBaseUnits }: BarcodePack): boolean =>
            product.productId === productId &&
            samePackLevel(packLevel, level.name) &&
            (linkedBaseUnits ?? level.baseUnits) === level.baseUnits

          let scanned = await packOfBarcode(trx, scope, gtin)
          if (scanned && isThisPack(scanned)) return false
          if (scanned?.linked === null) {
            refuse('barcodeInCatalogue', 'The Master Catalogue has this Barcode for another pack.')
          }
          // Links made on PCs apart stand side by side: each is put right, until the barcode scans as this pack.
          do {
            await add('barcodeLinked', {
              productId,
              packLevel: level.name,
              gtin,
              supersedes: scanned?.linked ?? null,
              baseUnits: level.baseUnits,
              by: staff.staffMemberId,
            })
            scanned = await packOfBarcode(trx, scope, gtin)
            if (!scanned) throw new Error("A Barcode linked doesn't scan as its pack.")
          } while (!isThisPack(scanned))
          return true
        })
        return { linked }
      },

      /**
       * Adds a pack to a product, be it the catalogue's or a local one, for all pharmacies of the business. A pharmacy that has
       * added a pack of that name itself keeps its own.
       */
      addPackLevel: async ({ productId, packLevel }: { productId: string; packLevel: PackLevel }) => {
        const { name: given, baseUnits: size }: Unchecked<PackLevel> = packLevel ?? {}
        const name = trimmedText(given)
        if (name === '' || name.length > PACK_LEVEL_NAME_MAX) {
          refuse('invalidProduct', 'A Pack Level needs a name of at most 100 characters.')
        }
        const baseUnits = packSize(name, size)
        await writeAs('editStockItems', async (trx, add, { staff }) => {
          const product = await productHere(trx, productId)
          if (packLevelNamed(product.packLevels, name)) {
            refuse('packLevelTaken', `The Product has a Pack Level "${name}" already.`)
          }
          const { staffMemberId: by } = staff
          await add('packLevelAdded', { productId: product.productId, packLevel: { name, baseUnits }, by })
        })
        return {}
      },

      /** A hint for the people who keep the Master Catalogue. It changes nothing here. */
      suggestMedicineClass: async (suggestion: { productId: string; medicineClass: string }) => {
        const medicineClass =
          listedOrNull(suggestion.medicineClass ?? null, countryPack.medicineClasses, 'Medicine Class') ??
          refuse('invalidProduct', 'Suggest one of the Medicine Classes.')
        const suggested = await writeAs('editStockItems', async (trx, add, { staff }) => {
          const { productId, source, kind, medicineClass: held } = await productHere(trx, suggestion.productId)
          if (source === 'local') refuse('invalidProduct', "A Local Product's Medicine Class is set, not suggested.")
          refuseClassOnKind(kind, { medicineClass }, countryPack)
          if (held === medicineClass || (await wasSuggested(trx, productId, medicineClass))) return false
          await add('medicineClassSuggested', { productId, medicineClass, by: staff.staffMemberId })
          return true
        })
        return { suggested }
      },
    },
  }
}

/** The attributes of a new product, unless others are given. */
const NOTHING_SAID = {
  strength: null,
  form: null,
  medicineClass: null,
  controlled: false,
  precursor: false,
  taxCategory: null,
} satisfies Partial<LocalProductAdded>

const suggestionOf = prepared((db, p: { product: string; medicineClass: string }) =>
  db
    .selectFrom('suggested_classes')
    .select('position')
    .where('product_id', '=', p.product)
    .where('medicine_class', '=', p.medicineClass),
)

const wasSuggested = async (trx: Transaction, product: string, medicineClass: string): Promise<boolean> =>
  (await suggestionOf.first(trx, { product, medicineClass })) !== undefined
