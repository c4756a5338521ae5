/** The printer's and the drawer's side of a sale or return that is made. */
import type { PrintResult, ReceiptRef } from '../../../shared/hardware.ts'
import { writerClient } from '../clients/writer-client.ts'
import { hardwareFailure } from './cash-drawer.tsx'

export interface ReceiptPrintState {
  /** A request for it is on its way. */
  working: boolean
  /** Null when nothing was to be printed, or opened. */
  receipt: PrintResult | null
  drawer: PrintResult | null
  /** One has printed: any further one is a copy. */
  printed: boolean
}

export const PRINT_STARTED: ReceiptPrintState = { working: true, receipt: null, drawer: null, printed: false }

/** Prints and opens the drawer as the pharmacy wants it after each sale or return. */
export const startReceiptAndDrawer = async (receipt: ReceiptRef): Promise<ReceiptPrintState> => {
  const outcome = await writerClient
    .hardware<'completed'>({ type: 'completed', receipt })
    .catch(error => ({ drawer: null, receipt: hardwareFailure(error) }))
  return { working: false, ...outcome, printed: outcome.receipt?.ok === true }
}

/** A drawer that has to be opened with its key, or that there is none of, is not tried again. */
const drawerFailed = ({ drawer }: ReceiptPrintState): boolean =>
  drawer?.ok === false && (drawer.problem === 'unreachable' || drawer.problem === 'failed')

/**
 * Prints the receipt, as a copy once one has printed, and tries a drawer again that didn't open. While nothing was to be
 * printed, trying again means the drawer alone, unless somebody has asked for the receipt.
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
