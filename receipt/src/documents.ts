/** What a receipt is printed from. */
export interface ReceiptDocument {
  kind: 'sale' | 'return'
  pharmacy: { name: string | null; address: string | null; phone: string | null }
  date: string
  time: string
  currency: { code: string; minorUnitsPerMajorUnit: number }
  number: string
  saleReceiptNumber: string | null
  staffName: string | null
  lines: {
    name: string
    packLevel: string
    quantity: number
    unitPrice: number
    lineTotal: number
    listPrice: number | null
  }[]
  total: number
  payments: {
    method: 'cash' | 'momo' | 'credit'
    amount: number
    tendered: number
    change: number
    reference: string | null
    accountName: string | null
  }[]
  buyerDetails: { name: string; tin: string | null } | null
  voided: boolean
  tax: {
    taxable: number
    exempt: number
    tax: number
    net: number
    levies: { code: string; amount: number }[]
    tin: string | null
    rates: Record<string, number>
  } | null
  notVatInvoice: boolean
}
