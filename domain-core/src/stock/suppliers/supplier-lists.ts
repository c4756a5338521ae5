/** The list of suppliers, for those who keep them or receive deliveries, and the history of what each is owed. */
import { sql } from 'kysely'
import { nullsAsOnSqlite } from '../../database/dialect.ts'
import type { Db } from '../../database/tables.ts'
import type { RequireActor } from '../../people/actor.ts'
import { readStaffNames } from '../../people/staff-members.ts'
import { type ApprovalView, approvalView } from '../../selling/approvals/approval.ts'
import {
  HISTORY_ORDERS,
  type ListPage,
  optionalText,
  pageSize,
  readChoice,
  SUPPLIER_FILTERS,
  SUPPLIER_MOVEMENT_KINDS,
  SUPPLIER_SORTS,
  textWords,
  wordsToFind,
} from '../../vocabulary/lists.ts'
import {
  countRows,
  type Keyset,
  keysetPage,
  keysetSelect,
  likePattern,
  offsetPage,
  readOffset,
  textKey,
} from '../../vocabulary/paging.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { findSupplier, SUPPLIER_PERMISSION, type SupplierView, suppliersOf } from './suppliers.ts'

type SupplierMovementKind = (typeof SUPPLIER_MOVEMENT_KINDS)[number]

export interface SuppliersQuestion {
  text?: string
  filter?: (typeof SUPPLIER_FILTERS)[number] | null
  sort?: (typeof SUPPLIER_SORTS)[number] | null
  limit?: number
  after?: string | null
}

export interface SupplierHistoryQuestion {
  supplierId: string
  order?: (typeof HISTORY_ORDERS)[number] | null
  kind?: SupplierMovementKind | null
  text?: string | null
  limit?: number
  after?: string | null
}

export interface SupplierMovementView {
  movementId: string
  kind: SupplierMovementKind
  at: number
  total: number
  /** What it added to the balance owed. */
  change: number
  invoiceNumber: string | null
  method: string | null
  reference: string | null
  staffName: string | null
  approval: ApprovalView | null
}

export interface SupplierListsDeps {
  db: Db
  scope: Scope
  requireActor: RequireActor
}

export const openSupplierLists = ({ db, scope, requireActor }: SupplierListsDeps) => {
  const { businessId, pharmacyId } = scope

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

      supplierHistory: async (question: SupplierHistoryQuestion): Promise<ListPage<SupplierMovementView>> => {
        await requireActor(db, SUPPLIER_PERMISSION)
        const { supplierId } = await findSupplier(db, pharmacyId, question.supplierId)
        const order = readChoice(HISTORY_ORDERS, question.order, 'newest', 'order of history')
        const kind = readChoice(SUPPLIER_MOVEMENT_KINDS, question.kind, null, 'kind of history')
        const words = wordsToFind(textWords(optionalText(question.text, 'Words')))
        const limit = pageSize(question.limit)

        let matching = db.selectFrom('supplier_movements').selectAll().where('supplier_id', '=', supplierId)
        if (kind !== null) matching = matching.where('kind', '=', kind)
        for (const word of words) matching = matching.where('search', 'like', likePattern('%', word))
        const rows = await keysetSelect(matching, BY_POSITION[order], question.after, limit).execute()
        const names = await readStaffNames(db, businessId)
        return keysetPage(
          rows,
          limit,
          ({ position, id }) => [position, id],
          (row): SupplierMovementView => ({
            movementId: row.id,
            kind: row.kind as SupplierMovementKind,
            at: row.at,
            total: row.total,
            change: row.change,
            invoiceNumber: row.invoice_number,
            method: row.method,
            reference: row.reference,
            staffName: names.get(row.staff_member_id ?? '') ?? null,
            approval: row.approval === null ? null : approvalView(JSON.parse(row.approval), names),
          }),
          await countRows(matching),
        )
      },
    },
  }
}

const place = [textKey(sql.ref('position')), textKey(sql.ref('id'))]

const BY_POSITION: Record<(typeof HISTORY_ORDERS)[number], Keyset> = {
  newest: { direction: 'desc', keys: place },
  oldest: { direction: 'asc', keys: place },
}
