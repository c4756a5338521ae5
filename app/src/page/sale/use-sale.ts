import type { RecordSale } from '@corvessa/domain-core/rules'
import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { errorCodeOf, writerClient } from '../clients/writer-client.ts'
import { errorMessage } from '../formats/labels.ts'
import { PRINT_STARTED, startReceiptAndDrawer } from '../hardware/receipt-print.ts'
import type { KeyHold } from '../keys/use-key-hold.ts'
import type { Session } from '../signed-in/session.ts'
import { basketTotal } from './basket.ts'
import { newPaymentDraft } from './payment/payment-draft.ts'
import { basketDispensingNeeds, buildDispensing, RX_DRAFT_EMPTY, rxReady } from './prescription/prescription-draft.ts'
import type { Buyer, KeptSale, Sale, SalePayments, SaleState } from './sale-state.ts'

interface UseSaleOptions {
  session: Session
  requirePharmacistForClassA: boolean
  keyHold: KeyHold
  onSold: () => void
}

/** The sale as the screen works on it. */
export const useSale = (
  { state, change }: KeptSale,
  { session, requirePharmacistForClassA, keyHold, onSold }: UseSaleOptions,
): Sale => {
  const { basket, rx } = state
  const [buyer, setBuyer] = useState<Buyer | null>(null)
  if (buyer && basket.length === 0) setBuyer(null)
  const recording = useRef(false)
  const needs = basketDispensingNeeds(basket, requirePharmacistForClassA)

  const changePaying: Sale['changePaying'] = changed =>
    change(({ stage }) => (stage.kind === 'paying' ? { stage: { ...stage, ...changed(stage) } } : {}))

  const keysWait: Sale['keysWait'] = async ask => {
    const release = keyHold.hold()
    try {
      flushSync(await ask())
    } finally {
      keyHold.replay(release)
    }
  }

  const startPaying: Sale['startPaying'] = (draft = newPaymentDraft('cash')) => {
    if (basket.length === 0) return
    const ready = rxReady(rx, needs)
    change(() => ({
      stage: { kind: 'paying', phase: ready ? 'pay' : 'rx', draft, error: null, completing: false },
      ...(!ready && { rx: openedAgain(rx ?? RX_DRAFT_EMPTY) }),
    }))
  }

  const record = async (payments: SalePayments): Promise<() => void> => {
    const dispensing = needs.dispensing && rx ? buildDispensing(rx) : null
    try {
      const sold = await writerClient.execute({
        type: 'recordSale',
        lines: saleLinesOf(state),
        payments,
        ...(dispensing && { dispensing }),
        ...(buyer && { buyer }),
      })
      return () => {
        change(now => soldState(now, sold, payments, buyer))
        void startReceiptAndDrawer({ kind: 'sale', saleId: sold.saleId }).then(receipt =>
          change(({ stage }) =>
            stage.kind === 'done' && stage.saleId === sold.saleId ? { stage: { ...stage, receipt } } : {},
          ),
        )
        onSold()
      }
    } catch (error) {
      return () => change(now => refusedState(now, errorCodeOf(error)))
    }
  }

  const complete: Sale['complete'] = payments => {
    if (recording.current || basket.length === 0) return
    recording.current = true
    changePaying(() => ({ completing: true, error: null }))
    void keysWait(async () => {
      const show = await record(payments)
      recording.current = false
      return show
    })
  }

  return {
    ...state,
    session,
    total: basketTotal(basket),
    needs,
    buyer,
    setBuyer,
    change,
    changePaying,
    keysWait,
    startPaying,
    backToSelling: () => change(() => ({ stage: { kind: 'selling' } })),
    complete,
  }
}

const openedAgain = (rx: NonNullable<SaleState['rx']>): NonNullable<SaleState['rx']> => ({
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
  { saleNumber, basket }: SaleState,
  sold: Awaited<ReturnType<typeof writerClient.execute<'recordSale'>>>,
  payments: SalePayments,
  buyer: Buyer | null,
): SaleState => ({
  saleNumber: saleNumber + 1,
  basket: [],
  stock: new Map(),
  rx: null,
  stage: {
    kind: 'done',
    ...sold,
    oversold: sold.oversold.map(id => basket.find(({ stockItemId }) => stockItemId === id)?.name ?? id),
    payments,
    buyer,
    receipt: PRINT_STARTED,
    shownAt: performance.now(),
  },
})

/** A pharmacist's authorisation that no longer holds is asked for again; anything else is said where people pay. */
const refusedState = ({ stage, rx }: SaleState, code: string): Partial<SaleState> => {
  if (stage.kind !== 'paying') return {}
  const refused = { ...stage, completing: false, error: errorMessage(code) }
  if (!rx || (code !== 'pharmacistPinNeeded' && code !== 'registrationExpired')) return { stage: refused }
  return { stage: { ...refused, phase: 'rx' }, rx: { ...rx, authorisation: null, done: null, box: 'pin' } }
}
