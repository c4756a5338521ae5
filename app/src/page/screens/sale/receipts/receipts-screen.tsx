import { type ComponentProps, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { PrintResult, ReceiptRef } from '../../../../shared/hardware.ts'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { hardwareFailure } from '../../../kit/hardware/cash-drawer.tsx'
import { ViewSwitch } from '../../../kit/lists/view-switch.tsx'
import { remembers, useScreenMemory } from '../../../kit/reads/screen-memory.ts'
import { useRead } from '../../../kit/reads/use-read.ts'
import type { ScreenProps } from '../../screen-props.ts'
import { MadeReturnsList, useMadeReturns } from '../made-returns-list.tsx'
import { PharmacySalesList, usePharmacySales } from '../pharmacy-sales-list.tsx'
import { PlaceHead } from '../place-head.tsx'
import { ReceiptCopyPanel, receiptKey } from './receipt-copy-panel.tsx'

const VIEWS = ['sales', 'returns'] as const
type View = (typeof VIEWS)[number]
const RECEIPTS_VIEW = remembers<View>('receipts.view', 'sales')
const VIEW_NAMES = { sales: 'receipts.viewSales', returns: 'receipts.viewReturns' } as const

/** Prints copies, one at a time, and tells how the last one went. */
const useCopyPrint = () => {
  const [last, setLast] = useState<{ key: string; outcome: 'working' | PrintResult } | null>(null)
  return {
    outcomeOf: (receipt: ReceiptRef) => (last?.key === receiptKey(receipt) ? last.outcome : null),
    print: async (receipt: ReceiptRef) => {
      if (last?.outcome === 'working') return
      const key = receiptKey(receipt)
      setLast({ key, outcome: 'working' })
      const request = { type: 'printReceipt', receipt, copy: true, openDrawer: false } as const
      setLast({ key, outcome: await writerClient.hardware<'printReceipt'>(request).catch(hardwareFailure) })
    },
  }
}

/** Prints a copy of any receipt. */
export const ReceiptsScreen = ({ onGoTo }: ScreenProps) => {
  const [view, show] = useScreenMemory(RECEIPTS_VIEW)
  const [saleId, pickSale] = useState<string | null>(null)
  const [returnId, pickReturn] = useState<string | null>(null)
  const setup = useRead(() => writerClient.hardware<'hardwareSetup'>({ type: 'hardwareSetup' }))
  const copy = useCopyPrint()
  const printButton = useRef<HTMLButtonElement>(null)

  const views = (
    <ViewSwitch
      label={t('receipts.view')}
      views={VIEWS}
      shown={view}
      labelOf={one => t(VIEW_NAMES[one])}
      onShow={show}
    />
  )
  const ofSale: ReceiptRef | null = saleId === null ? null : { kind: 'sale', saleId }
  const ofReturn: ReceiptRef | null = returnId === null ? null : { kind: 'return', returnId }
  const receipt = view === 'sales' ? ofSale : ofReturn

  const open = (pick: () => void) => {
    flushSync(pick)
    printButton.current?.focus()
  }

  return (
    <div className="sides wide-panel">
      <section className="side-ground">
        <PlaceHead title={t('receipts.title')} intro={t('receipts.intro')} onGoTo={onGoTo} />
        {view === 'sales' ? (
          <Sales views={views} picked={saleId} onPick={pickSale} onOpen={id => open(() => pickSale(id))} />
        ) : (
          <Returns views={views} picked={returnId} onPick={pickReturn} onOpen={id => open(() => pickReturn(id))} />
        )}
      </section>
      <aside className="side-paper">
        {receipt ? (
          <ReceiptCopyPanel
            receipt={receipt}
            paper={setup.value?.paper ?? '80mm'}
            outcome={copy.outcomeOf(receipt)}
            printButton={printButton}
            onPrint={() => void copy.print(receipt)}
          />
        ) : (
          <p className="empty-place">{t('receipts.pick')}</p>
        )}
      </aside>
    </div>
  )
}

const Sales = (props: Omit<ComponentProps<typeof PharmacySalesList>, 'sales'>) => (
  <PharmacySalesList sales={usePharmacySales('receipts.sales')} {...props} />
)

const Returns = (props: Omit<ComponentProps<typeof MadeReturnsList>, 'returns'>) => (
  <MadeReturnsList returns={useMadeReturns('receipts.returns')} {...props} />
)
