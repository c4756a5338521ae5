import { openTill, stockShelves } from '@corvessa/testing'
import type { Walk } from '@corvessa/testing/walk'
import { press } from '../../../../../test/counter.ts'
import { pageCore, setUpOwner } from '../../../../../test/page-core.ts'

const NAMES = [
  'Accra Medical Stores',
  'Ernest Addo & Daughters Pharmaceutical Importers and Distributors Limited',
  'Kumasi Wholesale',
  'Osu Chemists',
  'Volta Pharma Wholesale',
]

export const walk: Walk = {
  args: [],
  inNewPharmacy: true,
  go: async (page, picture) => {
    const pc = pageCore(page)
    const { core } = pc
    await setUpOwner(page)
    await press(page, 'Control+4')
    await page.getByRole('tab', { name: 'Suppliers' }).click()
    await page.getByText('No Suppliers yet.').waitFor()
    await picture('suppliers-none')

    const [goods] = await stockShelves(pc, ['Paracetamol 500mg'])
    const line = { ...goods, quantity: 12, batchNumber: 'PC2600', expiry: '2031-03-31', costPerPack: 4550 }
    for (const [place, name] of NAMES.entries()) {
      const { supplierId } = await core.execute({ type: 'addSupplier', name, phone: '024 555 0100', notes: 'Tuesdays' })
      const deliver = (number: number, onCredit: boolean) =>
        core.execute({
          type: 'recordDelivery',
          supplierInvoiceNumber: `INV-${place}0${number}`,
          supplierId,
          onCredit,
          lines: [line],
        })
      if (place === 3) continue
      for (let number = 0; number <= place; number++) await deliver(number, number !== 1)
      const payment = { supplierId, amount: 10_000 + place, method: 'momo', reference: 'TX400219' } as const
      await core.execute({ type: 'recordSupplierPayment', ...payment })
    }
    await press(page, 'Control+1', 'Control+4')
    await page.getByText('5 of 5').waitFor()
    await press(page, 'ArrowDown', 'ArrowDown')
    await page.getByText('Delivery INV-101').waitFor()
    await picture('suppliers')

    await page.getByRole('button', { name: 'Change details' }).click()
    await picture('suppliers-form')
    await press(page, 'Escape')
    await page.getByRole('button', { name: 'Pay Supplier' }).click()
    await picture('suppliers-pay')
    await press(page, 'Enter')
    await page.getByText('The till isn’t open.').waitFor()
    await page.getByRole('button', { name: 'Bank or cheque' }).click()
    await picture('suppliers-pay-bank')
    await page.getByRole('button', { name: 'Cash from the till' }).click()
    await openTill(pc)
    await press(page, '100', 'Enter')
    await page
      .getByRole('heading', { name: 'Who approves it?' })
      .or(page.getByText('Paying a supplier'))
      .first()
      .waitFor()
    await picture('suppliers-pay-approval')
    await press(page, 'Enter', 'Enter', '4071', 'Enter')
    await page.getByText('from the till. Now owed').waitFor()
    await picture('suppliers-paid')

    await page.getByRole('button', { name: 'Adjust balance' }).click()
    await press(page, '999999', 'Enter')
    await page.getByText('is owed only').waitFor()
    await picture('suppliers-adjust-refused')
    await press(page, 'Escape')
    await page.getByRole('searchbox').first().fill('osu')
    await page.getByText('1 of 1').waitFor()
    await press(page, 'ArrowDown')
    await page.getByText('No Deliveries or payments yet.').waitFor()
    await picture('suppliers-no-history')
  },
}
