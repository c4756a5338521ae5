/** Messages between the page and the writer about the receipt printer and the cash drawer. */
import type { ListPage } from '@corvessa/domain-core'
import type { DrawerPin, Paper } from '@corvessa/receipt'
import type { InstalledPrinter } from '@corvessa/shell/system'

export type Printer =
  /** `name` is what Windows calls it. With `driver` it takes only whole pages, through the printer's own driver. */
  { kind: 'windows'; name: string; driver: boolean } | { kind: 'network'; host: string; port: number }

/** The printer and drawer of this PC. */
export interface HardwareSetup {
  printer: Printer | null
  paper: Paper
  /** The printer's pin that opens the cash drawer; null without a drawer. */
  drawerPin: DrawerPin | null
}

/** Whether the printer takes only whole pages, through its own driver. Then it can't open the drawer. */
export const printsThroughDriver = ({ printer }: HardwareSetup): boolean =>
  printer?.kind === 'windows' && printer.driver

/** What became of a print or of opening the drawer. A printer that doesn't print is a normal answer, not an error. */
export type PrintResult =
  { ok: true } | { ok: false; problem: 'notSetUp' | 'throughDriver' | 'unreachable' | 'failed'; detail: string }

export type ReceiptRef = { kind: 'sale'; saleId: string } | { kind: 'return'; returnId: string }

/** Cash that went into or out of this PC's till other than by selling. */
export type CashMovement =
  | { kind: 'payout'; payoutId: string }
  | { kind: 'repayment'; repaymentId: string }
  | { kind: 'void'; saleId: string }
  | { kind: 'float' | 'count'; tillSessionId: string }

export const PRINTER_FILTERS = ['receipt', 'all', 'usb', 'network'] as const
export const PRINTER_SORTS = ['likely', 'name'] as const

export interface PrintersQuestion {
  filter?: (typeof PRINTER_FILTERS)[number] | null
  sort?: (typeof PRINTER_SORTS)[number] | null
  text?: string
  after?: string | null
  limit?: number
}

/** `receipt` when its name looks like a receipt printer's. */
export type ListedPrinter = InstalledPrinter & { receipt: boolean }

/** For each type of request, what it carries and what it gives. */
export interface HardwareOperations {
  hardwareSetup: { asks: object; gives: HardwareSetup }
  setHardware: { asks: { setup: HardwareSetup }; gives: HardwareSetup }
  printers: { asks: PrintersQuestion; gives: ListPage<ListedPrinter> }
  testPrint: { asks: object; gives: PrintResult }
  testDrawer: { asks: { pin: DrawerPin }; gives: PrintResult }
  /** A sale or a return is made: the drawer opens and the receipt prints as the pharmacy wants it, once. */
  completed: { asks: { receipt: ReceiptRef }; gives: { drawer: PrintResult | null; receipt: PrintResult | null } }
  /** `openDrawer` tries again the drawer that didn't open when the sale or return was made. */
  printReceipt: { asks: { receipt: ReceiptRef; copy: boolean; openDrawer: boolean }; gives: PrintResult }
  openDrawer: { asks: { receipt: ReceiptRef }; gives: PrintResult }
  /** Null when there was nothing to open the drawer for. */
  cashMoved: { asks: { movement: CashMovement }; gives: PrintResult | null }
  reopenDrawer: { asks: { movement: CashMovement }; gives: PrintResult }
  printPurchaseOrder: { asks: { purchaseOrderId: string }; gives: PrintResult }
  sharePurchaseOrder: { asks: { purchaseOrderId: string; via: 'copy' | 'whatsapp' }; gives: { shared: true } }
}

export type HardwareType = keyof HardwareOperations
export type HardwareRequestOf<Type extends HardwareType> = { type: Type } & HardwareOperations[Type]['asks']
export type HardwareRequest = { [Type in HardwareType]: HardwareRequestOf<Type> }[HardwareType]
export type HardwareAnswer<Type extends HardwareType> = HardwareOperations[Type]['gives']
