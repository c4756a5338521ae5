/**
 * Decides which products are in a group. What the staff put in or took out counts. For all other products, the Master Catalogue
 * says which starter group they are in. A local product that was merged brings the catalogue's product into its groups.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { sql } from 'kysely'
import { textsIn, textsOf } from '../database/dialect.ts'
import { prepared } from '../database/prepared.ts'
import { put } from '../database/standing.ts'
import { index, integer, table, text } from '../database/table.ts'
import type { Db } from '../database/tables.ts'
import type { WriteAs } from '../people/actor.ts'
import { appliesNothing, entryType } from '../projections/entry-type.ts'
import { fields, isText } from '../projections/payload-fields.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { everyProduct } from './every-product.ts'
import { followedMerges, idsOfProduct } from './merges/followed-merges.ts'
import { groupAmong, type ProductGroup, readGroups, STARTER_GROUP_PREFIX } from './product-groups.ts'
import { findProduct } from './products.ts'

/** A product taken out keeps its row: the Master Catalogue may go on suggesting it. */
export const productGroupMembers = table(
  'product_group_members',
  { pharmacy_id: text, group_id: text, product_id: text, member: integer, set_at: text },
  ['pharmacy_id', 'group_id', 'product_id'],
  { indexes: [index('product_group_members_product', ['pharmacy_id', 'product_id'])] },
)

export interface ProductGroupMemberSet {
  pharmacyId: string
  groupId: string
  productId: string
  /** The group's name at the time. */
  groupName: string
  by: string
}

export interface GroupMembersDeps {
  scope: Scope
  countryPack: CountryPack
  writeAs: WriteAs
}

export const openGroupMembers = ({ scope, countryPack, writeAs }: GroupMembersDeps) => ({
  commands: {
    setProductGroupMember: async (set: { groupId: string; productId: string; member: boolean }) => {
      const { productId, member } = set
      if (typeof member !== 'boolean') refuse('invalidProductGroup', 'A Product is in a Product Group, or not.')
      await writeAs('editStockItems', async (trx, add, { staff }) => {
        const group = groupAmong(await readGroups(trx, scope, countryPack), set.groupId)
        if (!(await findProduct(trx, scope, productId))) return refuse('unknownProduct', `No Product ${productId}.`)
        const sameProduct = await idsOfProduct(trx, scope.pharmacyId, productId)
        const holding = await groupIdsHolding(trx, scope, [group], sameProduct)
        const isIn = (id: string) => holding.get(id)?.has(group.groupId) === true
        if (isIn(productId) === member) return
        const { groupId, name: groupName } = group
        const change = { pharmacyId: scope.pharmacyId, groupId, groupName, by: staff.staffMemberId }
        if (member) return add('productGroupMemberAdded', { ...change, productId })
        // Otherwise a product that was merged with it would bring it back.
        for (const id of sameProduct.filter(isIn)) await add('productGroupMemberRemoved', { ...change, productId: id })
      })
      return {}
    },
  },
})

const ownMembers = (db: Db, pharmacyId: string) =>
  db.selectFrom('product_group_members as own').where('own.pharmacy_id', '=', pharmacyId)

const putIn = (db: Db, pharmacyId: string) =>
  ownMembers(db, pharmacyId).select(['own.group_id', 'own.product_id']).where('own.member', '=', 1)

/** The catalogue products that products in groups were merged onto. */
const broughtIn = (db: Db, pharmacyId: string) =>
  followedMerges(db, pharmacyId)
    .innerJoin('product_group_members as own', join =>
      join.on('own.pharmacy_id', '=', pharmacyId).onRef('own.product_id', '=', 'merge.local_product_id'),
    )
    .select(['own.group_id', 'merge.product_id'])
    .where('own.member', '=', 1)

const starterGroupId = sql<string>`${sql.lit(STARTER_GROUP_PREFIX)} || suggested.group_key`

/** Products that the Master Catalogue puts into starter groups, unless the staff took them out. */
const suggested = (db: Db, pharmacyId: string) =>
  db
    .selectFrom('catalogue_starter_groups as suggested')
    .select([starterGroupId.as('group_id'), 'suggested.product_id'])
    .where(({ not, exists, selectFrom }) =>
      not(
        exists(
          selectFrom('product_group_members as own')
            .select('own.member')
            .where('own.pharmacy_id', '=', pharmacyId)
            .where('own.group_id', '=', starterGroupId)
            .whereRef('own.product_id', '=', 'suggested.product_id')
            .where('own.member', '=', 0),
        ),
      ),
    )

/** The products in a group, for use inside another query. */
export const memberIds = (db: Db, { pharmacyId }: Scope, { groupId, starterKey }: ProductGroup) => {
  const byHand = putIn(db, pharmacyId)
    .where('own.group_id', '=', groupId)
    .clearSelect()
    .select('own.product_id')
    .union(broughtIn(db, pharmacyId).where('own.group_id', '=', groupId).clearSelect().select('merge.product_id'))
  if (starterKey === null) return byHand
  return byHand.union(
    suggested(db, pharmacyId)
      .where('suggested.group_key', '=', starterKey)
      .clearSelect()
      .select('suggested.product_id'),
  )
}

