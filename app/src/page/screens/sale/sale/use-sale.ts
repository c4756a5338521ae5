import type { RecordSale } from '@corvessa/domain-core/rules'
import { useEffect, useState, useSyncExternalStore } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { type Executed, errorCodeOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { useToday } from '../../../kit/formats/clock.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { errorMessage } from '../../../kit/formats/labels.ts'
import {
  PRINT_STARTED,
  printAgain,
  type ReceiptPrintState,
  startReceiptAndDrawer,
} from '../../../kit/hardware/receipt-print.ts'
import type { KeyHold } from '../../../kit/keys/use-key-hold.ts'
import type { ScreenProps } from '../../screen-props.ts'
import type { Session } from '../../session.ts'
import { addBasketLine, type Basket, type BasketItem, basketTotal, soldItemOf } from './basket/basket.ts'
import { isName } from './payment/payment-decision.ts'
import { draftWithParts, newPaymentDraft } from './payment/payment-draft.ts'
import {
  basketDispensingNeeds,
  buildDispensing,
  type DispensingNeeds,
  type PrescriptionDraft,
  RX_DRAFT_EMPTY,
  rxReady,
} from './prescription/prescription-draft.ts'
import {
  type Buyer,
  type Done,
  isRecording,
  type KeptSale,
  type Sale,
  type SalePayments,
  type SaleState,
} from './sale-state.ts'

interface UseSaleOptions {
  session: Session
  requirePharmacistForClassA: boolean
  keyHold: KeyHold
  /** Nobody looks at the search any more while they take the money: `next` comes once nothing is left to do there. */
  leaveSearch: (next: () => void) => void
  /** A sale is on record. */
  onSold: () => void
  onChanged: ScreenProps['onChanged']
}

const { query, execute } = writerClient

/** The sale as its screen works on it. */
export const useSale = (
  kept: KeptSale,
  { session, requirePharmacistForClassA, keyHold, leaveSearch, onSold, onChanged }: UseSaleOptions,
): Sale => {
  const state = useSyncExternalStore(kept.onChange, kept.now)
  const { change } = kept
  const { basket } = state
  const [buyer, setBuyer] = useState<Buyer | null>(null)
  if (buyer && basket.length === 0) setBuyer(null)
  const needsOf = (lines: Basket) => basketDispensingNeeds(lines, requirePharmacistForClassA)
  const today = useToday(TIME_ZONE)

  // What expires with the day can't be sold from midnight on, also out of a basket that stood there.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another day is the reason to read again
  useEffect(() => {
    // During the payment the lines are out of sight: a refused sale says it then.
    if (kept.now().stage.kind === 'paying') return
    for (const stockItemId of kept.now().stock.keys()) void readStock(kept, stockItemId)
  }, [kept, today])

  const changePaying: Sale['changePaying'] = changed =>
    change(now => (now.stage.kind === 'paying' ? { stage: { ...now.stage, ...changed(now.stage) } } : {}))

  const add: Sale['add'] = pack => {
    const item = soldItemOf(pack)
    if (!item || isRecording(kept.now())) return
    if (kept.now().basket.length === 0 && !kept.start()) return change(() => ({ stage: { kind: 'selling' } }))
    change(now => ({ basket: addBasketLine(now.basket, item, pack.entered, pack.quantity) }), pack)
    if (!kept.now().stock.has(item.stockItemId)) void readStock(kept, item.stockItemId, pack.product.baseUnit)
  }

  const openPayment: Sale['startPaying'] = (draft = newPaymentDraft('cash')) =>
    change(now => {
      if (now.basket.length === 0) return {}
      const ready = rxReady(now.rx, needsOf(now.basket))
      const goingOn = draft.parts.length > 0 ? draft : draftWithParts(draft, now.taken)
      return {
        taken: [],
        stage: { kind: 'paying', phase: ready ? 'pay' : 'rx', draft: goingOn, error: null, completing: false },
        ...(!ready && { rx: openedAgain(now.rx ?? RX_DRAFT_EMPTY) }),
      }
    })

  const record = async (payments: SalePayments): Promise<() => void> => {
    const sale = kept.now()
    try {
      const sold = await execute({
        type: 'recordSale',
        saleId: sale.saleId,
        lines: saleLinesOf(sale),
        payments,
        ...(needsOf(sale.basket).dispensing && sale.rx && { dispensing: buildDispensing(sale.rx) }),
        ...(buyer && { buyer }),
      })
      return () => {
        change(now => soldState(now, sold, payments, buyer))
        void followReceipt(kept, sold.saleId)
        onSold()
      }
    } catch (error) {
      const code = errorCodeOf(error)
      // Another PC may have changed how the pharmacy sells.
      onChanged('counter')
      const { repriced, unsold } = await readLinesAgain(kept)
      const problem = () => {
        if (code === 'paymentsDontAddUp' && repriced.length > 0) {
          return t('basket.pricesChanged', { names: repriced.join(t('list.separator')) })
        }
        return code === 'packLevelNotSold' && unsold ? t('search.packNotSold', unsold) : errorMessage(code)
      }
      return () => change(now => refusedState(now, code, problem(), needsOf(now.basket)))
    }
  }

  const complete: Sale['complete'] = payments => {
    const now = kept.now()
    if (now.stage.kind !== 'paying' || now.stage.completing || now.basket.length === 0) return
    // In the foot of the basket a line can come in while people pay.
    if (!rxReady(now.rx, needsOf(now.basket))) return openPayment(now.stage.draft)
    const error = kept.missed.tell(now.stage.error)
    changePaying(() => ({ completing: error === null, error }))
    if (error === null) void keyHold.whileAsking(() => record(payments))
  }

  return {
    ...state,
    session,
    recording: isRecording(state),
    total: basketTotal(basket),
    needs: needsOf(basket),
    buyer,
    setBuyer,
    change,
    changePaying,
    missed: kept.missed,
    add,
    keysWait: keyHold.whileAsking,
    startPaying: draft => leaveSearch(() => openPayment(draft)),
    backToSelling: () => change(() => ({ stage: { kind: 'selling' } })),
    toBasket: () =>
      change(({ stage }) =>
        stage.kind === 'paying' && !stage.completing ? { stage: { kind: 'selling' }, taken: stage.draft.parts } : {},
      ),
    complete,
    printReceipt: () => printReceipt(kept),
  }
}

/** An answer that comes after its sale was recorded doesn't count the stock that this sale took. */
const readStock = async (kept: KeptSale, stockItemId: string, unit?: string): Promise<void> => {
  const { saleNumber } = kept.now()
  try {
    const record = await query({ type: 'stockItemBatches', stockItemId })
    kept.change(now => {
      const baseUnit = unit ?? now.stock.get(stockItemId)?.baseUnit
      if (now.saleNumber !== saleNumber || baseUnit === undefined) return {}
      return { stock: new Map(now.stock).set(stockItemId, { ...record, baseUnit }) }
    })
  } catch {
    // The line shows no batch, and the writer picks one.
  }
}

/**
 * After a refusal: what the lines are by now. Another PC may have changed a price, a pack or a medicine's class since they
 * came into the basket. Answers which have another price, and one that can't be sold any more.
 */
const readLinesAgain = async (kept: KeptSale): Promise<{ repriced: string[]; unsold: BasketItem | undefined }> => {
  const { basket } = kept.now()
  const stock = [...new Set(basket.map(({ stockItemId }) => stockItemId))].map(id => readStock(kept, id))
  const reads = basket.map(async line => {
    const product = await query({ type: 'product', stockItemId: line.stockItemId }).catch(() => null)
    return { line, item: product ? soldItemOf({ product, packLevel: line.packLevel }) : line }
  })
  await Promise.all(stock)
  const read = await Promise.all(reads)
  kept.change(now => ({
    basket: now.basket.map(line => ({ ...line, ...read.find(one => one.line === line)?.item })),
  }))
  return {
    repriced: read.flatMap(({ line, item }) => (item && item.unitPrice !== line.unitPrice ? line.name : [])),
    unsold: read.find(({ item }) => !item)?.line,
  }
}

const changeDone = (kept: KeptSale, saleId: string, change: (done: Done) => Partial<Done>): void =>
  kept.change(({ stage }) =>
    stage.kind === 'done' && stage.saleId === saleId ? { stage: { ...stage, ...change(stage) } } : {},
  )

/**
 * The sales whose receipt somebody asked for before it was known whether one prints by itself. The next customer's may have
 * begun by the time that it is.
 */
const receiptsWanted = new Set<string>()

/** The sale doesn't wait for its printer. */
const followReceipt = async (kept: KeptSale, saleId: string): Promise<void> => {
  const receipt = await startReceiptAndDrawer({ kind: 'sale', saleId })
  changeDone(kept, saleId, () => ({ receipt }))
  if (receiptsWanted.delete(saleId) && !receipt.printed) await print(kept, saleId, receipt, true)
}

const printReceipt = (kept: KeptSale): void => {
  const { stage } = kept.now()
  if (stage.kind !== 'done') return
  const { saleId, receipt } = stage
  if (receipt.working) receiptsWanted.add(saleId)
  else void print(kept, saleId, receipt)
}

const print = async (kept: KeptSale, saleId: string, state: ReceiptPrintState, wanted = false): Promise<void> => {
  changeDone(kept, saleId, () => ({ receipt: { ...state, working: true } }))
  const receipt = await printAgain({ kind: 'sale', saleId }, state, wanted)
  changeDone(kept, saleId, () => ({ receipt }))
}

const openedAgain = (rx: PrescriptionDraft): PrescriptionDraft => ({
  ...rx,
  done: null,
  highlight: 0,
  box: rx.patient ? 'prescriber' : 'patient',
})

/** Each line takes the batch that was shown for it. */
const saleLinesOf = ({ basket, stock }: SaleState): RecordSale['lines'] =>
  basket.map(({ stockItemId, packLevel, quantity, entered, batchId: chosen, priceChange }) => {
    const batchId = chosen ?? stock.get(stockItemId)?.pickedBatchId
    return {
      stockItemId,
      packLevel,
      quantity,
      entered,
      ...(batchId && { batchId }),
      ...(priceChange && { priceChange }),
    }
  })

const soldState = (
  { saleNumber, saleId, basket, notesPayers }: SaleState,
  sold: Executed<'recordSale'>,
  payments: SalePayments,
  buyer: Buyer | null,
): SaleState => ({
  saleNumber: saleNumber + 1,
  saleId,
  basket: [],
  stock: new Map(),
  rx: null,
  taken: [],
  notesPayers: notesPayers || payments.some(({ method, reference }) => method === 'momo' && isName(reference ?? '')),
  stage: {
    kind: 'done',
    ...sold,
    oversold: sold.oversold.map(id => basket.find(({ stockItemId }) => stockItemId === id)?.name ?? id),
    payments,
    buyer,
    receipt: PRINT_STARTED,
  },
})

/**
 * A pharmacist's authorisation that no longer holds is asked for again, and so is for whom a medicine is that has come to
 * need it; anything else is said where people pay.
 */
const refusedState = (
  { stage, rx }: SaleState,
  code: string,
  problem: string,
  needs: DispensingNeeds,
): Partial<SaleState> => {
  if (stage.kind !== 'paying') return {}
  const refused = { ...stage, completing: false, error: problem }
  if (rx && (code === 'pharmacistPinNeeded' || code === 'registrationExpired')) {
    return { stage: { ...refused, phase: 'rx' }, rx: { ...rx, authorisation: null, done: null, box: 'pin' } }
  }
  if (code !== 'prescriptionNeeded' && rxReady(rx, needs)) return { stage: refused }
  return { stage: { ...refused, phase: 'rx' }, rx: openedAgain(rx ?? RX_DRAFT_EMPTY) }
}
