/** Documents into the bytes of receipt printers, into pages and into texts. Nothing here needs Node.js. */
export { amount, percent, writtenDate } from './amounts.ts'
export { DRAWER_PINS, type DrawerPin, drawerKick } from './escpos.ts'
export type { PharmacyDetails } from './lines.ts'
export { PAPER_LAYOUT, PAPERS, type Paper } from './papers.ts'
export { buildPurchaseOrder, type PurchaseOrderPrint, type PurchaseOrderWords } from './purchase-order.ts'
export {
  type PurchaseOrderTextWords,
  purchaseOrderText,
  whatsAppLink,
  whatsAppNumber,
} from './purchase-order-text.ts'
export { type PrintedItem, readEscPos } from './read-escpos.ts'
export { buildReceipt, buildTestPrint, type ReceiptWords } from './receipt.ts'
export { bitmapDataUrl, receiptHtml } from './receipt-html.ts'
