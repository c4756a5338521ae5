/**
 * Loads copies of the Master Catalogue. One comes with the program. Newer ones are published in numbered parts, which are
 * fetched from the cloud or from another PC, kept until all are here, loaded, and passed on to other PCs. Callers hand in only
 * parts that they have checked against the cloud's signed manifest.
 */
import type { CatalogueProduct, MasterCatalogueCopy } from '@corvessa/country-pack-ghana'
import { prepared } from '../../database/prepared.ts'
import type { Db, Transaction } from '../../database/tables.ts'
import { readMeta, writeMeta } from '../../log/core-meta.ts'
import type { WriteEntries } from '../../log/write-entries.ts'
import { appliesNothing, entryType } from '../../projections/entry-type.ts'
import { isRecord, isWholeNumber, type Unchecked } from '../../vocabulary/checks.ts'
import { DomainError, refuse } from '../../vocabulary/refusal.ts'
import { trimmedText } from '../product-checks.ts'
import { inStretches } from './checked-copy.ts'
import {
  type ChangedProduct,
  changesForCopy,
  loadedSerial,
  newerCopy,
  replaceCopy,
  VERSION_META,
} from './master-catalogue.ts'

/** A published copy changed products that are stocked here. Every PC that loads the copy says so. */
export interface CatalogueChanged {
  serial: number
  version: string
  /** How many products have changed. `products` holds the first of them. */
  count: number
  products: ChangedProduct[]
}

const CHANGES_LISTED = 50
const NAMES_SHOWN = 3
const FIELDS_OF_CLASS = ['kind', 'medicineClass', 'controlled', 'precursor']

const firstNames = (products: readonly Unchecked<ChangedProduct>[]): string | null =>
  products
    .slice(0, NAMES_SHOWN)
    .flatMap(({ name, strength }) => (typeof name === 'string' ? [`${name} ${trimmedText(strength)}`.trim()] : []))
    .filter(name => name !== '')
    .join(', ') || null

const reachesClass = ({ fields }: Unchecked<ChangedProduct>): boolean =>
  Array.isArray(fields) && fields.some(field => FIELDS_OF_CLASS.includes(field))

export const catalogueCopyEntries = {
  catalogueChanged: entryType<CatalogueChanged>({
    version: 1,
    needs: null,
    exception: ({ payload: { serial, count, products } }) => {
      const listed = Array.isArray(products) ? products.filter(isRecord) : []
      return {
        kind: 'catalogueChange',
        count: Number.isSafeInteger(count) ? count : null,
        subject: firstNames(listed),
        spanKey: `catalogue:${serial}`,
        detail: listed.some(reachesClass) ? 'class' : 'details',
      }
    },
    activity: () => ({ activityType: 'stock' }),
    apply: appliesNothing,
  }),
}

export interface CatalogueCopies {
  /** The manifest of the copy held; the one that comes with the program has none. */
  loaded(): Promise<string | null>
  partsHeld(serial: number): Promise<number[]>
  part(serial: number, index: number): Promise<string | null>
  keepPart(serial: number, index: number, text: string): Promise<void>
  /** Loads a copy whose parts are all held. One that cannot be loaded is refused for good. */
  load(copy: { serial: number; version: string; parts: number; manifest: string }): Promise<boolean>
  refused(serial: number): Promise<boolean>
}

export interface MasterCatalogue {
  /**
   * Loads a copy that is complete already, or anew the one that is held, if damage has spoilt it. It records no entry, so that a
   * new PC can do it before it can sign.
   */
  loadMasterCatalogue(copy: MasterCatalogueCopy): Promise<{ loaded: boolean }>
  catalogueCopies: CatalogueCopies
}

export const MANIFEST_META = 'catalogueManifest'
const REFUSED_META = 'catalogueRefused'
const REFUSED_KEPT = 20

const placesOf = prepared((db, p: { serial: number }) =>
  db.selectFrom('catalogue_parts').select('idx').where('serial', '=', p.serial).orderBy('idx'),
)

const partAt = prepared((db, p: { serial: number; idx: number }) =>
  db.selectFrom('catalogue_parts').select('text').where('serial', '=', p.serial).where('idx', '=', p.idx),
)

const putPart = prepared((db, row: { serial: number; idx: number; text: string }) =>
  db
    .insertInto('catalogue_parts')
    .values(row)
    .onConflict(conflict => conflict.columns(['serial', 'idx']).doUpdateSet({ text: row.text })),
)

const dropOtherParts = async (trx: Transaction, serials: readonly number[]): Promise<void> => {
  await trx.deleteFrom('catalogue_parts').where('serial', 'not in', serials).execute()
}

const refusedSerials = async (db: Db): Promise<number[]> => {
  try {
    const listed: unknown = JSON.parse((await readMeta(db, REFUSED_META)) ?? '[]')
    return Array.isArray(listed) ? listed.filter(serial => isWholeNumber(serial, 0)) : []
  } catch {
    return []
  }
}

const checkPlace = (serial: unknown, index: unknown): void => {
  if (!isWholeNumber(serial, 1) || !isWholeNumber(index, 0)) {
    refuse('invalidCatalogue', "A catalogue part is a copy's serial and a whole-number index.")
  }
}

