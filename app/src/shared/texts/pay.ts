import type { Family } from './family.ts'

export const pay = {
  'pay.title': 'Payment',
  'pay.splitLink': 'Split the payment',
  'pay.splitKeys': 'F5',
  'pay.methodsLabel': 'Pay by',
  'pay.split': 'Split',
  'pay.partReference': 'Ref {reference}',
  'pay.partNoReference': 'No ref yet',
  'pay.removePart': 'Take back the {method} part of {amount}',
  'pay.stillToPay': 'Still to pay',
  'pay.leavesLabel': 'Still to pay after this part',
  'pay.tooMuchLabel': 'More than is due, by',
  'pay.takePart': 'Take {amount} {how}',
  'pay.inCash': 'in cash',
  'pay.byMomo': 'by MoMo',
  'pay.cashTyped': '{amount} in cash (F1)',
  'pay.momoTyped': '{amount} by MoMo (F2)',
  'pay.notTaken': 'Typed, but not taken: {amounts}. Press its key and then Enter to take it, or go on without it.',
  'pay.missed': '{said} Go back, or complete this Sale as it is.',
  'pay.scanned': 'That was a barcode, not an amount. Type the amount.',
} as const satisfies Family<'pay'>
