/** What is left of setting the pharmacy up, for its screen and for the badge that counts it. */
import type { Core } from '@corvessa/domain-core'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { hasSeveralPcs } from '../../../kit/reads/pcs-list.ts'
import type { ScreenId } from '../../navigation.ts'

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

/** All of them, or none. */
export const readSetupFacts = async (query: Core['query'] = writerClient.query): Promise<SetupFacts> => {
  const [staff, { pharmacyName, mainPc }, { printer }, pcs, progress] = await Promise.all([
    query({ type: 'staff' }),
    query({ type: 'pharmacySettings' }),
    writerClient.hardware({ type: 'hardwareSetup' }),
    writerClient.pcs(),
    query({ type: 'setupProgress' }),
  ])
  return {
    staffCount: staff.length,
    pharmacyName,
    printerChosen: printer !== null,
    severalPcs: hasSeveralPcs(pcs),
    mainPc,
    ...progress,
  }
}

interface SetupItem {
  id: 'staff' | 'receipts' | 'hardware' | 'mainPc' | 'openingCount' | 'unknownExpiry' | 'prices'
  done: boolean
  /** Where it is done. */
  screen: ScreenId
}

/** In the order in which they are listed. */
const setupChecklist = (facts: SetupFacts): SetupItem[] => {
  const items: SetupItem[] = [
    { id: 'staff', done: facts.staffCount > 1, screen: 'staff' },
    { id: 'receipts', done: facts.pharmacyName !== null, screen: 'settings' },
    { id: 'hardware', done: facts.printerChosen, screen: 'hardware' },
    { id: 'mainPc', done: facts.mainPc !== null, screen: 'pcs' },
    { id: 'openingCount', done: facts.counted >= facts.stockItems, screen: 'counts' },
    { id: 'unknownExpiry', done: facts.unknownExpiryBatches === 0, screen: 'expired' },
    { id: 'prices', done: facts.pricesToReview === 0, screen: 'prices' },
  ]
  return items.filter(({ id }) => id !== 'mainPc' || facts.severalPcs)
}

export const setupItemsLeft = (facts: SetupFacts): number => setupChecklist(facts).filter(({ done }) => !done).length