/** The products of all parts in their order, or null when a part cannot be read. */
const productsOfParts = async (texts: readonly string[]): Promise<Unchecked<CatalogueProduct>[] | null> => {
  const products: Unchecked<CatalogueProduct>[] = []
  for (const text of texts) {
    const listed = parsed(text)
    if (!Array.isArray(listed) || !listed.every(isRecord)) return null
    await inStretches(listed, product => products.push(product))
  }
  return products
}

const parsed = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

export const openMasterCatalogue = ({ db, writeEntries }: { db: Db; writeEntries: WriteEntries }): MasterCatalogue => {
  // One copy after another: each is compared with the one held before its transaction begins.
  let before: Promise<unknown> = Promise.resolve()
  const inTurn = <T>(work: () => Promise<T>): Promise<T> => {
    const done = before.then(work)
    before = done.catch(() => {})
    return done
  }

  const loadPublished = (copy: Unchecked<MasterCatalogueCopy>, manifest: string): Promise<boolean> =>
    inTurn(async () => {
      const newer = await newerCopy(db, copy)
      if (!newer) return false
      const changes = await changesForCopy(db, newer.rows)
      await writeEntries(async (trx, add) => {
        const changed = await replaceCopy(trx, newer, changes)
        await writeMeta(trx, MANIFEST_META, manifest)
        await dropOtherParts(trx, [newer.serial])
        if (changed.length === 0) return
        const { serial, version } = newer
        const products = changed.slice(0, CHANGES_LISTED)
        await add('catalogueChanged', { serial, version, count: changed.length, products })
      })
      return true
    })

  const refuseSerial = (serial: number): Promise<void> =>
    db.transaction().execute(async trx => {
      const refused = new Set([...(await refusedSerials(trx)), serial])
      await writeMeta(trx, REFUSED_META, JSON.stringify([...refused].slice(-REFUSED_KEPT)))
      await trx.deleteFrom('catalogue_parts').where('serial', '=', serial).execute()
    })

  /** The published copy that is held, if damage has spoilt some of what was made of its parts. */
  const spoiltCopy = async (): Promise<Unchecked<MasterCatalogueCopy> | null> => {
    const manifest = parsed((await readMeta(db, MANIFEST_META)) ?? '')
    if (!isRecord(manifest) || (await readMeta(db, VERSION_META)) !== null) return null
    const { serial, version, parts } = manifest
    const held = db.selectFrom('catalogue_parts').select('text').where('serial', '=', Number(serial))
    const texts = (await held.orderBy('idx').execute()).map(({ text }) => text)
    const isWhole = Array.isArray(parts) && parts.length === texts.length
    const products = isWhole ? await productsOfParts(texts) : null
    return products && { serial, version, products }
  }

  return {
    loadMasterCatalogue: copy =>
      inTurn(async () => {
        const held = await spoiltCopy()
        // An earlier version of the program may have taken what this one refuses.
        const newer = (held && (await newerCopy(db, held).catch(unfit))) || (await newerCopy(db, copy))
        if (!newer) return { loaded: false }
        const changes = await changesForCopy(db, newer.rows)
        await db.transaction().execute(trx => replaceCopy(trx, newer, changes))
        return { loaded: true }
      }),

    catalogueCopies: {
      loaded: () => readMeta(db, MANIFEST_META),
      partsHeld: async serial => (await placesOf(db, { serial })).map(({ idx }) => idx),
      part: async (serial, index) => (await partAt.first(db, { serial, idx: index }))?.text ?? null,
      refused: async serial => (await refusedSerials(db)).includes(serial),

      keepPart: async (serial, index, text) => {
        checkPlace(serial, index)
        if (typeof text !== 'string') refuse('invalidCatalogue', 'A catalogue part is text.')
        await db.transaction().execute(async trx => {
          await putPart(trx, { serial, idx: index, text })
          await dropOtherParts(trx, [serial, await loadedSerial(trx)])
        })
      },

      load: async ({ serial, version, parts, manifest }) => {
        checkPlace(serial, 0)
        if (!isWholeNumber(parts, 1)) refuse('invalidCatalogue', 'A catalogue copy has at least one part.')
        const held = db.selectFrom('catalogue_parts').select('text').where('serial', '=', serial)
        const texts = await held.where('idx', '<', parts).orderBy('idx').execute()
        if (texts.length !== parts) throw new Error("A catalogue copy's parts aren't all held.")
        const products = await productsOfParts(texts.map(({ text }) => text))
        const loaded = products !== null && (await loadPublished({ serial, version, products }, manifest).catch(unfit))
        if (!loaded && serial !== (await loadedSerial(db))) await refuseSerial(serial)
        return loaded
      },
    },
  }
}

/** A copy that breaks the rules is not loaded. Any other failure is thrown, and the copy is tried again later. */
const unfit = (error: unknown): false => {
  if (error instanceof DomainError && error.code === 'invalidCatalogue') return false
  throw error
}

const provided = async (): Promise<never> => {
  throw new Error("This core's Master Catalogue is provided by its host: it loads no copy.")
}

/** For a host that keeps the Master Catalogue itself. */
export const providedMasterCatalogue: MasterCatalogue = {
  loadMasterCatalogue: provided,
  catalogueCopies: {
    loaded: async () => null,
    partsHeld: async () => [],
    part: async () => null,
    refused: async () => false,
    keepPart: provided,
    load: provided,
  },
}
