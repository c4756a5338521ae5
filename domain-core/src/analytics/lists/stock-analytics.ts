import type { Db } from '../../database/tables.ts'
import { dispatcher } from '../../dispatch.ts'
import type { Actor, RequireActor } from '../../people/actor.ts'
import type { Permission } from '../../people/permissions.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { readAbc } from './abc.ts'
import { readDeadStock } from './dead-stock.ts'
import { readDemand } from './demand.ts'
import { readExpiryRisk } from './expiry-risk.ts'
import { readMovers } from './movers.ts'
import type {
  AbcQuestion,
  DeadStockQuestion,
  DemandQuestion,
  ExpiryRiskQuestion,
  MoversQuestion,
  ReorderQuestion,
  StockOutsQuestion,
} from './questions.ts'
import { readReorderSuggestions } from './reorder-suggestions.ts'
import type { ReadOptions } from './stock-lists.ts'
import { readStockOuts } from './stock-outs.ts'

export interface StockAnalyticsDeps {
  db: Db
  scope: Scope
  requireActor: RequireActor
}

/** The lists about stock, and the permissions that they need. */
export const openStockAnalytics = ({ db, scope, requireActor }: StockAnalyticsDeps) => {
  const reading = { db, scope }

  const lists = (whole: boolean) => {
    /** What the signed-in person may see. */
    const viewer = async (needs: { costs: boolean } = { costs: false }): Promise<ReadOptions> => {
      const actor = await requireActor(db)
      requirePermission(actor, 'viewStockAnalytics')
      if (needs.costs) requirePermission(actor, 'viewCostsAndMargins')
      const { permissions } = actor
      return { costs: permissions.has('viewCostsAndMargins'), money: permissions.has('exportData'), whole }
    }
    return {
      reorderSuggestions: async (asked: ReorderQuestion) => readReorderSuggestions(reading, asked, await viewer()),
      demand: async (asked: DemandQuestion) => readDemand(reading, asked, await viewer()),
      stockOuts: async (asked: StockOutsQuestion) => readStockOuts(reading, asked, await viewer()),
      expiryRisk: async (asked: ExpiryRiskQuestion) => readExpiryRisk(reading, asked, await viewer()),
      abc: async (asked: AbcQuestion) => readAbc(reading, asked, await viewer({ costs: asked.basis === 'margin' })),
      movers: async (asked: MoversQuestion) => readMovers(reading, asked, await viewer()),
      deadStock: async (asked: DeadStockQuestion) =>
        readDeadStock(reading, asked, await viewer({ costs: asked.sort === 'value' })),
    }
  }

  return {
    /** Reads one list before anybody opens one. What was sold on each day is then remembered for all of them. */
    readAhead: async (day: string): Promise<void> => {
      await readReorderSuggestions(reading, { day }).catch(() => {})
    },
    /** A page at a time. */
    queries: lists(false),
    /** All of a list as it stands at one moment, for a file. */
    wholeStockList: dispatcher('query', lists(true)),
  }
}

const requirePermission = ({ permissions }: Actor, permission: Permission): void => {
  if (!permissions.has(permission)) refuse('notPermitted', `This needs the "${permission}" Permission.`)
}
