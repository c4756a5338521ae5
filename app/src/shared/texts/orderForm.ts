import type { Family } from './family.ts'

export const orderForm = {
  'orderForm.cancel': 'Back to Purchase Orders',
  'orderForm.title': 'New Purchase Order',
  'orderForm.supplier': 'Supplier',
  'orderForm.find': 'Find a Product to order',
  'orderForm.findPlaceholder': 'Type a Product’s name, Enter adds the first',
  'orderForm.addLine': 'Order {name}',
  'orderForm.empty': 'Find each Product to order to add its line.',
  'orderForm.col.product': 'Product',
  'orderForm.col.pack': 'Pack Level',
  'orderForm.col.quantity': 'Quantity',
  'orderForm.label.pack': 'Pack Level, line {line}',
  'orderForm.label.quantity': 'Quantity, line {line}',
  'orderForm.remove': 'Remove line {line}, {name}',
  'orderForm.note': 'Note to the Supplier',
  'orderForm.notePlaceholder': 'e.g. Deliver before Friday',
  'orderForm.create': 'Make Purchase Order',
  'orderForm.creating': 'Making…',
  'orderForm.problem.supplier': 'Pick the Supplier to order from.',
  'orderForm.problem.noLines': 'Add at least one Product.',
  'orderForm.problem.quantity': 'Line {line}: type how many, a whole number above zero.',
} as const satisfies Family<'orderForm'>
