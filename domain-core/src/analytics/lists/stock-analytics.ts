import type { Actor, RequireActor } from '../../people/actor.ts'
import type { Permission } from '../../people/permissions.ts'
import { refuse } from '../../vocabulary/refusal.ts'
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
import type { Reading, ReadOptions } from './stock-lists.ts'
import { readStockOuts } from './stock-outs.ts'

export interface StockAnalyticsDeps extends Reading {
  requireActor: RequireActor
}

/** The lists that a pharmacist orders by, and who may see what of them. */
export const openStockAnalytics = ({ db, scope, requireActor }: StockAnalyticsDeps) => {
  const reading = { db, scope }

  /** What the one who asks may see. */
  const viewer = async (needs: { costs: boolean } = { costs: false }): Promise<ReadOptions> => {
    const actor = await requireActor(db)
    requirePermission(actor, 'viewStockAnalytics')
    if (needs.costs) requirePermission(actor, 'viewCostsAndMargins')
    return { costs: actor.permissions.has('viewCostsAndMargins'), money: actor.permissions.has('exportData') }
  }

  return {
    queries: {
      demand: async (question: DemandQuestion) => readDemand(reading, question, await viewer()),
      stockOuts: async (question: StockOutsQuestion) => readStockOuts(reading, question, await viewer()),
      reorderSuggestions: async (question: ReorderQuestion) =>
        readReorderSuggestions(reading, question, await viewer()),
      expiryRisk: async (question: ExpiryRiskQuestion) => readExpiryRisk(reading, question, await viewer()),
      abc: async (question: AbcQuestion) =>
        readAbc(reading, question, await viewer({ costs: question.basis === 'margin' })),
      movers: async (question: MoversQuestion) => readMovers(reading, question, await viewer()),
      deadStock: async (question: DeadStockQuestion) =>
        readDeadStock(reading, question, await viewer({ costs: question.sort === 'value' })),
    },
  }
}

const requirePermission = ({ permissions }: Actor, permission: Permission): void => {
  if (!permissions.has(permission)) refuse('notPermitted', `This needs the "${permission}" Permission.`)
}
