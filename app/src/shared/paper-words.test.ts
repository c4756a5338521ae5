import type { ReceiptDocument } from '@corvessa/domain-core'
import {
  buildPurchaseOrder,
  buildReceipt,
  buildTestPrint,
  type PrintedItem,
  purchaseOrderText,
  readEscPos,
} from '@corvessa/receipt'
import { exampleOrder, exampleReturn, exampleSale } from '@corvessa/testing/paper'
import { expect, test } from 'vitest'
import { purchaseOrderTextWords, purchaseOrderWords, receiptWords } from './paper-words.ts'

const words = receiptWords()

/** What stands on the paper, larger lines marked. */
const onPaper = (bytes: Uint8Array): string => {
  const shown = (item: PrintedItem) => {
    if (item.kind !== 'text') return `[${item.kind}]`
    const { text, align, bold, width, height } = item
    return `${align === 'center' ? '~' : '|'}${text}${bold ? ` #${width}x${height}` : ''}`
  }
  return readEscPos(bytes).map(shown).join('\n')
}

test('the receipt of a sale', () => {
  expect(onPaper(buildReceipt(exampleSale, { paper: '58mm', words }))).toMatchInlineSnapshot(`
    "~Adom Pharmacy #2x2
    ~Shop 4, Ring Road East, opposite
    ~the Total filling station, Osu,
    ~Accra
    ~Tel 030 222 1234
    ~TIN C0009876543
    |--------------------------------
    |Receipt AB-000123
    |                05/03/2026 14:07
    |Served by Akosua Opoku
    |--------------------------------
    |Paracetamol 500 mg
    |  2 x strip @ 3.50          7.00
    |Artemether + Lumefantrine
    |dispersible tablets for children
    |20 mg/120 mg
    |  1 x box @ 42.00          42.00
    |Vitamin C 1000 mg
    |  1 x tube @ 20.00         20.00
    |  (was 25.00)
    |Blood pressure monitor
    |  1 x piece @ 1,250.00  1,250.00
    |--------------------------------
    |TOTAL               GHS 1,319.00 #1x2
    |Cash                      350.00
    |Change                     31.00
    |MoMo                      600.00
    |  Ref 48213377190
    |On account                400.00
    |  Ridge Clinic
    |--------------------------------
    |Tax included
    |  Before tax            1,058.33
    |  VAT 15%                 158.75
    |  NHIL 2.5%                26.46
    |  GETFund 2.5%             26.46
    |  Exempt                   49.00
    |--------------------------------
    |Buyer: Ridge Clinic
    |TIN: C0001234567
    |--------------------------------
    ~Not a VAT invoice
    ~Thank you. Get well soon.
    [image]
    [cut]"
  `)
})

test('a copy of the receipt of a return', () => {
  expect(onPaper(buildReceipt(exampleReturn, { paper: '80mm', words, copy: true }))).toMatchInlineSnapshot(`
    "~Adom Pharmacy #2x2
    ~Shop 4, Ring Road East, opposite the Total
    ~filling station, Osu, Accra
    ~Tel 030 222 1234
    ~COPY #2x2
    ~RETURN #2x2
    |------------------------------------------------
    |Return AB-R000007               06/03/2026 09:30
    |For receipt AB-000123
    |Served by Akosua Opoku
    |------------------------------------------------
    |Paracetamol 500 mg
    |  1 x strip @ 3.50                          3.50
    |Vitamin C 1000 mg
    |  1 x tube @ 20.00                         20.00
    |------------------------------------------------
    |REFUND                                 GHS 23.50 #1x2
    |Off account                                20.00
    |  Ridge Clinic
    |Cash back                                   3.50
    |------------------------------------------------
    |Buyer: Ridge Clinic
    |TIN: C0001234567
    |------------------------------------------------
    ~Thank you. Get well soon.
    [image]
    [cut]"
  `)
})

test.each<[string, Partial<ReceiptDocument>, string[], string[]]>([
  ['a copy of a voided sale', { voided: true }, ['~COPY #2x2', '~VOIDED #2x2'], []],
  ['a pharmacy without a name', { pharmacy: { name: null, address: 'Osu', phone: null } }, ['~Osu'], ['Adom', 'Tel']],
  [
    'nothing taxable, and a levy of another country',
    { tax: { taxable: 0, exempt: 500, tax: 0, net: 0, levies: [{ code: 'xyz', amount: 0 }], tin: null, rates: {} } },
    ['|Tax included', '|  Exempt                    5.00'],
    ['Before tax', 'XYZ', 'TIN C000987'],
  ],
  [
    'a levy without a name, and one of nothing',
    {
      tax: {
        taxable: 500,
        exempt: 0,
        tax: 0,
        net: 500,
        tin: null,
        rates: { xyz: 100 },
        levies: ['xyz', 'vat'].map(code => ({ code, amount: 0 })),
      },
    },
    ['|  XYZ 1%                    0.00', '|  VAT 0%                    0.00'],
    ['Exempt'],
  ],
])('a receipt: %s', (_, changed, shown, missing) => {
  const paper = onPaper(buildReceipt({ ...exampleSale, ...changed }, { paper: '58mm', words, copy: true }))
  for (const line of shown) expect(paper.split('\n')).toContain(line)
  for (const part of missing) expect(paper).not.toContain(part)
})

test('the test print fills the paper', () => {
  const paper = onPaper(buildTestPrint(exampleSale.pharmacy, { paper: '58mm', words }))
  expect(paper).toContain('|12345678901234567890123456789012\n')
  expect(paper).toContain('|Amounts print as       GHS 12.50\n')
})

test('a purchase order on paper and as a message', () => {
  const printed = buildPurchaseOrder(exampleOrder, { paper: '58mm', words: purchaseOrderWords(), receiptWords: words })
  expect(onPaper(printed)).toMatchInlineSnapshot(`
    "~Adom Pharmacy #2x2
    ~Shop 4, Ring Road East, opposite
    ~the Total filling station, Osu,
    ~Accra
    ~Tel 030 222 1234
    ~PURCHASE ORDER #2x2
    |--------------------------------
    |Order AB-P000012
    |                05/03/2026 16:45
    |To: Ernest Chemists #1x1
    |Tel 024 123 4567
    |Ordered by Kofi Mensah
    |--------------------------------
    |ORS Orange
    |  box (20 sachets)           x 3 #1x1
    |Amoxicillin 500 mg
    |  box (100 capsules)        x 12 #1x1
    |Artemether + Lumefantrine
    |dispersible tablets 20 mg/120 mg
    |  carton (1200 tablets)      x 1 #1x1
    |--------------------------------
    |3 Products
    |Note: Please deliver before
    |Friday noon.
    [image]
    [cut]"
  `)
  const { order, pharmacy, date } = exampleOrder
  const message = (from: typeof pharmacy) => purchaseOrderText(order, from, date, purchaseOrderTextWords())
  expect(message(pharmacy)).toMatchInlineSnapshot(`
    "*Purchase Order AB-P000012*
    To: Ernest Chemists
    From: Adom Pharmacy, 030 222 1234
    Date: 05/03/2026

    1. ORS Orange: 3 boxes (20 sachets)
    2. Amoxicillin 500 mg: 12 boxes (100 capsules)
    3. Artemether + Lumefantrine dispersible tablets 20 mg/120 mg: 1 carton (1200 tablets)

    Note: Please deliver before Friday noon.

    Please confirm what you can supply. Thank you."
  `)
  expect(message({ name: null, address: 'Osu', phone: '030 222' })).toContain('\nFrom: 030 222\n')
  expect(message({ name: null, address: 'Osu', phone: null })).not.toContain('From:')
})
