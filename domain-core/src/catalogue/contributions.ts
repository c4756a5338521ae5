/**
 * What pharmacies add to product knowledge for each other: products, attributes, barcodes, pack levels, classes.
 * It reaches a PC as an entry of its own pharmacy or on a page of the business's list; both ways it ends in the same
 * rows, and a repeat changes nothing.
 */
import { prepared } from '../database/prepared.ts'
import { latestStands } from '../database/standing.ts'
import type { Row } from '../database/table.ts'
import type { Transaction } from '../database/tables.ts'
import { canonicalJson } from '../log/canonical-json.ts'
import type { Entry } from '../log/entry.ts'
import { replayPosition } from '../log/position.ts'
import { refuseOtherwise } from '../log/sent-again.ts'
import type { EntryType } from '../projections/entry-type.ts'
import { fields, isFlag, isText, listOf, maybe, orNone } from '../projections/payload-fields.ts'
import type { SettingKind } from '../projections/setting-kind.ts'
import { isWholeNumber } from '../vocabulary/checks.ts'
import { isPackLevel, type PackLevel } from './pack-levels/pack-levels.ts'
import { settlePricesOfAdded, settleProductPrices } from './prices/price-settlement.ts'
import {
  type addedPackLevels,
  type linkedBarcodes,
  type ProductFacts,
  productSettings,
  type products,
  type RegulatoryAttributes,
  type suggestedClasses,
  toProductRow,
} from './products.ts'
import { productWordsOf, standardWord } from './words.ts'

/** Entries written before the attributes or the kind existed lack them. */
export interface LocalProductAdded extends Partial<RegulatoryAttributes> {
  productId: string
  businessId: string
  name: string
  strength: string | null
  form: string | null
  baseUnit: string
  packLevels: PackLevel[]
  kind?: string
  by?: string
}

export interface RegulatoryAttributesSet extends Partial<RegulatoryAttributes> {
  productId: string
  by?: string
}

export interface BarcodeLinked {
  productId: string
  packLevel: string
  gtin: string
  /** The position of the link that this one puts right. */
  supersedes: string | null
  baseUnits?: number
  by: string
}

export interface PackLevelAdded {
  productId: string
  packLevel: PackLevel
  by: string
}

export interface MedicineClassSuggested {
  productId: string
  medicineClass: string
  by: string
}

/** One fact, with its position among all others. */
export type Contribution = { at: string; productId: string } & (
  | ({
      kind: 'localProduct'
      businessId: string
      packLevels: PackLevel[]
      productKind?: string
    } & Omit<ProductFacts, 'kind'>)
  | ({ kind: 'attributes' } & Partial<RegulatoryAttributes>)
  | {
      kind: 'barcode'
      packLevel: string
      gtin: string
      supersedes: string | null
      collectedAt?: number
      baseUnits?: number
    }
  | { kind: 'packLevel'; packLevel: PackLevel; pharmacyId: string }
  | { kind: 'suggestedClass'; medicineClass: string }
)

const REGULATORY_FIELDS = ['medicineClass', 'taxCategory', 'controlled', 'precursor'] as const

const localProductOf = ({ payload }: Entry<LocalProductAdded>, at: string): Contribution => ({
  kind: 'localProduct',
  at,
  productId: payload.productId,
  businessId: payload.businessId,
  name: payload.name,
  strength: payload.strength,
  form: payload.form,
  baseUnit: payload.baseUnit,
  packLevels: payload.packLevels.map(({ name, baseUnits }) => ({ name, baseUnits })),
  medicineClass: payload.medicineClass ?? null,
  controlled: payload.controlled === true,
  precursor: payload.precursor === true,
  taxCategory: payload.taxCategory ?? null,
  ...(payload.kind ? { productKind: payload.kind } : {}),
})

const attributesOf = ({ payload }: Entry<RegulatoryAttributesSet>, at: string): Contribution => ({
  kind: 'attributes',
  at,
  productId: payload.productId,
  ...Object.fromEntries(
    REGULATORY_FIELDS.filter(field => payload[field] !== undefined).map(field => [field, payload[field]]),
  ),
})

const barcodeOf = ({ payload }: Entry<BarcodeLinked>, at: string): Contribution => ({
  kind: 'barcode',
  at,
  productId: payload.productId,
  packLevel: payload.packLevel,
  gtin: payload.gtin,
  supersedes: typeof payload.supersedes === 'string' ? payload.supersedes : null,
  ...(isWholeNumber(payload.baseUnits, 1) ? { baseUnits: payload.baseUnits } : {}),
})

