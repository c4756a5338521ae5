/** Documents with all that can stand on them, some of it too long for a line. */
import type { ReceiptDocument } from '@corvessa/domain-core'
import type { PurchaseOrderPrint } from '@corvessa/receipt'

const pharmacy = {
  name: 'Adom Pharmacy',
  address: 'Shop 4, Ring Road East, opposite the Total filling station, Osu, Accra',
  phone: '030 222 1234',
}

export const exampleSale: ReceiptDocument = {
  kind: 'sale',
  pharmacy,
  at: Date.UTC(2026, 2, 5, 14, 7),
  date: '2026-03-05',
  time: '14:07',
  currency: { code: 'GHS', minorUnitsPerMajorUnit: 100 },
  number: 'AB-000123',
  saleReceiptNumber: null,
  staffName: 'Akosua Ɔpoku',
  lines: [
    line('Paracetamol 500 mg', 'strip', 2, 350),
    line('Artemether + Lumefantrine dispersible tablets for children 20 mg/120 mg', 'box', 1, 4200),
    { ...line('Vitamin C 1000 mg', 'tube', 1, 2000), listPrice: 2500 },
    line('Blood pressure monitor', 'piece', 1, 125000),
  ],
  total: 131900,
  payments: [
    payment('cash', 31900, { tendered: 35000, change: 3100 }),
    payment('momo', 60000, { reference: '48213377190' }),
    payment('credit', 40000, { accountName: 'Ridge Clinic' }),
  ],
  buyerDetails: { name: 'Ridge Clinic', tin: 'C0001234567' },
  voided: false,
  tax: {
    taxable: 127000,
    exempt: 4900,
    tax: 21167,
    net: 105833,
    levies: [
      { code: 'vat', amount: 15875 },
      { code: 'nhil', amount: 2646 },
      { code: 'getfund', amount: 2646 },
    ],
    tin: 'C0009876543',
    rates: { vat: 1500, nhil: 250, getfund: 250 },
  },
  notVatInvoice: true,
}

export const exampleReturn: ReceiptDocument = {
  ...exampleSale,
  kind: 'return',
  date: '2026-03-06',
  time: '09:30',
  number: 'AB-R000007',
  saleReceiptNumber: 'AB-000123',
  lines: [line('Paracetamol 500 mg', 'strip', 1, 350), line('Vitamin C 1000 mg', 'tube', 1, 2000)],
  total: 2350,
  payments: [payment('credit', 2000, { accountName: 'Ridge Clinic' }), payment('cash', 350)],
  tax: null,
  notVatInvoice: false,
}

export const exampleOrder: PurchaseOrderPrint = {
  order: {
    number: 'AB-P000012',
    supplierName: 'Ernest Chemists',
    supplierPhone: '024 123 4567',
    staffName: 'Kofi Mensah',
    note: 'Please deliver before Friday noon.',
    lines: [
      orderLine('ORS', 'Orange', 'box', 20, 'sachet', 3),
      orderLine('Amoxicillin', '500 mg', 'box', 100, 'capsule', 12),
      orderLine('Artemether + Lumefantrine dispersible tablets', '20 mg/120 mg', 'carton', 1200, 'tablet', 1),
    ],
  },
  pharmacy,
  date: '2026-03-05',
  time: '16:45',
}

function line(name: string, packLevel: string, quantity: number, unitPrice: number) {
  return { name, packLevel, quantity, unitPrice, lineTotal: quantity * unitPrice, listPrice: null }
}

function payment(
  method: 'cash' | 'momo' | 'credit',
  amount: number,
  more: Partial<ReceiptDocument['payments'][number]> = {},
) {
  return { method, amount, tendered: amount, change: 0, reference: null, accountName: null, ...more }
}

function orderLine(
  name: string,
  strength: string,
  packLevel: string,
  baseUnitsPerPack: number,
  baseUnit: string,
  quantity: number,
) {
  return { productId: name, name, strength, packLevel, baseUnitsPerPack, baseUnit, quantity }
}
