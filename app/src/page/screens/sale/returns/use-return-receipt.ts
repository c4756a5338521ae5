import { useState } from 'react'
import {
  PRINT_STARTED,
  printAgain,
  type ReceiptPrintState,
  startReceiptAndDrawer,
} from '../../../kit/hardware/receipt-print.ts'

/** The drawer and the receipt of the last return. An answer for an earlier one is not its own. */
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
