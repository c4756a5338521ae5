/**
 * When the Master Catalogue changes the packs of a stocked product, the pharmacy uses the new ones or keeps its own.
 *
 * There is a change as long as a pack that the stock item keeps, or that was priced here with its size, is not in the
 * catalogue's list under its name or that name's standard spelling, with the same size. It is found by searching the list's
 * text, and nothing is stored for it. A pack that the catalogue has only gained is no change.
 */
import { sql } from 'kysely'
import { holdsText } from '../../database/dialect.ts'
import { keptAnswer } from '../../database/noted-changes.ts'
import { asOfOneMoment } from '../../database/one-moment.ts'
import { put } from '../../database/standing.ts'
import { table, text } from '../../database/table.ts'
import type { Db } from '../../database/tables.ts'
import type { RequireActor, WriteAs } from '../../people/actor.ts'
import { appliesNothing, entryType } from '../../projections/entry-type.ts'
import { type ListPage, optionalText, pageSize, wordsToFind } from '../../vocabulary/lists.ts'
import { offsetPage, readOffset } from '../../vocabulary/paging.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { loadedCopy } from '../master-catalogue/master-catalogue.ts'
import { readProducts } from '../products.ts'
import { hasWords, searchWords } from '../words.ts'
import { choosesLevels, type Decision, readDecision, subjectOf } from './chosen-levels.ts'
import { levelsText } from './kept-levels.ts'
import { keptLevels, type PackLevel, packLevelNamed } from './pack-levels.ts'

/** A declined change is not offered again until the catalogue's pack levels are others than these. */
export const packLevelDeclines = table(
  'pack_level_declines',
  {
    pharmacy_id: text,
    stock_item_id: text,
    /** JSON, written as the catalogue product's own so that the two compare as text. */
    levels: text,
    position: text,
  },
  ['pharmacy_id', 'stock_item_id'],
)

export interface PackLevelsDecided extends Decision {
  by: string
}

export interface PackLevelChangesDeps {
  db: Db
  scope: Scope
  writeAs: WriteAs
  requireActor: RequireActor
}

/** How the catalogue has changed a pack of the stock item, in base units. */
export interface LevelChange {
  name: string
  from: number
  /** Null when the catalogue no longer lists it. */
  to: number | null
}

export interface PackLevelChangeView {
  stockItemId: string
  productId: string
  name: string
  strength: string | null
  baseUnit: string
  /** The packs that the stock item is sold in now. */
  kept: PackLevel[]
  /** The catalogue's packs. */
  proposed: PackLevel[]
  changes: LevelChange[]
  declined: boolean
}

export const openPackLevelChanges = ({ db, scope, writeAs, requireActor }: PackLevelChangesDeps) => {
  const { pharmacyId } = scope

  const decide = (type: 'packLevelsAccepted' | 'packLevelsDeclined') => async (decision: Decision) => {
    const { stockItemId, levels } =
      readDecision(decision) ?? refuse('packLevelsChanged', 'Name a Stock Item and the Pack Levels that were shown.')
    await writeAs('editStockItems', async (trx, add, { staff }) => {
      const change = await differing(trx, pharmacyId).where('item.id', '=', stockItemId).executeTakeFirst()
      const mayDecide = type === 'packLevelsAccepted' || !change?.declined
      if (!mayDecide || change?.levels !== levelsText(levels)) {
        refuse('packLevelsChanged', 'The Pack Levels changed again, or were decided already.')
      }
      await add(type, { stockItemId, levels, by: staff.staffMemberId })
    })
    return {}
  }

  /** Kept for the badge and all pages of the list, until something changes. */
  const changed = keptAnswer<readonly ChangedItem[]>()
  const readChanged = async (db: Db) => {
    const tables = ['stock_items', 'stock_item_levels', 'stock_item_priced_levels', 'pack_level_declines'] as const
    return changed(db, { tables, copy: await loadedCopy(db) }, () => itemsWithChanges(db, pharmacyId))
  }

  return {
    /** For the badge. */
    countPackLevelChanges: async (db: Db): Promise<number> =>
      (await readChanged(db)).filter(({ declined }) => !declined).length,

    commands: {
      /** The stock item is sold by the catalogue's packs from now on. */
      acceptPackLevels: decide('packLevelsAccepted'),

      /** Keeps the pharmacy's packs, until the catalogue's change again. */
      declinePackLevels: decide('packLevelsDeclined'),
    },

    queries: {
      packLevelChanges: async (question: {
        declined?: boolean
        text?: string
        limit?: number
        after?: string | null
      }): Promise<ListPage<PackLevelChangeView>> => {
        await requireActor(db, 'editStockItems')
        const declined = question.declined === true
        const offset = readOffset(question.after)
        const limit = pageSize(question.limit)
        const words = wordsToFind(searchWords(optionalText(question.text, 'Words to find')))
        return asOfOneMoment(db, async db => {
          const all = (await readChanged(db)).filter(
            item => Boolean(item.declined) === declined && hasWords(item, words),
          )
          const { rows, ...page } = offsetPage(all.slice(offset, offset + limit + 1), offset, limit, all.length)
          const ids = rows.map(({ productId }) => productId)
          const products = await readProducts(db, scope, ids)
          const { kept, priced } = await keptLevels(db, pharmacyId, ids)
          const views = rows.flatMap(({ stockItemId, productId, levels }): PackLevelChangeView[] => {
            const product = products.get(productId)
            if (!product) return []
            const { name, strength, baseUnit } = product
            const here = [...(kept.get(productId) ?? []), ...(priced.get(productId) ?? [])]
            const proposed: PackLevel[] = JSON.parse(levels)
            const changes = differences(here, proposed)
            return [{ stockItemId, productId, name, strength, baseUnit, kept: here, proposed, changes, declined }]
          })
          return { ...page, rows: views }
        })
      },
    },
  }
}