const packLevelOf = ({ payload, pharmacyId }: Entry<PackLevelAdded>, at: string): Contribution => ({
  kind: 'packLevel',
  at,
  productId: payload.productId,
  packLevel: { name: payload.packLevel.name, baseUnits: payload.packLevel.baseUnits },
  pharmacyId,
})

const suggestedClassOf = ({ payload }: Entry<MedicineClassSuggested>, at: string): Contribution => ({
  kind: 'suggestedClass',
  at,
  productId: payload.productId,
  medicineClass: payload.medicineClass,
})

type Contributed<P> = (entry: Entry<P>, at: string) => Contribution

/** An entry type whose rows are those of the contribution that it makes. */
interface ContributingType<P> extends EntryType<P> {
  readonly carries: (payload: unknown) => boolean
  readonly contributed: Contributed<P>
}

const contributing = <P>(
  type: Omit<ContributingType<P>, 'apply' | 'needs' | 'contributed'>,
  contributed: Contributed<P>,
): ContributingType<P> => ({
  ...type,
  needs: 'editStockItems',
  contributed,
  apply: (trx, entry, position) => applyContribution(trx, contributed(entry, position)),
})

const regulatoryAttributes = {
  medicineClass: maybe(orNone(isText)),
  controlled: maybe(isFlag),
  precursor: maybe(isFlag),
  taxCategory: maybe(orNone(isText)),
}

export const contributionEntries = {
  localProductAdded: contributing<LocalProductAdded>(
    {
      version: 3,
      carries: fields<LocalProductAdded>({
        productId: isText,
        businessId: isText,
        name: isText,
        strength: orNone(isText),
        form: orNone(isText),
        baseUnit: isText,
        packLevels: listOf(isPackLevel),
        ...regulatoryAttributes,
        kind: maybe(isText),
        by: maybe(isText),
      }),
      activity: ({ by, name, strength }) => ({
        activityType: 'stock',
        staffMemberId: by,
        subject: [name, strength].filter(Boolean).join(' '),
      }),
    },
    localProductOf,
  ),
  regulatoryAttributesSet: contributing<RegulatoryAttributesSet>(
    {
      version: 3,
      carries: fields<RegulatoryAttributesSet>({
        productId: isText,
        ...regulatoryAttributes,
        by: maybe(isText),
      }),
      settings: { kind: 'product', id: payload => payload.productId },
      activity: ({ by, productId }) => ({ activityType: 'stock', staffMemberId: by, goodsId: productId }),
    },
    attributesOf,
  ),
  barcodeLinked: contributing<BarcodeLinked>(
    {
      version: 1,
      // `supersedes` and `baseUnits` aren't checked here: `barcodeOf` leaves them out if they make no sense.
      carries: fields<Omit<BarcodeLinked, 'supersedes' | 'baseUnits'>>({
        productId: isText,
        packLevel: isText,
        gtin: isText,
        by: isText,
      }),
      activity: ({ by, productId, gtin, packLevel }) => ({
        activityType: 'stock',
        staffMemberId: by,
        goodsId: productId,
        note: `${gtin} · ${packLevel}`,
      }),
    },
    barcodeOf,
  ),
  packLevelAdded: contributing<PackLevelAdded>(
    {
      version: 1,
      carries: fields<PackLevelAdded>({ productId: isText, packLevel: isPackLevel, by: isText }),
      activity: ({ by, productId, packLevel }) => ({
        activityType: 'stock',
        staffMemberId: by,
        goodsId: productId,
        note: packLevel.name,
      }),
    },
    packLevelOf,
  ),
  medicineClassSuggested: contributing<MedicineClassSuggested>(
    {
      version: 1,
      carries: fields<MedicineClassSuggested>({ productId: isText, medicineClass: isText, by: isText }),
      activity: ({ by, productId, medicineClass }) => ({
        activityType: 'stock',
        staffMemberId: by,
        goodsId: productId,
        note: medicineClass,
      }),
    },
    suggestedClassOf,
  ),
}

export const CONTRIBUTION_TYPES = Object.keys(contributionEntries)

const contributingTypes: ReadonlyMap<string, ContributingType<never>> = new Map(Object.entries(contributionEntries))

/**
 * What the entry contributes. Null if it is of another type, was written by a newer program than this one, or makes no sense.
 */
export const contributionOf = (entry: Entry): Contribution | null => {
  const type = contributingTypes.get(entry.type)
  if (!type || entry.version > type.version || !type.carries(entry.payload)) return null
  return type.contributed(entry as Entry<never>, replayPosition(entry))
}

