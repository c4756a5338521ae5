import type { PrintResult } from '../../../shared/hardware.ts'
import { type PlainMessageKey, t } from '../../../shared/texts/index.ts'
import { preventDefaultHandler } from '../inputs/focus.ts'
import { Icon, type IconName } from '../inputs/icon.tsx'
import { KeyCap } from '../inputs/key-cap.tsx'
import type { ReceiptPrintState } from './receipt-print.ts'
import { useF7Print } from './use-f7-print.ts'
import './receipt-status-line.css'

interface ReceiptStatusLineProps {
  state: ReceiptPrintState
  /** Called by the button, whether it says "Print", "Print a copy" or "Try again". */
  onPrint: () => void
}

interface PrintStatus {
  text: string
  icon: IconName
  problem?: true
  /** The button's text. */
  next: PlainMessageKey | null
}

export const printProblemText = ({ problem, detail }: Extract<PrintResult, { ok: false }>): string =>
  problem === 'failed' ? t('receipt.status.failed', { detail }) : t(`receipt.status.${problem}`)

const printStatusOf = ({ working, receipt, drawer, printed }: ReceiptPrintState): PrintStatus => {
  const next = printed ? 'receipt.printCopy' : 'receipt.print'
  if (working) return { text: t('receipt.status.working'), icon: 'receipt', next: null }
  if (receipt?.ok) {
    return drawer?.ok === false
      ? { text: t('receipt.status.noDrawer'), icon: 'alert', problem: true, next }
      : { text: t('receipt.status.printed'), icon: 'receipt', next }
  }
  const failure = receipt ?? drawer
  if (failure?.ok === false) {
    return { text: printProblemText(failure), icon: 'alert', problem: true, next: 'receipt.printAgain' }
  }
  return drawer
    ? { text: t('receipt.status.drawerOpened'), icon: 'drawer', next }
    : { text: t('receipt.status.notPrinted'), icon: 'receipt', next }
}

/** Whether the receipt printed and the drawer opened, with a button to print or try again. F7 presses it. */
export const ReceiptStatusLine = ({ state, onPrint }: ReceiptStatusLineProps) => {
  const { text, icon, problem, next } = printStatusOf(state)

  useF7Print(onPrint)

  return (
    <div className={problem ? 'receipt-status receipt-problem' : 'receipt-status'}>
      <Icon name={icon} size={22} />
      <p role="status">{text}</p>
      {next && (
        <button
          type="button"
          className="button"
          onMouseDown={preventDefaultHandler}
          onClick={event => {
            event.stopPropagation()
            onPrint()
          }}
        >
          {t(next)}
          <KeyCap>{t('receipt.printKeys')}</KeyCap>
        </button>
      )}
    </div>
  )
}
