import type { Family } from './family.ts'

export const supplierPay = {
  'supplierPay.title': 'Pay {name}',
  'supplierPay.intro': '{name} is owed {balance}. Leave the amount blank to pay it all.',
  'supplierPay.method': 'Paid how',
  'supplierPay.method.till': 'Cash from the till',
  'supplierPay.method.cash': 'Other cash',
  'supplierPay.method.momo': 'MoMo',
  'supplierPay.method.bank': 'Bank or cheque',
  'supplierPay.tillHelp':
    'The cash comes out of this PC’s drawer: a manager approves it as a payout, and the drawer opens.',
  'supplierPay.otherHelp': 'Paid from outside the till: the drawer and the till’s count aren’t touched.',
  'supplierPay.amount': 'Amount',
  'supplierPay.amountPlaceholder': '{amount} (all of it)',
  'supplierPay.reference': 'Reference',
  'supplierPay.referencePlaceholder': 'Transaction ID, transfer or cheque number',
  'supplierPay.next': 'Next: approve the payout',
  'supplierPay.confirm': 'Pay {amount}',
  'supplierPay.cancel': 'Cancel',
  'supplierPay.tooMuch': '{name} is owed {balance}: pay that or less.',
  'supplierPay.amountNeeded': 'Type the amount paid, like 250 or 250.50.',
  'supplierPay.approveTitle': 'Pay {name} from the till',
  'supplierPay.summaryAmount': 'From the till',
  'supplierPay.summaryOwed': 'Owed now',
  'supplierPay.summaryAfter': 'Owed after',
  'supplierPay.approveConfirm': 'Pay from the till',
} as const satisfies Family<'supplierPay'>
