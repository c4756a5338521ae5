/**
 * Suppliers as they are looked up: by those who keep them, and by those who receive what they deliver.
 */
import { sql } from 'kysely'
import { nullsAsOnSqlite } from '../database/dialect.ts'
import type { Db } from '../database/tables.ts'
import type { RequireActor } from '../people/actor.ts'
import {
  type ListPage,
  pageSize,
  readChoice,
  SUPPLIER_FILTERS,
  SUPPLIER_SORTS,
  textWords,
  wordsToFind,
} from '../vocabulary/lists.ts'
import { countRows, likePattern, offsetPage, readOffset } from '../vocabulary/paging.ts'
import { refuse } from '../vocabulary/refusal.ts'
import { findSupplier, type SupplierView, suppliersOf } from './suppliers.ts'

export interface SuppliersQuestion {
  text?: string
  filter?: (typeof SUPPLIER_FILTERS)[number] | null
  sort?: (typeof SUPPLIER_SORTS)[number] | null
  limit?: number
  after?: string | null
}

export interface SupplierListsDeps {
  db: Db
  pharmacyId: string
  requireActor: RequireActor
}

export const openSupplierLists = ({ db, pharmacyId, requireActor }: SupplierListsDeps) => {
  const requireReader = async (): Promise<void> => {
    const { permissions } = await requireActor(db)
    if (permissions.has('receiveStock') || permissions.has('editStockItems')) return
    refuse('notPermitted', 'Suppliers are for those who receive Deliveries or keep Suppliers.')
  }

  return {
    queries: {
      suppliers: async (question: SuppliersQuestion): Promise<ListPage<SupplierView>> => {
        await requireReader()
        const filter = readChoice(SUPPLIER_FILTERS, question.filter, 'all', 'filter of Suppliers')
        const sort = readChoice(SUPPLIER_SORTS, question.sort, 'name', 'order of Suppliers')
        const offset = readOffset(question.after)
        const limit = pageSize(question.limit)

        let matching = suppliersOf(db, pharmacyId)
        for (const word of wordsToFind(textWords(question.text))) {
          matching = matching.where('search', 'like', likePattern('% ', word))
        }
        if (filter === 'owing') matching = matching.where('owed.balance', '>', 0)
        const inOrder = {
          name: matching,
          balance: matching.orderBy('balance', 'desc'),
          lastDelivery: matching.orderBy(sql`last_delivery_at ${nullsAsOnSqlite(db, 'desc')}`),
        }[sort]
        const rows = await inOrder
          .orderBy('sort_name')
          .orderBy('suppliers.id')
          .limit(limit + 1)
          .offset(offset)
          .execute()
        return offsetPage(rows, offset, limit, await countRows(matching))
      },

      supplier: async ({ supplierId }: { supplierId: string }): Promise<SupplierView> => {
        await requireReader()
        return findSupplier(db, pharmacyId, supplierId)
      },
    },
  }
}
