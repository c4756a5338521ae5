/** The printer's and the drawer's side of a sale or return that is made. */
import type { PrintResult, ReceiptRef } from '../../shared/hardware.ts'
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
