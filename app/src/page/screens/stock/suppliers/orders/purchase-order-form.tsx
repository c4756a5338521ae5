import { PURCHASE_ORDER_NOTE_MAX } from '@corvessa/domain-core/rules'
import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../../../../shared/texts/index.ts'
import { errorCodeOf, writerClient } from '../../../../kit/clients/writer-client.ts'
import { nameAndStrength } from '../../../../kit/formats/labels.ts'
import { modalDialogOpen } from '../../../../kit/inputs/dialogs.tsx'
import { Field } from '../../../../kit/inputs/field.tsx'
import { FindBox } from '../../../../kit/inputs/find-box.tsx'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../../../kit/inputs/notice.tsx'
import { refuseForm, useSending } from '../../../../kit/inputs/sending.ts'
import { marks } from '../../../../kit/keys/marks.ts'
import { useRefusedScan } from '../../../../kit/keys/use-refused-scan.ts'
import { useDraftAutosave } from '../../../../kit/reads/drafts.ts'
import type { Session } from '../../../session.ts'
import { DraftStrip } from '../../draft-strip.tsx'
import { noProductText, scannedProduct } from '../../scanned-product.ts'
import { SupplierPicker } from '../../supplier-picker.tsx'
import type { PickedSupplier } from '../../supplier-reads.ts'
import { PackLevelCell, RemoveCell } from '../../typed-line.tsx'
import {
  addOrderLine,
  addSuggestedLines,
  newOrderForm,
  type OrderProblem,
  orderFormIsEmpty,
  type PurchaseOrderDraft,
  type PurchaseOrderDraftLine,
  purchaseOrderCommand,
} from './order-form.ts'
import { RunningLowPanel, startsOpen } from './running-low-panel.tsx'

const FIND = 'order-find'
const PRODUCTS_SHOWN = 8

export interface OpenOrder {
  form: PurchaseOrderDraft
  /** The form is a draft that was left earlier. */
  pickedUp: boolean
  /** The supplier of a new form. */
  supplier: PickedSupplier | null
}

interface PurchaseOrderFormProps {
  open: OpenOrder
  session: Session
  onMade: (purchaseOrderId: string, text: string) => void
  /** Called with the form, to go on with it later; null when it is empty. */
  onLeave: (form: PurchaseOrderDraft | null) => void
}

const problemText = ({ problem, line }: OrderProblem): string =>
  problem === 'quantity' ? t('orderForm.problem.quantity', { line }) : t(`orderForm.problem.${problem}`)

