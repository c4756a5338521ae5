import { useState } from 'react'
import {
  PRINT_STARTED,
  printAgain,
  type ReceiptPrintState,
  startReceiptAndDrawer,
} from '../../../kit/hardware/receipt-print.ts'

/** Prints the receipt of the last return, and opens the drawer. Answers that belong to an earlier return are ignored. */
export const useReturnReceipt = () => {
  const [last, setLast] = useState<{ returnId: string; state: ReceiptPrintState } | null>(null)

  const follow = async (returnId: string, printing: Promise<ReceiptPrintState>) => {
    const state = await printing
    setLast(now => (now?.returnId === returnId ? { returnId, state } : now))
  }

  return {
    of: (returnId: string): ReceiptPrintState | null => (last?.returnId === returnId ? last.state : null),
    start: (returnId: string): void => {
      setLast({ returnId, state: PRINT_STARTED })
      void follow(returnId, startReceiptAndDrawer({ kind: 'return', returnId }))
    },
    printAgain: (): void => {
      if (!last || last.state.working) return
      const { returnId, state } = last
      setLast({ returnId, state: { ...state, working: true } })
      void follow(returnId, printAgain({ kind: 'return', returnId }, state))
    },
  }
}
