import { foldStockItem } from '../analytics/cost-fold.ts'
import { daysJudgedFrom, judgeDays } from '../analytics/stock-days.ts'
import { settleFirstPricesBy } from '../catalogue/prices/price-settlement.ts'
import { keepFirstOfSpan } from '../medicines/medicine-flags.ts'
import { activityStep, forgetActivity } from '../oversight/activity.ts'
import { noteClock } from '../oversight/clock-skew.ts'
import { judgeCredit } from '../oversight/credit-rules.ts'
import { exceptionsStep } from '../oversight/exceptions.ts'
import { openRemovalRules } from '../oversight/removal-rules.ts'
import { noteRetiredDevice } from '../oversight/retirements.ts'
import { openSettingRules } from '../oversight/settings-rules.ts'
import { rolesOfSubject } from '../people/staff-members.ts'
import { dueReceipts, forgetReceipt, matchReceipt, noteReceipt } from '../selling/returns/receipt-matching.ts'
import { settleTillCloses } from '../selling/tills/till-closes.ts'
import { keepFirstOfCount } from '../stock/counts/count-approval-entries.ts'
import { keepFirstOfCheck } from '../stock/expiry/expiry-checks.ts'
import { stockItemsTouched } from '../stock/recompute/events.ts'
import { recomputeStockItem } from '../stock/recompute/stock-recompute.ts'
import type { ProjectionRules } from './engine.ts'
import { entryTypesByName } from './entry-types.ts'
import { settingKinds } from './setting-kinds.ts'

const rights = openRemovalRules({ types: entryTypesByName, judgedByRights: [settleFirstPricesBy] })
const settings = openSettingRules({
  types: entryTypesByName,
  kinds: settingKinds,
  historyChanged: async (trx, { kind, id }, from) => {
    if (kind === 'role') await rights.roleChanged(trx, id, from)
    if (kind === 'staffRoles') await rights.staffChanged(trx, rolesOfSubject(id), from)
  },
})

/** The rules that every entry goes through, each under the name by which `engine.ts` calls it. */
export const projectionRules: ProjectionRules = {
  types: entryTypesByName,
  noteClock,
  noteRetiredDevice,
  exceptions: exceptionsStep(entryTypesByName),
  tillCloses: settleTillCloses,
  merge: {
    ...settings,
    removals: rights.removals,
    judgeAnew: async trx => {
      await rights.judgeAnew(trx)
      await judgeCredit(trx)
    },
  },
  receipts: { note: noteReceipt, forget: forgetReceipt, due: dueReceipts, match: matchReceipt },
  stock: {
    touched: stockItemsTouched,
    judgedFrom: daysJudgedFrom,
    recompute: recomputeStockItem,
    cost: foldStockItem,
    judgeDays,
  },
  replacedExceptions: [keepFirstOfCount, keepFirstOfCheck, keepFirstOfSpan],
  activity: activityStep(entryTypesByName),
  forget: [rights.forgetAction, forgetActivity],
}
