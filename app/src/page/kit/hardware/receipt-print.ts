/** Printing the receipt of a sale or return, and opening the drawer for it. */
import type { PrintResult, ReceiptRef } from '../../../shared/hardware.ts'
import { writerClient } from '../clients/writer-client.ts'
import { hardwareFailure } from './cash-drawer.tsx'

export interface ReceiptPrintState {
  /** The printer hasn't answered yet. */
  working: boolean
  /** Null when no receipt was to be printed; `drawer` likewise. */
  receipt: PrintResult | null
  drawer: PrintResult | null
  /** A receipt has printed: any further one is a copy. */
  printed: boolean
}

export const PRINT_STARTED: ReceiptPrintState = { working: true, receipt: null, drawer: null, printed: false }

/** After a sale or return: prints, and opens the drawer, as the pharmacy's settings say. */
export const startReceiptAndDrawer = async (receipt: ReceiptRef): Promise<ReceiptPrintState> => {
  const outcome = await writerClient
    .hardware<'completed'>({ type: 'completed', receipt })
    .catch(error => ({ drawer: null, receipt: hardwareFailure(error) }))
  return { working: false, ...outcome, printed: outcome.receipt?.ok === true }
}

/** Whether opening the drawer can be tried again: not when it needs its key, or when there is none. */
const drawerFailed = ({ drawer }: ReceiptPrintState): boolean =>
  drawer?.ok === false && (drawer.problem === 'unreachable' || drawer.problem === 'failed')

/**
 * Prints the receipt, as a copy once one has printed, and tries to open a drawer that stayed shut. Where the settings print
 * no receipt, "Try again" opens the drawer alone, until somebody asks for the receipt.
 */
export const printAgain = async (
  receipt: ReceiptRef,
  state: ReceiptPrintState,
  receiptWanted = false,
): Promise<ReceiptPrintState> => {
  const { hardware } = writerClient
  const openDrawer = drawerFailed(state)
  if (openDrawer && state.receipt === null && !receiptWanted) {
    const drawer = await hardware<'openDrawer'>({ type: 'openDrawer', receipt }).catch(hardwareFailure)
    return { ...state, working: false, drawer }
  }
  const copy = state.printed
  const outcome = await hardware<'printReceipt'>({ type: 'printReceipt', receipt, copy, openDrawer }).catch(
    hardwareFailure,
  )
  return {
    working: false,
    receipt: outcome,
    drawer: openDrawer ? outcome : state.drawer,
    printed: state.printed || outcome.ok,
  }
}
