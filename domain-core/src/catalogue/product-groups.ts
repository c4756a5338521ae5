/**
 * Groups in which a pharmacy arranges its products, shown above the sale screen's tiles. The country pack's starter groups
 * stand without any entry.
 *
 * The entries that name, add and delete a group may come in any order. A group once deleted stays deleted.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { prepared } from '../database/prepared.ts'
import { put } from '../database/standing.ts'
import { orNull, type Row, table, text } from '../database/table.ts'
import type { Db } from '../database/tables.ts'
import { byCodeUnits } from '../log/position.ts'
import { formId, refuseOtherwise } from '../log/sent-again.ts'
import type { ActivityLine } from '../oversight/activity-line.ts'
import type { WriteAs } from '../people/actor.ts'
import { appliesNothing, type ChangesOf, entryType } from '../projections/entry-type.ts'
import { fields, isText, listOf } from '../projections/payload-fields.ts'
import { PRODUCT_GROUP_NAME_MAX } from '../vocabulary/lists.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'

export const productGroups = table(
  'product_groups',
  {
    pharmacy_id: text,
    /** A starter group's is "starter:" and its key. */
    group_id: text,
    name: orNull(text),
    name_set_at: orNull(text),
    added_at: orNull(text),
    deleted_at: orNull(text),
  },
  ['pharmacy_id', 'group_id'],
)

export const productGroupOrders = table(
  'product_group_orders',
  {
    pharmacy_id: text,
    /** JSON list. */
    group_ids: text,
    set_at: text,
  },
  ['pharmacy_id'],
)

export interface ProductGroupNamed {
  pharmacyId: string
  groupId: string
  name: string
  by: string
}

export interface ProductGroupsReordered {
  pharmacyId: string
  groupIds: string[]
  by: string
}

/** A group that isn't deleted. */
export interface ProductGroup {
  groupId: string
  name: string
  /** The country pack's key of a starter group. */
  starterKey: string | null
}

export const STARTER_GROUP_PREFIX = 'starter:'

export interface ProductGroupsDeps {
  scope: Scope
  ids: { next(): string }
  countryPack: CountryPack
  writeAs: WriteAs
}

export const openProductGroups = ({ scope, ids, countryPack, writeAs }: ProductGroupsDeps) => {
  const { pharmacyId } = scope

  return {
    commands: {
      addProductGroup: async (group: {
        /** Made by the form: sent again under the same id, it is added once. */
        groupId?: string
        name: string
      }) => {
        const groupId = formId(group.groupId, ids)
        await writeAs('editStockItems', async (trx, add, { staff }) => {
          const groups = await readGroups(trx, scope, countryPack)
          const held = groups.find(one => one.groupId === groupId)
          const others = groups.filter(one => one !== held)
          const name = checkName(group.name, others)
          if (held?.name === name) return
          const wasDeleted = (await groupRows(trx, { pharmacy: pharmacyId })).some(row => row.group_id === groupId)
          if (held || wasDeleted) refuseOtherwise()
          await add('productGroupAdded', { pharmacyId, groupId, name, by: staff.staffMemberId })
        })
        return { groupId }
      },

      renameProductGroup: async (group: { groupId: string; name: string }) => {
        await writeAs('editStockItems', async (trx, add, { staff }) => {
          const groups = await readGroups(trx, scope, countryPack)
          const held = groupAmong(groups, group.groupId)
          const others = groups.filter(one => one !== held)
          const name = checkName(group.name, others)
          if (name === held.name) return
          await add('productGroupRenamed', { pharmacyId, groupId: held.groupId, name, by: staff.staffMemberId })
        })
        return {}
      },

      deleteProductGroup: async (group: { groupId: string }) => {
        await writeAs('editStockItems', async (trx, add, { staff }) => {
          const { groupId, name } = groupAmong(await readGroups(trx, scope, countryPack), group.groupId)
          await add('productGroupDeleted', { pharmacyId, groupId, name, by: staff.staffMemberId })
        })
        return {}
      },

      reorderProductGroups: async (order: { groupIds: string[] }) => {
        await writeAs('editStockItems', async (trx, add, { staff }) => {
          const current = (await readGroups(trx, scope, countryPack)).map(({ groupId }) => groupId)
          const groupIds = Array.isArray(order.groupIds) ? order.groupIds : []
          const listed = new Set(groupIds)
          if (groupIds.length !== current.length || !current.every(id => listed.has(id))) {
            refuse(
              'productGroupsChanged',
              'A new order lists every Product Group here, once each: they have changed since.',
            )
          }
          if (groupIds.every((id, place) => id === current[place])) return
          await add('productGroupsReordered', { pharmacyId, groupIds, by: staff.staffMemberId })
        })
        return {}
      },
    },
  }
}

export const groupAmong = (groups: readonly ProductGroup[], groupId: unknown): ProductGroup =>
  groups.find(group => group.groupId === groupId) ?? refuse('unknownProductGroup', `No Product Group ${groupId} here.`)

const checkName = (value: unknown, others: readonly ProductGroup[]): string => {
  const name = typeof value === 'string' ? value.trim() : ''
  if (name === '') refuse('invalidProductGroup', 'A Product Group needs a name.')
  if (name.length > PRODUCT_GROUP_NAME_MAX) {
    refuse('invalidProductGroup', `A Product Group's name is at most ${PRODUCT_GROUP_NAME_MAX} characters.`)
  }
  const compared = (text: string) => text.toLocaleLowerCase('en')
  if (others.some(other => compared(other.name) === compared(name))) {
    refuse('productGroupNameTaken', `There is already a Product Group called "${name}" here.`)
  }
  return name
}

