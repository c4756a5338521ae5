/*
 * Shows a receipt as its copy will look on paper, with a button and the F7 key to print it. The
 * reference to a sale or a return decides which query reads the receipt; buildReceipt turns the
 * answer into bytes, and the preview draws those. The panel doesn't print: it calls `onPrint`, and
 * the caller hands the result back as `outcome`.
 */
import { buildReceipt, type Paper } from '@corvessa/receipt'
import type { RefObject } from 'react'
import type { PrintResult, ReceiptRef } from '../../../../shared/hardware.ts'
import { receiptWords } from '../../../../shared/paper-words.ts'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { ReceiptPreview } from '../../../kit/hardware/receipt-preview.tsx'
import { printProblemText } from '../../../kit/hardware/receipt-status-line.tsx'
import { useF7Print } from '../../../kit/hardware/use-f7-print.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { KeyCap } from '../../../kit/inputs/key-cap.tsx'
import { ReadFailed } from '../../../kit/reads/read-place.tsx'
import { useRead } from '../../../kit/reads/use-read.ts'
import './receipt-copy-panel.css'

/**
 * Taken off the client and called on its own, so `query` must work without `this`.
 */
const { query } = writerClient

/**
 * The kind in front keeps a sale and a return apart even if their ids are equal: the id 7 gives
 * `sale:7` or `return:7`.
 */
export const receiptKey = (receipt: ReceiptRef): string =>
  receipt.kind === 'sale' ? `sale:${receipt.saleId}` : `return:${receipt.returnId}`

/**
 * The two queries differ only in the name of the id. The panel treats their answers alike, so both
 * must give a document that buildReceipt accepts, with `number` and `voided`.
 */
const readReceipt = (receipt: ReceiptRef) =>
  receipt.kind === 'sale'
    ? query({ type: 'saleReceipt', saleId: receipt.saleId })
    : query({ type: 'returnReceipt', returnId: receipt.returnId })

interface ReceiptCopyPanelProps {
  receipt: ReceiptRef
  /**
   * Goes to both buildReceipt and the preview, which have to agree on the paper for the picture to
   * be right.
   */
  paper: Paper
  /** How printing went; null until a copy of this receipt is asked for. */
  outcome: 'working' | PrintResult | null
  /**
   * Made by the caller, which can reach the button through it. It is null while the panel isn't
   * mounted.
   */
  printButton: RefObject<HTMLButtonElement | null>
  /**
   * Called by the button and by F7 alike. The button is only marked as busy during printing, not
   * disabled, so the caller decides what a second press does.
   */
  onPrint: () => void
}

/** The receipt as the copy will print, and the button that prints it. */
export const ReceiptCopyPanel = ({ receipt, paper, outcome, printButton, onPrint }: ReceiptCopyPanelProps) => {
  // The function is a new one at each render and can't show whether another receipt is meant; the
  // key can.
  const read = useRead(() => readReceipt(receipt), receiptKey(receipt))
  // Hides the browser's global `document` within this component. It is empty while reading and
  // after a failure; the body then tells the two apart by the state of the read.
  const document = read.value
  useF7Print(onPrint)

  return (
    <>
      <header className="side-head">
        {/* A space keeps the room of the number while the receipt is read. */}
        <h1>{document?.number ?? '\u00a0'}</h1>
        <p className="help whole-line">{t(document?.voided ? 'receipts.voided' : 'receipts.copyNote')}</p>
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long receipt scrolls, by keyboard too */}
      <section className="side-body copy-paper" tabIndex={0} aria-label={t('receipts.copyNote')}>
        {document ? (
          <ReceiptPreview
            bytes={buildReceipt(document, { paper, words: receiptWords(), copy: true })}
            paper={paper}
            label={t('receipts.previewLabel', { number: document.number })}
          />
        ) : (
          <div className="empty-place">
            {read.state === 'failed' ? (
              <ReadFailed read={read} />
            ) : (
              <p className="list-reading">{t('receipts.reading')}</p>
            )}
          </div>
        )}
      </section>
      <footer className="side-foot">
        <CopyStatus outcome={outcome} />
        <button
          ref={printButton}
          type="button"
          className="button button-go"
          aria-busy={outcome === 'working'}
          onClick={onPrint}
        >
          <Icon name="printer" />
          {t('receipt.printCopy')}
          <KeyCap>{t('receipt.printKeys')}</KeyCap>
        </button>
      </footer>
    </>
  )
}

/** Says how printing went. The line keeps its room while it is empty. */
const CopyStatus = ({ outcome }: Pick<ReceiptCopyPanelProps, 'outcome'>) => {
  // Before and during printing the same paragraph is drawn, first empty and then with text. As it
  // is already on the page as a status, a screen reader can announce the words when they appear in
  // it.
  if (outcome === null || outcome === 'working') {
    return (
      <p className="copy-status" role="status">
        {outcome && t('receipt.status.working')}
      </p>
    )
  }
  // From here on there is a result. Only a failed one goes to printProblemText, and it also gets
  // the warning look and the alert icon.
  return (
    <p className={outcome.ok ? 'copy-status' : 'copy-status warning'} role="status">
      <Icon name={outcome.ok ? 'check' : 'alert'} />
      {outcome.ok ? t('receipts.printed') : printProblemText(outcome)}
    </p>
  )
}
