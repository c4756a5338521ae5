/**
 * The pharmacies of one business do not exchange their entries. The cloud numbers what all of them contributed to product
 * knowledge in one list, and serves it in signed pages. Each PC holds the pages without a gap from the first item on, hands
 * them on to other PCs as they came, and applies them again after every rebuild.
 *
 * When the cloud numbers the list anew, the pages of the later numbering take the place of all others. What earlier pages said
 * stays, and applying it again changes nothing.
 */
import { isDatabaseFailure } from '../database/failure.ts'
import { underSavepoint } from '../database/savepoint.ts'
import { bigint, table, text } from '../database/table.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { readMeta, writeMeta } from '../log/core-meta.ts'
import { readLog } from '../log/reads.ts'
import { fields, isCount, isFlag, listOf, orNone } from '../projections/payload-fields.ts'
import { isRecord, isWholeNumber, unsafeText } from '../vocabulary/checks.ts'
import { applyContribution, CONTRIBUTION_TYPES, type Contribution, contributionOf } from './contributions.ts'
import { normalizeGtin } from './gtin.ts'
import type { PackLevel } from './pack-levels/pack-levels.ts'

/** The business's contributions as the cloud sent them, to be applied again after every rebuild. */
export const contributionPages = table(
  'contribution_pages',
  {
    /** How many contributions came before the page. */
    after_seq: bigint,
    last_seq: bigint,
    business_id: text,
    text,
  },
  ['after_seq'],
)

const CONTRIBUTION_TEXT_MAX = 1000
const PACK_LEVELS_MAX = 50
const POSITION = /^\d{17}\|[^|\p{Cc}]{1,200}\|\d{12}$/u

type Item = Readonly<Record<string, unknown>>

const isText = (value: unknown): value is string =>
  typeof value === 'string' && value.length >= 1 && value.length <= CONTRIBUTION_TEXT_MAX && !unsafeText(value)

const isTextOrNull = orNone(isText)
const isPosition = (value: unknown): value is string => typeof value === 'string' && POSITION.test(value)
const isLevel = fields<PackLevel>({ name: isText, baseUnits: isCount })
const isLevelList = listOf(isLevel)

const localProductOf = (item: Item) => {
  const { businessId, name, strength, form, baseUnit, medicineClass, taxCategory, controlled, precursor } = item
  const { packLevels, productKind } = item
  if (!isText(businessId) || !isText(name) || !isText(baseUnit)) return null
  if (!isLevelList(packLevels) || packLevels.length === 0 || packLevels.length > PACK_LEVELS_MAX) return null
  if (!isTextOrNull(strength) || !isTextOrNull(form)) return null
  if (!isTextOrNull(medicineClass) || !isTextOrNull(taxCategory)) return null
  if (!isFlag(controlled) || !isFlag(precursor)) return null
  if (productKind !== undefined && !isText(productKind)) return null
  const product = { businessId, name, strength, form, baseUnit, packLevels }
  const attributes = { medicineClass, taxCategory, controlled, precursor }
  return { kind: 'localProduct' as const, ...product, ...attributes, ...(productKind && { productKind }) }
}

const attributesOf = ({ medicineClass, taxCategory, controlled, precursor }: Item) => {
  if (medicineClass !== undefined && !isTextOrNull(medicineClass)) return null
  if (taxCategory !== undefined && !isTextOrNull(taxCategory)) return null
  if (controlled !== undefined && !isFlag(controlled)) return null
  if (precursor !== undefined && !isFlag(precursor)) return null
  return {
    kind: 'attributes' as const,
    ...(medicineClass !== undefined && { medicineClass }),
    ...(taxCategory !== undefined && { taxCategory }),
    ...(controlled !== undefined && { controlled }),
    ...(precursor !== undefined && { precursor }),
  }
}

const barcodeOf = ({ packLevel, gtin, supersedes, collectedAt, baseUnits }: Item) => {
  if (!isText(packLevel) || typeof gtin !== 'string' || normalizeGtin(gtin) !== gtin) return null
  if (supersedes !== null && !isPosition(supersedes)) return null
  if (collectedAt !== undefined && !isWholeNumber(collectedAt, 1)) return null
  return {
    kind: 'barcode' as const,
    packLevel,
    gtin,
    supersedes,
    ...(collectedAt !== undefined && { collectedAt }),
    // A link whose size makes no sense is still a link.
    ...(isWholeNumber(baseUnits, 1) && { baseUnits }),
  }
}

const factOf = (item: Item) => {
  switch (item.kind) {
    case 'localProduct':
      return localProductOf(item)
    case 'attributes':
      return attributesOf(item)
    case 'barcode':
      return barcodeOf(item)
    case 'packLevel': {
      const { packLevel, pharmacyId } = item
      if (!isLevel(packLevel) || !isText(pharmacyId)) return null
      return { kind: 'packLevel' as const, packLevel, pharmacyId }
    }
    case 'suggestedClass':
      return isText(item.medicineClass) ? { kind: 'suggestedClass' as const, medicineClass: item.medicineClass } : null
    default:
      return null
  }
}

/** An item of a page as a contribution, or null when it cannot be one. */
export const checkContribution = (item: unknown): Contribution | null => {
  if (!isRecord(item) || !isPosition(item.at) || !isText(item.productId)) return null
  const fact = factOf(item)
  return fact && { at: item.at, productId: item.productId, ...fact }
}