const differences = (kept: readonly PackLevel[], proposed: readonly PackLevel[]): LevelChange[] =>
  kept.flatMap(({ name, baseUnits: from }) => {
    const to = packLevelNamed(proposed, name)?.baseUnits ?? null
    return to === from ? [] : [{ name, from, to }]
  })

/** The pharmacy's stock items with a change, decided or not. */
const differing = (db: Db, pharmacyId: string) => {
  const listed = sql.ref<string>('listed.pack_levels')
  const lacks = (table: 'stock_item_levels' | 'stock_item_priced_levels') =>
    sql<boolean>`exists (select 1 from ${sql.table(table)} as level
      where level.pharmacy_id = item.pharmacy_id and level.stock_item_id = item.id
      and not ${holdsText(db, listed, sql.ref('level.token'))}
      and not ${holdsText(db, listed, sql.ref('level.standard_token'))})`
  return db
    .selectFrom('stock_items as item')
    .innerJoin('catalogue_products as listed', 'listed.id', 'item.product_id')
    .where('item.pharmacy_id', '=', pharmacyId)
    .where(({ or }) => or([lacks('stock_item_levels'), lacks('stock_item_priced_levels')]))
    .select(['item.id as stockItemId', 'item.product_id as productId', 'listed.name', 'listed.strength'])
    .select(['listed.pack_levels as levels', isDeclined.as('declined')])
}

type ChangedItem = Awaited<ReturnType<typeof itemsWithChanges>>[number]

/** Sorted by name. This goes through everything that is stocked. */
export const itemsWithChanges = (db: Db, pharmacyId: string) =>
  differing(db, pharmacyId)
    .orderBy(sql`lower(listed.name)`)
    .orderBy(sql`coalesce(listed.strength, '')`)
    .orderBy('item.id')
    .execute()

const isDeclined = sql<boolean>`exists (select 1 from pack_level_declines as decline
  where decline.pharmacy_id = item.pharmacy_id and decline.stock_item_id = item.id
  and decline.levels = listed.pack_levels)`

const putDecline = put(packLevelDeclines)

export const packLevelChangeEntries = {
  packLevelsAccepted: entryType<PackLevelsDecided>({
    version: 1,
    needs: 'editStockItems',
    changes: choosesLevels,
    activity: ({ by, stockItemId }) => ({ activityType: 'stock', staffMemberId: by, goodsId: stockItemId }),
    apply: appliesNothing,
  }),

  packLevelsDeclined: entryType<PackLevelsDecided>({
    version: 1,
    needs: 'editStockItems',
    changes: {
      subject: payload => subjectOf('declinedLevels', payload),
      stand: async (trx, { payload: { stockItemId, levels }, pharmacyId }, position) => {
        await putDecline(trx, {
          pharmacy_id: pharmacyId,
          stock_item_id: stockItemId,
          levels: levelsText(levels),
          position,
        })
      },
    },
    activity: ({ by, stockItemId }) => ({ activityType: 'stock', staffMemberId: by, goodsId: stockItemId }),
    apply: appliesNothing,
  }),
}