const groupsHolding = prepared((db, p: { pharmacy: string; products: string; keys: string }) =>
  putIn(db, p.pharmacy)
    .where('own.product_id', 'in', textsIn(db, p.products))
    .union(broughtIn(db, p.pharmacy).where('merge.product_id', 'in', textsIn(db, p.products)))
    .union(
      suggested(db, p.pharmacy)
        .where('suggested.group_key', 'in', textsIn(db, p.keys))
        .where('suggested.product_id', 'in', textsIn(db, p.products)),
    ),
)

/** For each product, the groups that it is in. */
export const groupIdsHolding = async (
  db: Db,
  { pharmacyId }: Scope,
  groups: readonly ProductGroup[],
  productIds: readonly string[],
): Promise<Map<string, Set<string>>> => {
  const holding = new Map(productIds.map(id => [id, new Set<string>()]))
  if (groups.length === 0 || productIds.length === 0) return holding
  const asked = new Set(groups.map(({ groupId }) => groupId))
  const keys = JSON.stringify(groups.flatMap(({ starterKey }) => starterKey ?? []))
  const rows = await groupsHolding(db, { pharmacy: pharmacyId, products: JSON.stringify(productIds), keys })
  for (const row of rows) if (asked.has(row.group_id)) holding.get(row.product_id)?.add(row.group_id)
  return holding
}

const suggestionsByGroup = prepared((db, _: object) =>
  db
    .selectFrom('catalogue_starter_groups as suggested')
    .select(({ fn }) => [starterGroupId.as('group_id'), fn.countAll().as('products')])
    .groupBy('suggested.group_key'),
)

/** Each product and group for which the staff have chosen, and whether the Master Catalogue suggests it. */
const touched = prepared((db, p: { pharmacy: string }) =>
  db
    .selectFrom(
      ownMembers(db, p.pharmacy)
        .select(['own.group_id', 'own.product_id', 'own.member'])
        .unionAll(broughtIn(db, p.pharmacy).select('own.member'))
        .as('own'),
    )
    .leftJoin('catalogue_starter_groups as suggested', join =>
      join
        .on('suggested.group_key', '=', sql<string>`substr(own.group_id, ${sql.lit(STARTER_GROUP_PREFIX.length + 1)})`)
        .onRef('suggested.product_id', '=', 'own.product_id')
        .on('own.group_id', '=', starterGroupId),
    )
    .select(({ fn }) => ['own.group_id', 'own.product_id', fn.max('own.member').as('member')])
    .select(({ fn }) => fn.count('suggested.product_id').as('suggested'))
    .groupBy(['own.group_id', 'own.product_id']),
)

/** How many products each group holds. The thousands that the Master Catalogue suggests are counted without reading each. */
export const groupSizes = async (db: Db, scope: Scope): Promise<Map<string, number>> => {
  const sizes = new Map((await suggestionsByGroup(db, {})).map(row => [row.group_id, Number(row.products)]))
  const rows = await touched(db, { pharmacy: scope.pharmacyId })
  const members = textsOf(
    db,
    rows.filter(row => row.member === 1).map(row => row.product_id),
  )
  const listed = new Set(
    (await everyProduct(db, scope, [], [sql`product.id in ${members}`]).execute()).map(({ id }) => id),
  )
  for (const { group_id: id, product_id: product, member, suggested } of rows) {
    const counts = Number(member === 1 && listed.has(product)) - Number(Number(suggested) > 0)
    sizes.set(id, (sizes.get(id) ?? 0) + counts)
  }
  return sizes
}

const putMember = put(productGroupMembers)

const memberSet = (member: 0 | 1) =>
  entryType<ProductGroupMemberSet>({
    version: 1,
    carries: fields<ProductGroupMemberSet>({
      pharmacyId: isText,
      groupId: isText,
      productId: isText,
      groupName: isText,
      by: isText,
    }),
    needs: 'editStockItems',
    changes: {
      subject: ({ groupId, productId }) => ({ kind: 'productGroupMember', id: JSON.stringify([groupId, productId]) }),
      stand: async (trx, { pharmacyId, payload: { groupId, productId } }, position) => {
        const row = { pharmacy_id: pharmacyId, group_id: groupId, product_id: productId }
        await putMember(trx, { ...row, member, set_at: position })
      },
    },
    activity: ({ by, productId, groupName }) => ({
      activityType: 'stock',
      staffMemberId: by,
      goodsId: productId,
      note: groupName,
    }),
    apply: appliesNothing,
  })

export const groupMemberEntries = {
  productGroupMemberAdded: memberSet(1),
  productGroupMemberRemoved: memberSet(0),
}
