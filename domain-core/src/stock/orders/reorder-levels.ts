/**
 * A stock item's reorder level: the quantity below which it is suggested for ordering again. It is a setting: of changes
 * made on PCs that were apart, the one made last stands.
 */
import { prepared } from '../../database/prepared.ts'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import { latestStands } from '../../database/standing.ts'
import { bigint, orNull, table, text } from '../../database/table.ts'
import type { Db } from '../../database/tables.ts'
import type { WriteAs } from '../../people/actor.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, isText } from '../../projections/payload-fields.ts'
import type { SettingKind } from '../../projections/setting-kind.ts'
import { isWholeNumber } from '../../vocabulary/checks.ts'
import { REORDER_LEVEL_MAX, REORDER_LEVEL_MIN } from '../../vocabulary/lists.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'

export const reorderLevels = table(
  'reorder_levels',
  { pharmacy_id: text, stock_item_id: text, level: orNull(bigint), set_at: text },
  ['pharmacy_id', 'stock_item_id'],
)

export interface ReorderLevelSet {
  pharmacyId: string
  stockItemId: string
  /** In base units; null for none. */
  reorderLevel: number | null
  by: string
}

export interface ReorderLevelsDeps {
  scope: Scope
  writeAs: WriteAs
}

export const openReorderLevels = ({ scope, writeAs }: ReorderLevelsDeps) => {
  const { pharmacyId } = scope
  return {
    commands: {
      setReorderLevel: async ({ stockItemId, reorderLevel }: { stockItemId: string; reorderLevel: number | null }) => {
        if (reorderLevel !== null && !isReorderLevel(reorderLevel)) {
          const [least, most] = [REORDER_LEVEL_MIN, REORDER_LEVEL_MAX]
          refuse('invalidSetting', `A reorder level is ${least} to ${most} Base Units, in whole units, or none.`)
        }
        await writeAs('editStockItems', async (trx, add, { staff }) => {
          const item = typeof stockItemId === 'string' && (await itemHere.first(trx, { stockItemId, pharmacyId }))
          if (!item) refuse('unknownStockItem', `No Stock Item ${stockItemId} here.`)
          if ((await reorderLevelOf(trx, scope, stockItemId)) === reorderLevel) return
          await add('reorderLevelSet', { pharmacyId, stockItemId, reorderLevel, by: staff.staffMemberId })
        })
        return {}
      },
    },
  }
}

const isReorderLevel = (level: unknown): level is number =>
  isWholeNumber(level, REORDER_LEVEL_MIN) && level <= REORDER_LEVEL_MAX

const levelOf = (value: unknown): number | null => (isReorderLevel(value) ? value : null)

/** The reorder level of each of the stock items that has one. */
export const readReorderLevels = async (
  db: Db,
  { pharmacyId }: Scope,
  stockItemIds: readonly string[],
): Promise<Map<string, number>> =>
  new Map(
    (await storedLevels(db, { pharmacyId }, stockItemIds)).flatMap(({ stock_item_id, level }) =>
      isReorderLevel(level) ? [[stock_item_id, level]] : [],
    ),
  )

export const reorderLevelOf = async (db: Db, scope: Scope, stockItemId: string): Promise<number | null> =>
  (await readReorderLevels(db, scope, [stockItemId])).get(stockItemId) ?? null

/** An entry with a level that isn't allowed clears the reorder level. */
export const reorderLevelEntries = {
  reorderLevelSet: entryType<ReorderLevelSet>({
    version: 1,
    carries: fields<Omit<ReorderLevelSet, 'reorderLevel'>>({ pharmacyId: isText, stockItemId: isText, by: isText }),
    needs: 'editStockItems',
    settings: { kind: 'stockItem', id: ({ stockItemId }) => stockItemId },
    activity: ({ by, stockItemId }) => ({ activityType: 'stock', staffMemberId: by, goodsId: stockItemId }),
    apply: async (trx, { pharmacyId: pharmacy_id, payload: { stockItemId, reorderLevel } }, position) => {
      await setLevel(trx, { pharmacy_id, stock_item_id: stockItemId, level: levelOf(reorderLevel), set_at: position })
    },
  }),
}

export const stockItemSettingKind: SettingKind = {
  fields: ['reorderLevel'],
  stand: async (trx, stockItemId, _field, { value, position: at }) => {
    await standLevel(trx, { stockItemId, level: levelOf(JSON.parse(value)), at })
  },
  known: { by: 'stockItemId' },
}

const setLevel = latestStands(reorderLevels, 'set_at')

const standLevel = prepared((db, p: { stockItemId: string; level: number | null; at: string }) =>
  db.updateTable('reorder_levels').set({ level: p.level, set_at: p.at }).where('stock_item_id', '=', p.stockItemId),
)

const storedLevels = preparedForTexts((db, p: { pharmacyId: string }, stockItemIds) =>
  db
    .selectFrom('reorder_levels')
    .select(['stock_item_id', 'level'])
    .where('pharmacy_id', '=', p.pharmacyId)
    .where('stock_item_id', 'in', stockItemIds),
)

const itemHere = prepared((db, p: { stockItemId: string; pharmacyId: string }) =>
  db.selectFrom('stock_items').select('id').where('id', '=', p.stockItemId).where('pharmacy_id', '=', p.pharmacyId),
)
