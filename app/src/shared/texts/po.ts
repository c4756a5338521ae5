import type { Family } from './family.ts'

export const po = {
  'po.pack': '{packLevel} ({baseUnits} {baseUnit})',
  'po.text.title': '*Purchase Order {number}*',
  'po.text.to': 'To: {supplier}',
  'po.text.from': 'From: {from}',
  'po.text.date': 'Date: {date}',
  'po.text.line': '{n}. {name}: {quantity} {pack}',
  'po.text.note': 'Note: {note}',
  'po.text.thanks': 'Please confirm what you can supply. Thank you.',
  'po.print.title': 'PURCHASE ORDER',
  'po.print.number': 'Order {number}',
  'po.print.to': 'To: {supplier}',
  'po.print.orderedBy': 'Ordered by {name}',
  'po.print.quantity': 'x {quantity}',
  'po.print.products': '{count} Products',
  'po.print.productsOne': '1 Product',
  'po.print.note': 'Note: {note}',
} as const satisfies Family<'po'>