/** The form of a new order. */
export const PurchaseOrderForm = ({ open, session, onMade, onLeave }: PurchaseOrderFormProps) => {
  const [form, setForm] = useState(open.form)
  const [pickedUp, setPickedUp] = useState(open.pickedUp)
  const [runningLow, showRunningLow] = useState(startsOpen)
  const find = useRef<HTMLInputElement>(null)
  const { busy, problem, wrongBox, formRef, refuseUnread, say, send } = useSending()
  const looking = useSending({ otherProblem: 'read.failed', lookedUpFrom: find })
  const kept = orderFormIsEmpty(form) ? null : form
  const forgetDraft = useDraftAutosave('purchaseOrder', kept, open.pickedUp ? open.form : null)
  useRefusedScan(() => {
    if (!modalDialogOpen()) say(t('scan.notForThisBox'))
  })

  const edit = (change: (now: PurchaseOrderDraft) => PurchaseOrderDraft) => {
    if (busy) return
    setForm(change)
    say(null)
    looking.say(null)
  }

  const toFind = () => find.current?.focus()

  /** Adds a line and gives it the focus. A product that is on the order already only gets the focus. */
  const add = (product: Parameters<typeof addOrderLine>[1]) => {
    flushSync(() => edit(now => addOrderLine(now, product)))
    const quantity = document.getElementById(quantityBox(product))
    if (!(quantity instanceof HTMLInputElement)) return
    quantity.focus()
    quantity.select()
  }

  const startAfresh = () => {
    forgetDraft()
    flushSync(() => {
      setForm(newOrderForm(open.supplier))
      setPickedUp(false)
      say(null)
    })
    toFind()
  }

  const make = () =>
    send(
      async () => {
        const checked = purchaseOrderCommand(form)
        if ('problem' in checked) return refuseForm(problemText(checked), checked.box)
        refuseUnread()
        return writerClient.execute({ type: 'createPurchaseOrder', ...checked.order }).catch((error: unknown) => {
          // This order is made already, so the form offers to start afresh.
          if (errorCodeOf(error) === 'purchaseOrderMade') setPickedUp(true)
          throw error
        })
      },
      ({ purchaseOrderId, number }) => {
        forgetDraft()
        onMade(purchaseOrderId, t('orders.created', { number, supplier: form.supplier?.name ?? '' }))
      },
    )

  const shown = (
    <div className="one-side" ref={formRef}>
      <section className="side-ground one-side order-form">
        <header className="order-head">
          <div>
            <h1>{t('orderForm.title')}</h1>
            <button type="button" className="button" disabled={busy} onClick={() => onLeave(kept)}>
              <Icon name="arrowLeft" />
              {t('orderForm.cancel')}
            </button>
          </div>
          <Field
            label={t('orderForm.note')}
            note={t('supplierForm.optional')}
            placeholder={t('orderForm.notePlaceholder')}
            maxLength={PURCHASE_ORDER_NOTE_MAX}
            readOnly={busy}
            value={form.note}
            onChange={note => edit(now => ({ ...now, note }))}
          />
          <SupplierPicker
            id="order-supplier"
            label={t('orderForm.supplier')}
            picked={form.supplier}
            onChange={supplier => edit(now => ({ ...now, supplier }))}
            nextField={FIND}
            mayAdd={session.permissions.includes('editStockItems')}
            invalid={wrongBox === 'supplier'}
            autoFocus={open.form.supplier === null}
          />
        </header>
        {pickedUp && <DraftStrip draft="purchaseOrder" onStartFresh={startAfresh} />}
        <div className="list" {...marks({ steps: 'lines' })}>
          {form.lines.length === 0 ? (
            <p className="empty-place order-none">{t('orderForm.empty')}</p>
          ) : (
            <OrderLines
              lines={form.lines}
              wrongBox={wrongBox}
              onChange={lines => edit(now => ({ ...now, lines }))}
              onLeave={toFind}
            />
          )}
          <div className="next-line">
            <FindBox
              box={find}
              id={FIND}
              name="find"
              label={t('orderForm.find')}
              placeholder={t('orderForm.findPlaceholder')}
              autoFocus={open.form.supplier !== null}
              invalid={wrongBox === 'find'}
              find={text => writerClient.query({ type: 'searchProducts', text, limit: PRODUCTS_SHOWN })}
              idOf={product => product.productId}
              matchLabel={product => t('orderForm.addLine', { name: nameAndStrength(product) })}
              onPick={add}
              onScan={gtin => looking.send(() => scannedProduct(gtin), add)}
              onType={() => {
                say(null)
                looking.say(null)
              }}
              none={text => noProductText(text, session)}
            >
              {nameAndStrength}
            </FindBox>
          </div>
        </div>
      </section>
      <footer className="screen-foot">
        <div className="says">
          <ErrorLine>{problem ?? looking.problem}</ErrorLine>
        </div>
        <button type="button" className="button button-go" disabled={busy} onClick={make}>
          {t(busy ? 'orderForm.creating' : 'orderForm.create')}
        </button>
      </footer>
    </div>
  )

  if (!session.permissions.includes('viewStockAnalytics')) return shown
  return (
    <div className={runningLow ? 'sides' : 'sides order-alone'}>
      {shown}
      <RunningLowPanel
        open={runningLow}
        onOpen={showRunningLow}
        supplier={form.supplier}
        ordered={new Set(form.lines.map(({ productId }) => productId))}
        onAdd={suggestions => edit(now => addSuggestedLines(now, suggestions))}
      />
    </div>
  )
}

const quantityBox = ({ productId }: { productId: string }): string => `order-quantity-${productId}`

interface OrderLinesProps {
  lines: readonly PurchaseOrderDraftLine[]
  wrongBox: string | null
  onChange: (lines: readonly PurchaseOrderDraftLine[]) => void
  /** Called after the last box of a line, and when a line was removed: the focus goes on to the next line. */
  onLeave: () => void
}

const OrderLines = ({ lines, wrongBox, onChange, onLeave }: OrderLinesProps) => {
  const change = (line: PurchaseOrderDraftLine, changes: Partial<PurchaseOrderDraftLine>) =>
    onChange(lines.map(one => (one === line ? { ...one, ...changes } : one)))
  return (
    <div className="rows" {...marks({ scansGoOn: true })}>
      <table className="table typed-in order-lines" aria-label={t('orderForm.title')}>
        <thead>
          <tr>
            <th scope="col">{t('delivery.col.line')}</th>
            <th scope="col">{t('orderForm.col.product')}</th>
            <th scope="col">{t('orderForm.col.pack')}</th>
            <th scope="col" className="end">
              {t('orderForm.col.quantity')}
            </th>
            <td />
          </tr>
        </thead>
        <tbody>
          {lines.map((line, place) => (
            <tr key={line.productId}>
              <td>{place + 1}</td>
              <th scope="row">{line.name}</th>
              <PackLevelCell
                label={t('orderForm.label.pack', { line: place + 1 })}
                line={line}
                onChange={packLevel => change(line, { packLevel })}
              />
              <td className="box end">
                <input
                  id={quantityBox(line)}
                  aria-label={t('orderForm.label.quantity', { line: place + 1 })}
                  inputMode="numeric"
                  autoComplete="off"
                  aria-invalid={wrongBox === line.productId}
                  value={line.quantityText}
                  onChange={event => change(line, { quantityText: event.target.value })}
                  onKeyDown={event => {
                    if (event.key !== 'Enter') return
                    event.preventDefault()
                    onLeave()
                  }}
                />
              </td>
              <RemoveCell
                label={t('orderForm.remove', { line: place + 1, name: line.name })}
                onRemove={() => {
                  onChange(lines.filter(one => one !== line))
                  onLeave()
                }}
              />
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  )
}
