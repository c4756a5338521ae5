import { useLayoutEffect, useRef, useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { errorCodeOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { errorMessage } from '../../../kit/formats/labels.ts'
import { ReceiptStatusLine } from '../../../kit/hardware/receipt-status-line.tsx'
import { DoneNotice, ErrorLine } from '../../../kit/inputs/notice.tsx'
import type { Release } from '../../../kit/keys/key-hold-buffer.ts'
import { useKeyHold } from '../../../kit/keys/use-key-hold.ts'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { useDeeds } from '../../../kit/reads/use-deeds.ts'
import { useRead } from '../../../kit/reads/use-read.ts'
import type { HeadedViewProps } from '../../screen-props.ts'
import { PharmacySalesList, usePharmacySales } from '../pharmacy-sales-list.tsx'
import type { ReturnDone } from './return-approvals.tsx'
import type { SaleToReturn } from './return-choice.ts'
import { ReturnForm } from './return-form.tsx'
import { UnseenReturn } from './unseen-return.tsx'
import { useReturnReceipt } from './use-return-receipt.ts'

const { query } = writerClient

type SaleRead = { read: number } & ({ sale: SaleToReturn } | { problem: string })

/**
 * Reads the sale that is returned, anew each time it is shown. Until it is read the sale before stays in sight, but can't be
 * used. Keys typed after a sale was opened wait for its form.
 */
const useSaleToReturn = () => {
  const [asked, ask] = useState<{ saleId: string | null; read: number; opened: boolean }>({
    saleId: null,
    read: 0,
    opened: false,
  })
  const { saleId, read } = asked
  const load = async (): Promise<SaleRead | null> => {
    if (saleId === null) return null
    return query({ type: 'saleToReturn', saleId }).then(
      sale => ({ read, sale }),
      error => ({ read, problem: errorMessage(errorCodeOf(error), 'returns.failed') }),
    )
  }
  const { latest, state } = useRead(load, String(read))
  const landed = state !== 'reading'

  const keyHold = useKeyHold({ escapeGoesThrough: true })
  const opening = useRef<Release | null>(null)
  useLayoutEffect(() => {
    const release = opening.current
    if (!landed || !release) return
    opening.current = null
    queueMicrotask(() => keyHold.replay(release))
  }, [landed, keyHold])

  const show = (shownId: string | null, opened = false) =>
    ask(before => ({ saleId: shownId, read: before.read + 1, opened }))
  return {
    ...asked,
    shown: latest && 'sale' in latest ? latest : null,
    problem: landed && latest && 'problem' in latest ? latest.problem : null,
    landed,
    show,
    open: (openedId: string) => {
      opening.current ??= keyHold.hold()
      show(openedId, true)
    },
  }
}

interface NewReturnProps extends HeadedViewProps {
  tillOpen: boolean
}

/** Finds the sale on the customer's receipt, and takes back what they bring. */
export const NewReturn = ({ head, views, session, tillOpen, onChanged }: NewReturnProps) => {
  const sales = usePharmacySales('returns.sales')
  const sale = useSaleToReturn()
  const { shown } = sale
  const earlier = useGrowingList(
    shown && shown.sale.returned > 0 ? { saleId: shown.sale.saleId, read: shown.read } : null,
    ({ saleId, limit, after }) => query({ type: 'returns', saleId, sort: 'oldest', limit, after }),
    made => made.returnId,
  )
  /** The receipt number of a return without its sale, as it stood in the search. */
  const [unseen, returnUnseen] = useState<string | null>(null)
  const lists = { ...sales.list, settled: sales.list.settled && sale.landed && earlier.settled }
  const deeds = useDeeds<ReturnDone>(lists, { onChanged })
  const notice = deeds.doneAt()
  const receipt = useReturnReceipt()
  const printed = notice && receipt.of(notice.returnId)

  /** The search finds nothing: the sale on the customer's receipt is not on this PC. */
  const nothingFound = sales.list.settled && !sales.list.failed && sales.list.rows.length === 0

  const pick = (saleId: string) => {
    const same = saleId === sale.saleId
    if (same && unseen === null && sale.problem === null) return
    if (!same) deeds.forget()
    returnUnseen(null)
    sale.show(saleId)
  }

  const returned = (done: ReturnDone) => {
    receipt.start(done.returnId)
    if (unseen === null) sale.show(sale.saleId)
    else returnUnseen(null)
    deeds.done(done)
  }

  /** After a refusal: another PC may have taken the goods back, or voided the sale. */
  const lookAgain = async () => {
    if (!shown) return
    const now = await query({ type: 'saleToReturn', saleId: shown.sale.saleId }).catch(() => shown.sale)
    if (JSON.stringify(now) !== JSON.stringify(shown.sale)) sale.open(now.saleId)
  }

  return (
    <div className="sides wide-panel" ref={deeds.placeRef}>
      <section className="side-ground">
        {head}
        <PharmacySalesList
          sales={sales}
          views={views}
          picked={unseen === null ? sale.saleId : null}
          onPick={pick}
          onOpen={saleId => {
            if (saleId !== sale.saleId) deeds.forget()
            returnUnseen(null)
            sale.open(saleId)
          }}
        />
        {notice && (
          <DoneNotice text={notice.text}>
            {printed && <ReceiptStatusLine state={printed} onPrint={receipt.printAgain} />}
          </DoneNotice>
        )}
        {!notice && sale.problem && <ErrorLine>{sale.problem}</ErrorLine>}
      </section>
      <section className="side-paper" inert={!sale.landed}>
        {unseen !== null ? (
          <UnseenReturn
            receiptNumber={unseen}
            onReturned={returned}
            onCancel={() => {
              returnUnseen(null)
              // The sale may have come meanwhile.
              sales.list.refresh()
              deeds.toSearch()
            }}
            {...{ session, tillOpen }}
          />
        ) : shown && !nothingFound ? (
          <ReturnForm
            key={shown.read}
            sale={shown.sale}
            earlier={earlier}
            opened={sale.opened}
            onBack={deeds.toSearch}
            onGivenUp={() => void lookAgain()}
            onReturned={returned}
            {...{ session, tillOpen }}
          />
        ) : (
          <UnseenOffer
            receiptNumber={sales.filter.text.trim().toUpperCase()}
            onStart={receiptNumber => {
              deeds.forget()
              returnUnseen(receiptNumber)
            }}
          />
        )}
      </section>
    </div>
  )
}

interface UnseenOfferProps {
  receiptNumber: string
  onStart: (receiptNumber: string) => void
}

const UnseenOffer = ({ receiptNumber, onStart }: UnseenOfferProps) => (
  <div className="empty-place unseen-offer">
    <p>{t('returns.pickSale')}</p>
    <p>{t('unseenReturn.offer')}</p>
    <button type="button" className="button" onClick={() => onStart(receiptNumber)}>
      {receiptNumber === '' ? t('unseenReturn.startBlank') : t('unseenReturn.start', { receiptNumber })}
    </button>
  </div>
)
