import { BATCH_NUMBER_MAX } from '@corvessa/domain-core/rules'
import { useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { type PlainMessageKey, t } from '../../../../shared/texts/index.ts'
import type { ProductToStock } from '../../../dialogs/products/local-product.ts'
import { StockProduct } from '../../../dialogs/products/stock-product.tsx'
import { errorCodeOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import { modalDialogOpen } from '../../../kit/inputs/dialogs.tsx'
import { Field } from '../../../kit/inputs/field.tsx'
import { FindBox } from '../../../kit/inputs/find-box.tsx'
import { refuseForm, useSending } from '../../../kit/inputs/sending.ts'
import { useKeyHold } from '../../../kit/keys/use-key-hold.ts'
import { useRefusedScan } from '../../../kit/keys/use-refused-scan.ts'
import { useDraftAutosave } from '../../../kit/reads/drafts.ts'
import { ReadPlace } from '../../../kit/reads/read-place.tsx'
import { useRead } from '../../../kit/reads/use-read.ts'
import type { ScreenProps } from '../../screen-props.ts'
import { DraftStrip } from '../draft-strip.tsx'
import { noProductText, scannedProduct } from '../scanned-product.ts'
import { SupplierPicker } from '../supplier-picker.tsx'
import { packSizeOf, readSupplier, refreshStoredPacks } from '../supplier-reads.ts'
import { DeliveryFoot } from './delivery-foot.tsx'
import {
  boxOfLine,
  type DeliveryDraft,
  type DeliveryProblem,
  deliveryCommand,
  deliveryFormIsEmpty,
  type KeptDelivery,
  newDeliveryForm,
  newDeliveryLine,
  nextLineKey,
  readDeliveryDraft,
} from './delivery-form.ts'
import { DeliveryLines } from './delivery-lines.tsx'
import './delivery.css'

const FIND = 'delivery-find'
const SUPPLIER = 'delivery-supplier'

/** Refusals that don't concern the lines, and have sentences of their own. */
const NOT_ABOUT_LINES = ['deliveryRecorded', 'notPermitted', 'notSignedIn', 'updating', 'databaseDamaged']

const recordedText = (invoice: string, batches: number): string =>
  batches === 1 ? t('delivery.recordedOne', { invoice }) : t('delivery.recordedMany', { invoice, count: batches })

const problemText = ({ problem, line }: DeliveryProblem): string => {
  if (line === null) return t(`delivery.problem.${problem}` as PlainMessageKey)
  if (problem === 'batchNumberLong') return t('delivery.problem.batchNumberLong', { line, max: BATCH_NUMBER_MAX })
  return t(`delivery.problem.${problem}` as 'delivery.problem.quantity', { line })
}

/** Records a delivery, whose invoice is typed in line by line. */
export const DeliveryScreen = (props: ScreenProps) => {
  const kept = useRead(readDeliveryDraft)
  useKeyHold({ ready: kept.state !== 'reading' })
  if (kept.state === 'read') return <DeliveryForm {...props} kept={kept.value} />
  return (
    <div className="one-side" aria-busy={kept.state === 'reading'}>
      <section className="side-ground one-side">
        <h1>{t('delivery.title')}</h1>
        <ReadPlace read={kept} autoFocus>
          {() => null}
        </ReadPlace>
      </section>
    </div>
  )
}

const DeliveryForm = ({ session, onChanged, kept }: ScreenProps & { kept: KeptDelivery }) => {
  const [form, setForm] = useState<DeliveryDraft>(() => kept.form ?? newDeliveryForm())
  const [pickedUp, setPickedUp] = useState(kept.form !== null)
  const [done, setDone] = useState(
    kept.recorded && recordedText(kept.recorded.supplierInvoiceNumber, kept.recorded.batchIds.length),
  )
  /** The key of the line that was just added, which has the focus. */
  const [newest, setNewest] = useState<number | null>(null)
  const invoice = useRef<HTMLInputElement>(null)
  const find = useRef<HTMLInputElement>(null)
  const { busy, problem, wrongBox, formRef, refuseUnread, say, send } = useSending()
  const looking = useSending({ otherProblem: 'read.failed', lookedUpFrom: find })
  const forgetDraft = useDraftAutosave('delivery', deliveryFormIsEmpty(form) ? null : form, kept.form)
  useRefusedScan(() => {
    if (!modalDialogOpen()) say(t('scan.notForThisBox'))
  })

  // Somebody who comes back goes on where they stopped: a product's name must not end up behind the invoice number.
  useLayoutEffect(() => {
    const section = find.current?.closest('section')
    const boxes = [...(section?.querySelectorAll<HTMLInputElement>(`input:not(#${SUPPLIER})`) ?? [])]
    boxes.find(({ value }) => value === '')?.focus()
  }, [])

  const edit = (change: (now: DeliveryDraft) => DeliveryDraft) => {
    if (busy) return
    setForm(change)
    setDone(null)
    say(null)
    looking.say(null)
  }

  /** Counted apart from the lines: a scan adds its line late, when another may have been added meanwhile. */
  const nextKey = useRef(nextLineKey(form))
  const addLine = (item: Parameters<typeof newDeliveryLine>[0], packLevel?: string) => {
    const key = nextKey.current++
    edit(now => ({ ...now, lines: [...now.lines, newDeliveryLine(item, key, packLevel)] }))
    setNewest(key)
  }

  /** A product that isn't stocked here yet gets its first price before its line. */
  const [stocking, stock] = useState<ProductToStock | null>(null)
  const mayStock = session.permissions.includes('sell')
  const add = (product: ProductToStock) => {
    if (product.stockItem) addLine({ ...product, ...product.stockItem })
    else if (mayStock && product.packLevels.length > 0) stock(product)
    else looking.say(t('delivery.notStocked', { name: nameAndStrength(product) }))
  }

  const startAfresh = () => {
    forgetDraft()
    flushSync(() => {
      setForm(newDeliveryForm())
      setPickedUp(false)
      setDone(null)
      say(null)
    })
    invoice.current?.focus()
  }

  /** Refuses a line whose pack holds something else by now than the form shows: it was decided on meanwhile. */
  const withPacksOfNow = async (): Promise<DeliveryDraft> => {
    const lines = await refreshStoredPacks(form.lines, ({ stockItemId }) => ({ stockItemId }))
    const place = lines.findIndex((line, at) => packSizeOf(line) !== packSizeOf(form.lines[at]!))
    const resized = lines[place]
    if (!resized) return { ...form, lines }
    setForm(now => ({ ...now, lines }))
    return refuseForm(t('delivery.problem.resized', { line: place + 1 }), boxOfLine('quantityText', resized))
  }

  const record = () => {
    // A second press, right after the delivery was recorded, must not refuse the empty form.
    if (done !== null && deliveryFormIsEmpty(form)) return invoice.current?.focus()
    setDone(null)
    send(
      async () => {
        const checked = deliveryCommand(await withPacksOfNow())
        if ('problem' in checked) return refuseForm(problemText(checked), checked.box)
        refuseUnread()
        const { delivery } = checked
        const { batchIds } = await writerClient.execute({ type: 'recordDelivery', ...delivery }).catch(refused)
        const number = delivery.supplierInvoiceNumber
        const owed = delivery.onCredit && form.supplier ? await readSupplier(form.supplier.supplierId) : null
        if (!owed) return recordedText(number, batchIds.length)
        const { name, balance } = owed
        return t('delivery.recordedCredit', { invoice: number, supplier: name, balance: formatLocalMoney(balance) })
      },
      said => {
        startAfresh()
        setDone(said)
        onChanged()
      },
    )
  }

  const refused = (error: unknown): never => {
    const code = errorCodeOf(error)
    // This delivery is on record already, so the form offers to start afresh.
    if (code === 'deliveryRecorded') setPickedUp(true)
    if (NOT_ABOUT_LINES.includes(code)) throw error
    return refuseForm(t('delivery.failed'))
  }

  return (
    <div className="one-side" ref={formRef}>
      <section className="side-ground one-side">
        <header className="delivery-head">
          <div>
            <h1>{t('delivery.title')}</h1>
            <p className="intro">{t('delivery.intro')}</p>
            {pickedUp && <DraftStrip draft="delivery" onStartFresh={startAfresh} />}
          </div>
          <Field
            ref={invoice}
            label={t('delivery.invoice')}
            readOnly={busy}
            invalid={wrongBox === 'invoiceNumber'}
            value={form.supplierInvoiceNumber}
            onChange={supplierInvoiceNumber => edit(now => ({ ...now, supplierInvoiceNumber }))}
            onKeyDown={event => {
              if (event.key !== 'Enter') return
              event.preventDefault()
              document.getElementById(form.supplier ? FIND : SUPPLIER)?.focus()
            }}
          />
          <SupplierPicker
            id={SUPPLIER}
            label={t('delivery.supplier')}
            picked={form.supplier}
            onChange={supplier => edit(now => ({ ...now, supplier }))}
            nextField={FIND}
            mayAdd={session.permissions.includes('editStockItems')}
            invalid={wrongBox === 'supplier'}
          />
        </header>
        <div className="list">
          <DeliveryLines
            lines={form.lines}
            newest={newest}
            wrongBox={wrongBox}
            onChange={lines => edit(now => ({ ...now, lines }))}
            onLeave={() => find.current?.focus()}
          />
          <div className="next-line">
            <FindBox
              box={find}
              id={FIND}
              name="find"
              label={t('delivery.find')}
              placeholder={t('delivery.findPlaceholder')}
              invalid={wrongBox === 'find'}
              find={text => writerClient.query({ type: 'searchProducts', text })}
              idOf={product => product.productId}
              matchLabel={product => t('delivery.addLine', { name: nameAndStrength(product) })}
              onPick={add}
              onScan={gtin => looking.send(() => scannedProduct(gtin), add)}
              onType={() => {
                say(null)
                looking.say(null)
              }}
              none={text => noProductText(text, session)}
            >
              {product => (
                <>
                  {nameAndStrength(product)}{' '}
                  {!product.stockItem && <span className="tag">{t('search.notStocked')}</span>}
                </>
              )}
            </FindBox>
          </div>
        </div>
      </section>
      <DeliveryFoot
        form={form}
        busy={busy}
        done={done}
        problem={problem ?? looking.problem}
        onCredit={onCredit => edit(now => ({ ...now, onCredit }))}
        onRecord={record}
      />
      {stocking && (
        <StockProduct
          product={stocking}
          cancelLabel={t('addLocal.cancel')}
          unasked="line"
          onDone={(_, { stockItemId, packLevel }) => {
            stock(null)
            addLine({ ...stocking, stockItemId }, packLevel)
          }}
          onCancel={() => stock(null)}
        />
      )}
    </div>
  )
}
