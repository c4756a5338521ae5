/*
 * Turns a set-up step and the facts behind it into the words shown beside it: its status, and what
 * holds while it is left open. Whether a step is done is taken from the item and not worked out
 * again here.
 */
import { t } from '../../../../shared/texts/index.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import type { SetupFacts, SetupItem } from './setup-checklist.ts'

/** How far a step has come. */
export const setupItemStatusText = ({ id, done }: SetupItem, facts: SetupFacts): string => {
  const { staffCount, stockItems, counted, unknownExpiryBatches, pricesToReview } = facts
  // There is no default case, so under strict null checks an id without a case is a compile error
  // instead of an empty status.
  switch (id) {
    case 'staff':
      return done ? t('setup.fin.staff.done', { count: formatCount(staffCount) }) : t('setup.fin.staff.todo')
    case 'receipts':
      return t(done ? 'setup.fin.receipts.done' : 'setup.fin.receipts.todo')
    case 'hardware':
      return t(done ? 'setup.fin.hardware.done' : 'setup.fin.hardware.todo')
    case 'mainPc':
      return t(done ? 'setup.fin.mainPc.done' : 'setup.fin.mainPc.todo')
    case 'openingCount':
      // This has to come before `done`: with no stock, 0 of 0 counts as done, and the step would
      // read as a finished count.
      if (stockItems === 0) return t('setup.fin.opening.none')
      return done
        ? t('setup.fin.opening.done')
        : t('setup.fin.opening.todo', { counted: formatCount(counted), total: formatCount(stockItems) })
    case 'unknownExpiry':
      if (done) return t('setup.fin.unknown.done')
      // One batch has its own wording. Zero doesn't get this far, because the step is done then.
      return unknownExpiryBatches === 1
        ? t('setup.fin.unknown.todoOne')
        : t('setup.fin.unknown.todo', { count: formatCount(unknownExpiryBatches) })
    case 'prices':
      if (done) return t('setup.fin.prices.done')
      return pricesToReview === 1
        ? t('setup.fin.prices.todoOne')
        : t('setup.fin.prices.todo', { count: formatCount(pricesToReview) })
  }
}

/** What applies as long as the step is left out. */
export const setupItemDefaultText = ({ id }: Pick<SetupItem, 'id'>): string => {
  // The texts of these two steps use the shorter keys `opening` and `unknown`; the other ids are
  // part of their key as they stand.
  if (id === 'openingCount') return t('setup.fin.opening.default')
  return id === 'unknownExpiry' ? t('setup.fin.unknown.default') : t(`setup.fin.${id}.default`)
}