const groupRows = prepared((db, p: { pharmacy: string }) =>
  db.selectFrom('product_groups').selectAll().where('pharmacy_id', '=', p.pharmacy),
)

const orderOf = prepared((db, p: { pharmacy: string }) =>
  db.selectFrom('product_group_orders').select('group_ids').where('pharmacy_id', '=', p.pharmacy),
)

/**
 * The pharmacy's groups in the order that was chosen last. Groups added since then follow, in the order in which they were
 * added.
 */
export const readGroups = async (
  db: Db,
  { pharmacyId: pharmacy }: Scope,
  { starterProductGroups }: Pick<CountryPack, 'starterProductGroups'>,
): Promise<ProductGroup[]> => {
  const rows = await groupRows(db, { pharmacy })
  const byId = new Map(rows.map(row => [row.group_id, row]))
  const starters = starterProductGroups.flatMap(({ key, name }): ProductGroup[] => {
    const groupId = STARTER_GROUP_PREFIX + key
    const row = byId.get(groupId)
    return row?.deleted_at ? [] : [{ groupId, name: row?.name ?? name, starterKey: key }]
  })
  const added = rows
    .filter(row => row.added_at !== null && row.deleted_at === null && !row.group_id.startsWith(STARTER_GROUP_PREFIX))
    .sort((a, b) => byCodeUnits(`${a.added_at}|${a.group_id}`, `${b.added_at}|${b.group_id}`))
    .map((row): ProductGroup => ({ groupId: row.group_id, name: row.name ?? '', starterKey: null }))
  const order = await orderOf.first(db, { pharmacy })
  const chosen: string[] = order ? JSON.parse(order.group_ids) : []
  const places = new Map(chosen.map((id, place) => [id, place]))
  const placeOf = ({ groupId }: ProductGroup) => places.get(groupId) ?? chosen.length
  return [...starters, ...added].sort((a, b) => placeOf(a) - placeOf(b))
}

type Mark = Pick<Row<typeof productGroups>, 'pharmacy_id' | 'group_id'> & { position: string }

const UNNAMED = { name: null, name_set_at: null, added_at: null, deleted_at: null }

/** Notes the position at which a group was added or deleted. The earliest stands. */
const mark = (column: 'added_at' | 'deleted_at') =>
  prepared((db, { pharmacy_id, group_id, position }: Mark) =>
    db
      .insertInto('product_groups')
      .values({ ...UNNAMED, pharmacy_id, group_id, [column]: position })
      .onConflict(conflict =>
        conflict
          .columns(['pharmacy_id', 'group_id'])
          .doUpdateSet({ [column]: position })
          .where(({ eb, or }) =>
            or([eb(`product_groups.${column}`, 'is', null), eb(`product_groups.${column}`, '>', position)]),
          ),
      ),
  )

const markAdded = mark('added_at')
const markDeleted = mark('deleted_at')

const nameGroup = prepared((db, { pharmacy_id, group_id, position, name }: Mark & { name: string }) =>
  db
    .insertInto('product_groups')
    .values({ ...UNNAMED, pharmacy_id, group_id, name, name_set_at: position })
    .onConflict(conflict => conflict.columns(['pharmacy_id', 'group_id']).doUpdateSet({ name, name_set_at: position })),
)

const putOrder = put(productGroupOrders)

const isNamed = fields<ProductGroupNamed>({ pharmacyId: isText, groupId: isText, name: isText, by: isText })

const names: ChangesOf<ProductGroupNamed> = {
  subject: ({ groupId }) => ({ kind: 'productGroupName', id: groupId }),
  stand: async (trx, { pharmacyId, payload: { groupId, name } }, position) => {
    await nameGroup(trx, { pharmacy_id: pharmacyId, group_id: groupId, name, position })
  },
}

const groupLine = ({ by, name }: ProductGroupNamed): ActivityLine => ({
  activityType: 'stock',
  staffMemberId: by,
  subject: name,
})

export const productGroupEntries = {
  productGroupAdded: entryType<ProductGroupNamed>({
    version: 1,
    carries: isNamed,
    needs: 'editStockItems',
    changes: names,
    activity: groupLine,
    apply: async (trx, { pharmacyId, payload: { groupId } }, position) => {
      await markAdded(trx, { pharmacy_id: pharmacyId, group_id: groupId, position })
    },
  }),

  productGroupRenamed: entryType<ProductGroupNamed>({
    version: 1,
    carries: isNamed,
    needs: 'editStockItems',
    changes: names,
    activity: groupLine,
    apply: appliesNothing,
  }),

  productGroupDeleted: entryType<ProductGroupNamed>({
    version: 1,
    carries: isNamed,
    needs: 'editStockItems',
    activity: groupLine,
    apply: async (trx, { pharmacyId, payload: { groupId } }, position) => {
      await markDeleted(trx, { pharmacy_id: pharmacyId, group_id: groupId, position })
    },
  }),

  productGroupsReordered: entryType<ProductGroupsReordered>({
    version: 1,
    carries: fields<ProductGroupsReordered>({ pharmacyId: isText, groupIds: listOf(isText), by: isText }),
    needs: 'editStockItems',
    changes: {
      subject: ({ pharmacyId }) => ({ kind: 'productGroupOrder', id: pharmacyId }),
      stand: async (trx, { payload: { pharmacyId, groupIds } }, position) => {
        await putOrder(trx, { pharmacy_id: pharmacyId, group_ids: JSON.stringify(groupIds), set_at: position })
      },
    },
    activity: ({ by }) => ({ activityType: 'stock', staffMemberId: by }),
    apply: appliesNothing,
  }),
}
