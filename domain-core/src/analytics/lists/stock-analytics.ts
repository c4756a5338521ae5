import type { Actor, RequireActor } from '../../people/actor.ts'
import type { Permission } from '../../people/permissions.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import { readDemand } from './demand.ts'
import type { DemandQuestion } from './questions.ts'
import type { Reading } from './stock-lists.ts'

export interface StockAnalyticsDeps extends Reading {
  requireActor: RequireActor
}

/** The lists that a pharmacist orders by, and who may see what of them. */
export const openStockAnalytics = ({ db, scope, requireActor }: StockAnalyticsDeps) => {
  const reading = { db, scope }

  const viewer = async (): Promise<Actor> => {
    const actor = await requireActor(db)
    requirePermission(actor, 'viewStockAnalytics')
    return actor
  }

  return {
    queries: {
      demand: async (question: DemandQuestion) => {
        await viewer()
        return readDemand(reading, question)
      },
    },
  }
}

const requirePermission = ({ permissions }: Actor, permission: Permission): void => {
  if (!permissions.has(permission)) refuse('notPermitted', `This needs the "${permission}" Permission.`)
}
