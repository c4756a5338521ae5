import { calendarDateAt, countedUnit, timeOfDayAt } from '@corvessa/domain-core/rules'
import { buildPurchaseOrder, type Paper, purchaseOrderText } from '@corvessa/receipt'
import { type ReactNode, useState } from 'react'
import type { PrintResult } from '../../../../../shared/hardware.ts'
import { purchaseOrderTextWords, purchaseOrderWords, receiptWords } from '../../../../../shared/paper-words.ts'
import { t } from '../../../../../shared/texts/index.ts'
import { errorCodeOf, writerClient } from '../../../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../../../kit/formats/country.ts'
import { formatCount, formatDay, formatTime } from '../../../../kit/formats/days.ts'
import { errorMessage, nameAndStrength } from '../../../../kit/formats/labels.ts'
import { hardwareFailure } from '../../../../kit/hardware/cash-drawer.tsx'
import { ReceiptPreview } from '../../../../kit/hardware/receipt-preview.tsx'
import { printProblemText } from '../../../../kit/hardware/receipt-status-line.tsx'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../../../kit/inputs/notice.tsx'
import { ReadPlace } from '../../../../kit/reads/read-place.tsx'
import { useRead } from '../../../../kit/reads/use-read.ts'

const { query, hardware } = writerClient

const readOrder = async (purchaseOrderId: string) => {
  const [order, settings, paper] = await Promise.all([
    query({ type: 'purchaseOrder', purchaseOrderId }),
    query({ type: 'pharmacySettings' }),
    hardware<'hardwareSetup'>({ type: 'hardwareSetup' }).then(
      setup => setup.paper,
      (): Paper => '80mm',
    ),
  ])
  const { pharmacyName: name, pharmacyAddress: address, pharmacyPhone: phone } = settings
  return { order, pharmacy: { name, address, phone }, paper }
}

type ReadOrder = Awaited<ReturnType<typeof readOrder>>

/** One order, with buttons to print or send it. */
export const PurchaseOrderDetail = ({ purchaseOrderId }: { purchaseOrderId: string }) => {
  const read = useRead(() => readOrder(purchaseOrderId), purchaseOrderId)
  if (read.state === 'reading') return <p className="empty-place list-reading">{t('receipts.reading')}</p>
  return <ReadPlace read={read}>{shown => <ShownOrder key={purchaseOrderId} {...shown} />}</ReadPlace>
}

type Said = { done: string } | { problem: string } | 'printing' | 'sharing' | null

const printed = (result: PrintResult): Said =>
  result.ok ? { done: t('orders.printed') } : { problem: printProblemText(result) }

const ShownOrder = ({ order, pharmacy, paper }: ReadOrder) => {
  const { purchaseOrderId, number, supplierName, supplierPhone, createdAt, staffName, note, lines } = order
  const [said, say] = useState<Said>(null)
  const date = calendarDateAt(createdAt, TIME_ZONE)
  const made = t('orders.meta', {
    supplier: supplierName,
    date: `${formatDay(date)} ${formatTime(createdAt, TIME_ZONE)}`,
  })
  const by = staffName === null ? '' : `${t('list.separator')}${t('orders.by', { name: staffName })}`

  const share = async (via: 'copy' | 'whatsapp') => {
    if (said === 'sharing') return
    say('sharing')
    say(
      await hardware<'sharePurchaseOrder'>({ type: 'sharePurchaseOrder', purchaseOrderId, via }).then(
        () => ({ done: t(via === 'copy' ? 'orders.copied' : 'orders.opened') }),
        error => {
          // A long order may make a longer link than Windows opens.
          const why = via === 'copy' ? errorMessage(errorCodeOf(error), 'error.tillOther') : t('orders.copyInstead')
          return { problem: t('orders.shareFailed', { detail: why }) }
        },
      ),
    )
  }

  const print = async () => {
    if (said === 'printing') return
    say('printing')
    say(
      printed(
        await hardware<'printPurchaseOrder'>({ type: 'printPurchaseOrder', purchaseOrderId }).catch(hardwareFailure),
      ),
    )
  }

  return (
    <>
      <header className="side-head">
        <h1>{number}</h1>
        <p className="help whole-line">{made + by}</p>
      </header>
      <div className="side-body">
        <section className="part">
          <ol className="order-products wide">
            {lines.map((line, place) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: an order is never changed
              <li key={place}>
                <span>
                  <b>{nameAndStrength(line)}</b>
                  <span className="help">
                    {t('po.pack', {
                      packLevel: line.packLevel,
                      baseUnits: line.baseUnitsPerPack,
                      baseUnit: countedUnit(line.baseUnit, line.baseUnitsPerPack),
                    })}
                  </span>
                </span>
                <b>
                  {formatCount(line.quantity)} {countedUnit(line.packLevel, line.quantity)}
                </b>
              </li>
            ))}
          </ol>
          {note && <p>{note}</p>}
        </section>
        <section className="part">
          <div className="buttons">
            <Action icon="copy" onPress={() => void share('copy')}>
              {t('orders.copy')}
            </Action>
            <Action icon="message" onPress={() => void share('whatsapp')}>
              {t('orders.open')}
            </Action>
            <Action icon="printer" onPress={() => void print()}>
              {t('orders.print')}
            </Action>
          </div>
          <p className="help">
            {supplierPhone ? t('orders.openHelp') : t('orders.noPhone', { supplier: supplierName })}
          </p>
          <Outcome said={said} />
        </section>
        <section className="part">
          <h2>{t('orders.whatsapp')}</h2>
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long line scrolls, by keyboard too */}
          <pre className="order-message wide" tabIndex={0}>
            {purchaseOrderText(order, pharmacy, date, purchaseOrderTextWords())}
          </pre>
        </section>
        <section className="part">
          <h2>{t('orders.preview')}</h2>
          <ReceiptPreview
            bytes={buildPurchaseOrder(
              { order, pharmacy, date, time: timeOfDayAt(createdAt, TIME_ZONE) },
              { paper, words: purchaseOrderWords(), receiptWords: receiptWords() },
            )}
            paper={paper}
            label={t('orders.previewLabel', { number })}
          />
        </section>
      </div>
    </>
  )
}

interface ActionProps {
  icon: 'copy' | 'message' | 'printer'
  onPress: () => void
  children: ReactNode
}

const Action = ({ icon, onPress, children }: ActionProps) => (
  <button type="button" className="button" onClick={onPress}>
    <Icon name={icon} />
    {children}
  </button>
)

/** Says how printing or sending went. The line keeps its room while it is empty. */
const Outcome = ({ said }: { said: Said }) => {
  if (said === null || said === 'sharing') return <ErrorLine>{null}</ErrorLine>
  if (said === 'printing') return <p role="status">{t('orders.printing')}</p>
  if ('problem' in said) return <ErrorLine>{said.problem}</ErrorLine>
  return (
    <p className="done" role="status">
      <Icon name="check" size={16} />
      {said.done}
    </p>
  )
}
