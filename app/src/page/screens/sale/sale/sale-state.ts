/**
 * The sale in progress. The signed-in shell keeps it, so that it is there again when somebody comes back from another
 * screen; switching staff drops it.
 *
 * Stages: selling → paying (first the prescription, when the basket needs one, then the payment) → done → selling. Only a
 * recorded sale leads to done, and only that empties the basket.
 */
import type { RecordSale } from '@corvessa/domain-core/rules'
import { useState, useSyncExternalStore } from 'react'
import { type Executed, writerClient } from '../../../kit/clients/writer-client.ts'
import type { ReceiptPrintState } from '../../../kit/hardware/receipt-print.ts'
import type { Session } from '../../session.ts'
import { type Basket, grownLines, type PickedPack, type SaleStockRecord } from './basket/basket.ts'
import { openMissed } from './missed.ts'
import type { PaymentDraft } from './payment/payment-draft.ts'
import {
  basketDispensingNeeds,
  type DispensingNeeds,
  type PrescriptionDraft,
} from './prescription/prescription-draft.ts'

export type SalePayments = RecordSale['payments']
export type Buyer = { name: string; tin: string | null }

export interface Paying {
  kind: 'paying'
  phase: 'rx' | 'pay'
  draft: PaymentDraft
  /** Why it didn't go on; the next thing typed, or more in the basket, clears it. */
  error: string | null
  /** The sale is being recorded: nothing may change meanwhile. */
  completing: boolean
}

type Recorded = Executed<'recordSale'>

export interface Done extends Recorded {
  kind: 'done'
  /** Names. */
  oversold: string[]
  payments: SalePayments
  buyer: Buyer | null
  receipt: ReceiptPrintState
}

export type SaleStage = { kind: 'selling' } | Paying | Done

export interface SaleState {
  /** Another one with each sale, to tell answers that were asked for an earlier one. */
  saleNumber: number
  /** Of the basket, and then of its sale: however often that is sent, it is sold once. */
  saleId: string
  basket: Basket
  /** By stock item, for all that was in the basket during this sale. */
  stock: ReadonlyMap<string, SaleStockRecord>
  stage: SaleStage
  /** Kept while people go back to the basket. */
  rx: PrescriptionDraft | null
  /** So are the parts of its payment that were taken already. */
  taken: PaymentDraft['parts']
  /** Whoever is signed in has kept a name as a MoMo Reference, and isn't asked about the next ones. */
  notesPayers: boolean
}

const NEW_SALE: SaleState = {
  saleNumber: 1,
  saleId: '',
  basket: [],
  stock: new Map(),
  stage: { kind: 'selling' },
  rx: null,
  taken: [],
  notesPayers: false,
}

/** Whether the sale is being recorded: it can't be changed or left meanwhile. */
export const isRecording = ({ stage }: SaleState): boolean => stage.kind === 'paying' && stage.completing

/**
 * Begins with the time, as the ids that the writer makes: what is recorded together then stands together in its indexes,
 * and a sale writes no more pages.
 */
const newSaleId = (): string => {
  const time = Date.now().toString(16).padStart(12, '0')
  return `${time.slice(0, 8)}-${time.slice(8)}-7${crypto.randomUUID().slice(15)}`
}

/** `found` is the pack that the change brings into the basket, when a person has just picked it. */
export type ChangeSale = (change: (now: SaleState) => Partial<SaleState>, found?: PickedPack) => void

const SALE_START_GAP_MS = 1000

const openKeptSale = () => {
  let state = NEW_SALE
  let startedAt = Number.NEGATIVE_INFINITY
  let isLast = false
  const hearers = new Set<() => void>()
  const change: ChangeSale = (changed, found) => {
    const before = state.basket
    state = { ...state, ...changed(state) }
    const grown = grownLines(before, state.basket)
    if (before.length === 0 && grown.length > 0) state = { ...state, saleId: newSaleId(), stage: { kind: 'selling' } }
    // In the foot of the basket people go on paying, and what was said there was of the basket without these lines.
    if (state.stage.kind === 'paying' && grown.length > 0) state = { ...state, stage: { ...state.stage, error: null } }
    // A pharmacist has put their PIN to what was in the basket then, and to no more.
    if (state.rx?.authorisation && basketDispensingNeeds(grown, false).dispensing)
      state = { ...state, rx: { ...state.rx, authorisation: null } }
    // All was put back: the next customer has nothing to do with its prescription or payment.
    if (before.length > 0 && state.basket.length === 0 && state.stage.kind !== 'done')
      state = { ...state, rx: null, taken: [], stage: { kind: 'selling' } }
    missed.basketChanged(before, state.basket, found)
    for (const hear of hearers) hear()
  }
  const missed = openMissed(() => change(() => ({})))
  return {
    /** As it stands at this very moment: answers of the writer come long after they were asked for. */
    now: () => state,
    change,
    missed,
    onChange: (hear: () => void) => {
      hearers.add(hear)
      return () => hearers.delete(hear)
    },
    /** This PC was retired: what is being sold is still recorded, and nothing begins after it. */
    endAfterThis: () => {
      isLast = true
    },
    /** Tells the writer that a sale begins, and answers whether it may. Other reasons why not have screens of their own. */
    start: (): boolean => {
      if (isLast) return false
      const now = performance.now()
      if (now - startedAt < SALE_START_GAP_MS) return true
      startedAt = now
      writerClient.saleStart().catch(() => {})
      return true
    },
  }
}

export type KeptSale = ReturnType<typeof openKeptSale>

export const useKeptSale = (): KeptSale => useState(openKeptSale)[0]

/** From the first line in the basket until the next sale may begin. */
export const useSaleInProgress = ({ now, onChange }: KeptSale): boolean =>
  useSyncExternalStore(onChange, () => now().basket.length > 0 || now().stage.kind !== 'selling')

/**
 * The sale, as each of its steps gets it.
 *
 * 1. A step hears its own keys by `useWindowKeys`, while it is the one that takes typing; a dialog silences all under
 *    it. A step that takes a key prevents its default, also when the key does nothing now: F5 would load the page anew.
 * 2. A step asks the writer by `keysWait`. Keys typed meanwhile wait until the answer is drawn.
 * 3. Only the search and a line's quantity take scans: they say so by `marks`.
 */
export interface Sale extends SaleState {
  session: Session
  /** The sale is being recorded: whatever came into the basket now would be handed over unsold. */
  recording: boolean
  total: number
  needs: DispensingNeeds
  buyer: Buyer | null
  setBuyer: (buyer: Buyer | null) => void
  change: ChangeSale
  /** Changes the paying stage; nothing once it is over. */
  changePaying: (change: (now: Paying) => Partial<Paying>) => void
  /** Hears of what is asked for in vain. */
  missed: KeptSale['missed']
  /** Another line, or more of the one that is there. */
  add: (pack: PickedPack) => void
  /** `whileAsking` of the sale's `KeyHold`. */
  keysWait: (ask: () => Promise<() => void>) => Promise<void>
  /** First comes what stands in the search, and then the prescription. Nothing with an empty basket. */
  startPaying: (draft?: PaymentDraft) => void
  backToSelling: () => void
  /** In the foot of the basket, where its lines can be pressed while people pay: they go on paying from where they were. */
  toBasket: () => void
  /**
   * Records the sale, once however often it is called, and not before it was told what is missing. On a refusal the step stays,
   * with its error.
   */
  complete: (payments: SalePayments) => void
  /** Of the sale that is done: prints, prints a copy, or tries again. */
  printReceipt: () => void
}