export const applyContribution = async (trx: Transaction, fact: Contribution): Promise<void> => {
  switch (fact.kind) {
    case 'localProduct':
      await keepProduct(trx, {
        ...toProductRow(fact.productId, { ...fact, kind: fact.productKind ?? null }, fact.packLevels),
        business_id: fact.businessId,
      })
      for (const word of productWordsOf(fact)) await addWord(trx, { product_id: fact.productId, word })
      await settleProductPrices(trx, fact.productId)
      return
    case 'attributes':
      for (const field of REGULATORY_FIELDS) {
        if (fact[field] === undefined) continue
        const value = JSON.stringify(fact[field])
        await setAttribute(trx, { product_id: fact.productId, field, value, set_at: fact.at })
      }
      return
    case 'barcode':
      await linkBarcode(trx, {
        position: fact.at,
        gtin: fact.gtin,
        product_id: fact.productId,
        pack_level: fact.packLevel,
        supersedes: fact.supersedes,
        collected_at: fact.collectedAt ?? null,
        base_units: fact.baseUnits ?? null,
      })
      return
    case 'packLevel': {
      const added = {
        position: fact.at,
        product_id: fact.productId,
        name: fact.packLevel.name,
        level_word: standardWord(fact.packLevel.name),
        base_units: fact.packLevel.baseUnits,
        pharmacy_id: fact.pharmacyId,
      }
      await addLevel(trx, added)
      await settlePricesOfAdded(trx, added)
      return
    }
    case 'suggestedClass':
      await suggestClass(trx, { position: fact.at, product_id: fact.productId, medicine_class: fact.medicineClass })
  }
}

const heldProduct = prepared((db, p: { id: string }) => db.selectFrom('products').selectAll().where('id', '=', p.id))

const putProduct = prepared((db, row: Row<typeof products>) =>
  db
    .insertInto('products')
    .values(row)
    .onConflict(conflict => conflict.column('id').doUpdateSet(row)),
)

/** Keeps one of two products with the same id, which only a broken PC makes. Which one matters less than that all PCs agree. */
const keepProduct = async (trx: Transaction, row: Row<typeof products>): Promise<void> => {
  const held = await heldProduct.first(trx, { id: row.id })
  if (!held || textOf(row) < textOf(held)) await putProduct(trx, row)
}

/** Whether the form's product was added already. Refused when the same id was used for another product. */
export const isAddedAlready = async (trx: Transaction, row: Row<typeof products>): Promise<boolean> => {
  const held = await heldProduct.first(trx, { id: row.id })
  return held !== undefined && (textOf(row) === textOf(held) || refuseOtherwise())
}

/** The row as a text to compare. Half characters are replaced, since the database doesn't give them back either. */
const textOf = (row: Row<typeof products>): string =>
  canonicalJson(
    Object.fromEntries(
      Object.entries(row).map(([name, value]) => [name, typeof value === 'string' ? value.toWellFormed() : value]),
    ),
  )

const addWord = prepared((db, row: { product_id: string; word: string }) =>
  db
    .insertInto('product_words')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)

const setAttribute = latestStands(productSettings, 'set_at')

const standAttribute = prepared((db, p: Row<typeof productSettings>) =>
  db
    .updateTable('product_settings')
    .set({ value: p.value, set_at: p.set_at })
    .where('product_id', '=', p.product_id)
    .where('field', '=', p.field)
    .where('set_at', '<=', p.set_at),
)

export const productSettingKind: SettingKind = {
  fields: ['medicineClass', 'controlled', 'precursor', 'taxCategory'],
  // The value counts from this pharmacy's latest change on, even if an earlier one stands. The business's list repeats the
  // changes that didn't stand, and must not bring them back. A later change by another pharmacy still holds.
  stand: async (trx, id, field, { value, latest }) => {
    await standAttribute(trx, { product_id: id, field, value, set_at: latest })
  },
  known: { by: 'productId' },
}

/**
 * Keeps a link. If it comes again, only what was missing is added: the earliest collection, and a size where there was none.
 */
const linkBarcode = prepared((db, row: Row<typeof linkedBarcodes>) =>
  db
    .insertInto('linked_barcodes')
    .values(row)
    .onConflict(conflict =>
      conflict.column('position').doUpdateSet(({ eb, ref, fn }) => ({
        collected_at: eb
          .case()
          .when('linked_barcodes.collected_at', '<', ref('excluded.collected_at'))
          .then(ref('linked_barcodes.collected_at'))
          .else(fn.coalesce('excluded.collected_at', 'linked_barcodes.collected_at'))
          .end(),
        base_units: fn.coalesce('linked_barcodes.base_units', 'excluded.base_units'),
      })),
    ),
)

const addLevel = prepared((db, row: Row<typeof addedPackLevels>) =>
  db
    .insertInto('added_pack_levels')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)

const suggestClass = prepared((db, row: Row<typeof suggestedClasses>) =>
  db
    .insertInto('suggested_classes')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)