/** Applies an item of a page. One that can't be applied is skipped, and the list goes on behind it. */
const applyFromPage = async (trx: Transaction, businessId: string, item: unknown): Promise<void> => {
  const fact = checkContribution(item)
  if (!fact || (fact.kind === 'localProduct' && fact.businessId !== businessId)) return
  try {
    await underSavepoint(trx, 'contribution', () => applyContribution(trx, fact))
  } catch (error) {
    if (isDatabaseFailure(error)) throw error
  }
}

const HELD_META = 'contributionsHeld'
export const EPOCH_META = 'contributionsEpoch'
const SINCE_META = 'contributionsSince'

/** The numbering of which this PC holds pages: how many of its items are held, its name, and since when it counts. */
interface Numbering {
  held: number
  epoch: string | null
  since: number | null
}

export interface HeldContributions extends Numbering {
  /** The position of the last item held. */
  last: string | null
}

const numberingIn = async (db: Db): Promise<Numbering> => {
  const held = Number(await readMeta(db, HELD_META))
  const epoch = await readMeta(db, EPOCH_META)
  const since = Number((await readMeta(db, SINCE_META)) ?? Number.NaN)
  return {
    held: isWholeNumber(held, 0) ? held : 0,
    epoch,
    since: epoch !== null && Number.isSafeInteger(since) ? since : null,
  }
}

/** The page that holds the item after the first `after` ones. */
const pageWith = (db: Db, after: number) =>
  db
    .selectFrom('contribution_pages')
    .select(['after_seq', 'text'])
    .where('after_seq', '<=', after)
    .where('last_seq', '>', after)
    .orderBy('last_seq', 'desc')
    .limit(1)
    .executeTakeFirst()

/** The items of a page. None if it can't be read: it must not keep the records from opening. */
const itemsIn = (text: string): unknown[] => {
  try {
    const page: unknown = JSON.parse(text)
    return isRecord(page) && Array.isArray(page.items) ? page.items : []
  } catch {
    return []
  }
}

export interface ContributionPage {
  /** How many items of the numbering come before the first of these. */
  after: number
  items: readonly unknown[]
  /** The page as it came, with its signature. */
  text: string
  epoch: string
  since: number
}

const isPage = ({ after, items, text, epoch, since }: { readonly [Field in keyof ContributionPage]: unknown }) =>
  isWholeNumber(after, 0) &&
  Array.isArray(items) &&
  typeof text === 'string' &&
  typeof epoch === 'string' &&
  epoch !== '' &&
  Number.isSafeInteger(since)

/**
 * Changes to the page's numbering if that is later than the one held. Answers how many of its items are held then, or null if
 * it is an earlier one.
 */
const turnTo = async (trx: Transaction, { epoch, since }: ContributionPage): Promise<number | null> => {
  const held = await numberingIn(trx)
  if (epoch === held.epoch) return held.held
  if (held.epoch !== null && held.since !== null && since <= held.since) return null
  await trx.deleteFrom('contribution_pages').execute()
  await writeMeta(trx, EPOCH_META, epoch)
  await writeMeta(trx, SINCE_META, String(since))
  await writeMeta(trx, HELD_META, '0')
  return 0
}

export const openContributionPages = ({ db, businessId }: { db: Db; businessId: string }) => ({
  held: async (): Promise<HeldContributions> => {
    const numbering = await numberingIn(db)
    const { held } = numbering
    const page = held > 0 ? await pageWith(db, held - 1) : undefined
    const item = page && itemsIn(page.text)[held - 1 - page.after_seq]
    return { ...numbering, last: isRecord(item) && typeof item.at === 'string' ? item.at : null }
  },

  /** The page that holds the item after the first `after` ones, as it came from the cloud. */
  page: async (after: number): Promise<string | null> =>
    isWholeNumber(after, 0) ? ((await pageWith(db, after))?.text ?? null) : null,

  /** Takes in a page that was checked, if it goes on from what is held. Answers how many items are held then. */
  take: async (page: ContributionPage): Promise<number> => {
    if (!isPage(page)) return (await numberingIn(db)).held
    const { after, items, text } = page
    const last = after + items.length
    return db.transaction().execute(async trx => {
      const held = await turnTo(trx, page)
      if (held === null) return (await numberingIn(trx)).held
      if (after > held || last <= held) return held
      await trx
        .insertInto('contribution_pages')
        .values({ after_seq: after, last_seq: last, business_id: businessId, text })
        .onConflict(conflict =>
          conflict
            .column('after_seq')
            .doUpdateSet({ last_seq: last, business_id: businessId, text })
            .where('contribution_pages.last_seq', '<', last),
        )
        .execute()
      for (const item of items.slice(held - after)) await applyFromPage(trx, businessId, item)
      await writeMeta(trx, HELD_META, String(last))
      return last
    })
  },

  /** The contributions in this PC's own log. */
  ofLog: async (): Promise<Contribution[]> =>
    (await readLog(db, CONTRIBUTION_TYPES)).map(contributionOf).filter(fact => fact !== null),
})

/** Applies all pages again after a rebuild, which has only read this PC's own log. */
export const reapplyContributionPages = async (trx: Transaction): Promise<void> => {
  const pages = trx.selectFrom('contribution_pages').select(['after_seq', 'last_seq', 'business_id', 'text'])
  let applied = 0
  for (const page of await pages.orderBy('after_seq').execute()) {
    if (page.after_seq > applied || page.last_seq <= applied) continue
    const items = itemsIn(page.text).slice(applied - page.after_seq, page.last_seq - page.after_seq)
    for (const item of items) await applyFromPage(trx, page.business_id, item)
    applied = page.last_seq
  }
}
