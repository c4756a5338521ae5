/** The steps of the set-up that are left, for the screen and for its badge. */
import type { Core } from '@corvessa/domain-core'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { hasSeveralPcs } from '../../../kit/reads/pcs-list.ts'
import { type Left, leave } from '../../../kit/reads/screen-memory.ts'
import type { ScreenId } from '../../navigation.ts'
import { COUNTS_VIEW, EXPIRY_VIEW, SETTINGS_QUESTION } from '../../views.ts'

/**
 * A null pharmacyName or mainPc means that none is set, which leaves its step open.
 */
export interface SetupFacts {
  staffCount: number
  pharmacyName: string | null
  printerChosen: boolean
  severalPcs: boolean
  mainPc: string | null
  stockItems: number
  counted: number
  unknownExpiryBatches: number
  pricesToReview: number
}

/** Reads all facts. If one of them can't be read, it fails. */
export const readSetupFacts = async (query: Core['query'] = writerClient.query): Promise<SetupFacts> => {
  // The reads start together, and the names on the left must keep the order of the calls. Only the
  // three queries go through the `query` parameter; the hardware and the PCs are read from
  // writerClient even when another query is passed in.
  const [staff, { pharmacyName, mainPc }, { printer }, pcs, progress] = await Promise.all([
    query({ type: 'staff' }),
    query({ type: 'pharmacySettings' }),
    writerClient.hardware({ type: 'hardwareSetup' }),
    writerClient.pcs(),
    query({ type: 'setupProgress' }),
  ])
  // The spread brings in the counts of stock, expiry and prices. It comes last, so a field of the
  // same name in it would win over those above.
  return {
    staffCount: staff.length,
    pharmacyName,
    printerChosen: printer !== null,
    severalPcs: hasSeveralPcs(pcs),
    mainPc,
    ...progress,
  }
}

export interface SetupItem {
  id: 'staff' | 'receipts' | 'hardware' | 'mainPc' | 'openingCount' | 'unknownExpiry' | 'prices'
  done: boolean
  /** The screen on which the step is done, and its view. */
  screen: ScreenId
  /**
   * Left out where the screen is opened without a particular view, as for staff, hardware and
   * prices.
   */
  view?: Left
}

/** The steps, in the order of the screen. */
export const setupChecklist = (facts: SetupFacts): SetupItem[] => {
  // Staff is done from the second person on, as the first is the one setting up. The opening count
  // is done when counted reaches the stock: 1100 of 1200 is open, while 0 of 0 counts as done.
  const items: SetupItem[] = [
    { id: 'staff', done: facts.staffCount > 1, screen: 'staff' },
    {
      id: 'receipts',
      done: facts.pharmacyName !== null,
      screen: 'settings',
      view: leave(SETTINGS_QUESTION, 'receipts'),
    },
    { id: 'hardware', done: facts.printerChosen, screen: 'hardware' },
    {
      id: 'mainPc',
      done: facts.mainPc !== null,
      screen: 'settings',
      view: leave(SETTINGS_QUESTION, 'mainPc'),
    },
    {
      id: 'openingCount',
      done: facts.counted >= facts.stockItems,
      screen: 'counts',
      view: leave(COUNTS_VIEW, 'opening'),
    },
    {
      id: 'unknownExpiry',
      done: facts.unknownExpiryBatches === 0,
      screen: 'expired',
      view: leave(EXPIRY_VIEW, 'unknown'),
    },
    { id: 'prices', done: facts.pricesToReview === 0, screen: 'prices' },
  ]
  // A main PC is a question only where there are several, so the list has seven steps then and six
  // otherwise.
  return items.filter(({ id }) => id !== 'mainPc' || facts.severalPcs)
}

/**
 * Counts in the filtered list, so a missing main PC is never left over in a pharmacy with one PC.
 */
export const setupItemsLeft = (facts: SetupFacts): number => setupChecklist(facts).filter(({ done }) => !done).length
