/**
 * The numbers on the tabs' badges: how much waits to be looked at. They are read at every change of screen, so each is
 * worked out anew only when something that it counts has changed, or the day.
 */
import { waitingTwins } from '../catalogue/merges/waiting-twins.ts'
import { waitingPrices } from '../catalogue/prices/price-reviews.ts'
import { keptAnswer, UNKNOWN_EXPIRY } from '../database/noted-changes.ts'
import { asOfOneMoment } from '../database/one-moment.ts'
import type { Db } from '../database/tables.ts'
import type { RequireActor } from '../people/actor.ts'
import { readPharmacySettings } from '../people/pharmacy-settings.ts'
import { expiredBatches, heldBatches } from '../stock/batches/held-batches.ts'
import { readCountProgress } from '../stock/counts/items-to-count.ts'
import { isChecked } from '../stock/expiry/expiry-lists.ts'
import { addCalendarDays } from '../vocabulary/calendar.ts'
import { countRows } from '../vocabulary/paging.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { countUnseen } from './exception-reads.ts'

export interface WaitingCountsDeps {
  db: Db
  scope: Scope
  today: () => string
  requireActor: RequireActor
  requireStockActor: () => Promise<void>
  countPackLevelChanges: (db: Db) => Promise<number>
}

export const openWaitingCounts = ({
  db,
  scope,
  today,
  requireActor,
  requireStockActor,
  countPackLevelChanges,
}: WaitingCountsDeps) => {
  const { pharmacyId } = scope
  const heldByExpiry = (db: Db) => heldBatches(db, scope, null, { byExpiry: true })

  const expired = keptAnswer<number>()
  const readExpired = async (db: Db) => {
    const day = today()
    return expired(db, { tables: ['stock_items'], expiries: ['0', addCalendarDays(day, -1)] }, async () =>
      countRows(await expiredBatches(db, scope, null, day)),
    )
  }

  const checksDue = keptAnswer<number>()
  const readChecksDue = async (db: Db) => {
    const day = today()
    const dueUpTo = addCalendarDays(day, (await readPharmacySettings(db, pharmacyId)).expiryCheckLeadDays)
    return checksDue(db, { tables: ['stock_items', 'expiry_checks'], expiries: [day, dueUpTo] }, () =>
      countRows(
        heldByExpiry(db)
          .where('batch.expiry', '>=', day)
          .where('batch.expiry', '<=', dueUpTo)
          .where(({ not }) => not(isChecked)),
      ),
    )
  }

  const unseen = keptAnswer<number>()
  const readUnseen = (db: Db) => unseen(db, { tables: ['exceptions'] }, () => countUnseen(db))

  const prices = keptAnswer<number>()
  const readPrices = (db: Db) =>
    prices(db, { tables: ['stock_items', 'pack_level_prices', 'price_reviews'] }, () =>
      countRows(waitingPrices(db, pharmacyId)),
    )

  const readMerges = async (db: Db) => (await waitingTwins(db, scope)).length

  const unknownExpiry = keptAnswer<number>()
  const readUnknownExpiry = (db: Db) =>
    unknownExpiry(db, { tables: ['stock_items'], expiries: [UNKNOWN_EXPIRY, UNKNOWN_EXPIRY] }, () =>
      countRows(heldByExpiry(db).where('batch.expiry', 'is', null)),
    )

  const counted = keptAnswer<{ stockItems: number; counted: number }>()
  const readCounted = (db: Db) =>
    counted(db, { tables: ['stock_items', 'counted_stock_items'] }, () => readCountProgress(db, pharmacyId))

  const editor = () => requireActor(db, 'editStockItems')
  const counts = {
    expired: { mayKnow: requireStockActor, read: readExpired },
    expiryChecks: { mayKnow: requireStockActor, read: readChecksDue },
    unseen: { mayKnow: () => requireActor(db, 'exportData'), read: readUnseen },
    pricesToReview: { mayKnow: editor, read: readPrices },
    packLevelChanges: { mayKnow: editor, read: countPackLevelChanges },
    productMerges: { mayKnow: editor, read: readMerges },
  }

  /** How far the pharmacy has come in taking up its stock. */
  const setupProgress = async () => ({
    ...(await asOfOneMoment(db, readCounted)),
    unknownExpiryBatches: await asOfOneMoment(db, readUnknownExpiry),
    pricesToReview: await asOfOneMoment(db, readPrices),
  })

  return {
    queries: {
      /** How many rows the list of that name has without filters. */
      waitingCount: async ({ of }: { of: keyof typeof counts }): Promise<number> => {
        if (!Object.hasOwn(counts, of)) return refuse('invalidFilter', 'No such list of what waits.')
        const { mayKnow, read } = counts[of]
        await mayKnow()
        return asOfOneMoment(db, read)
      },

      setupProgress: async () => {
        await requireActor(db, 'receiveStock')
        await editor()
        return setupProgress()
      },
    },
    /** For an owner outside the desktop program. */
    ownerReads: { setupProgress },
  }
}
