/** The texts on receipts, orders and messages that don't come from the records. The page's previews use the same. */
import { countedUnit } from '@corvessa/domain-core/rules'
import { type PurchaseOrderTextWords, type PurchaseOrderWords, type ReceiptWords, writtenDate } from '@corvessa/receipt'
import { hasMessage, messages, t } from './texts/index.ts'

export const levyName = (code: string): string => {
  const key = `tax.levy.${code}`
  return hasMessage(key) ? messages[key] : code.toUpperCase()
}

export const receiptWords = (): ReceiptWords => ({
  copy: t('receipt.copy'),
  voided: t('receipt.voided'),
  returnTitle: t('receipt.returnTitle'),
  receiptNumber: number => t('receipt.receiptNumber', { number }),
  returnNumber: number => t('receipt.returnNumber', { number }),
  forReceipt: number => t('receipt.forReceipt', { number }),
  when,
  servedBy: name => t('receipt.servedBy', { name }),
  phone: phone => t('receipt.phone', { phone }),
  each: (quantity, packLevel, price) => t('receipt.each', { quantity, packLevel, price }),
  listPrice: price => t('receipt.listPrice', { price }),
  total: t('receipt.total'),
  refundTotal: t('receipt.refundTotal'),
  cash: t('receipt.cash'),
  change: t('receipt.change'),
  momo: t('receipt.momo'),
  reference: reference => t('receipt.reference', { reference }),
  credit: t('receipt.credit'),
  cashRefund: t('receipt.cashRefund'),
  creditRefund: t('receipt.creditRefund'),
  buyer: name => t('receipt.buyer', { name }),
  tin: tin => t('receipt.tin', { tin }),
  notVatInvoice: t('receipt.notVatInvoice'),
  pharmacyTin: tin => t('receipt.pharmacyTin', { tin }),
  taxIncluded: t('receipt.taxIncluded'),
  taxRefunded: t('receipt.taxRefunded'),
  beforeTax: t('receipt.beforeTax'),
  levy: (code, rate) => t('receipt.levy', { name: levyName(code), rate }),
  exempt: t('receipt.exempt'),
  thanks: t('receipt.thanks'),
  testTitle: t('receipt.testTitle'),
  testWidth: paper => t('receipt.testWidth', { paper }),
  testMoney: t('receipt.testMoney'),
})

const when = (date: string, time: string) => t('receipt.when', { date: writtenDate(date), time })

/** "box (20 sachets)", and "boxes (20 sachets)" of several packs. */
const packWords = (packLevel: string, baseUnitsPerPack: number, baseUnit: string, packs = 1): string =>
  t('po.pack', {
    packLevel: countedUnit(packLevel, packs),
    baseUnits: baseUnitsPerPack,
    baseUnit: countedUnit(baseUnit, baseUnitsPerPack),
  })

export const purchaseOrderWords = (): PurchaseOrderWords => ({
  title: t('po.print.title'),
  number: number => t('po.print.number', { number }),
  when,
  to: supplier => t('po.print.to', { supplier }),
  phone: phone => t('receipt.phone', { phone }),
  orderedBy: name => t('po.print.orderedBy', { name }),
  pack: packWords,
  quantity: quantity => t('po.print.quantity', { quantity }),
  products: count => (count === 1 ? t('po.print.productsOne') : t('po.print.products', { count })),
  note: note => t('po.print.note', { note }),
})

export const purchaseOrderTextWords = (): PurchaseOrderTextWords => ({
  title: number => t('po.text.title', { number }),
  to: supplier => t('po.text.to', { supplier }),
  from: from => t('po.text.from', { from }),
  date: date => t('po.text.date', { date: writtenDate(date) }),
  line: (n, name, quantity, pack) => t('po.text.line', { n, name, quantity, pack }),
  pack: packWords,
  note: note => t('po.text.note', { note }),
  thanks: t('po.text.thanks'),
})
