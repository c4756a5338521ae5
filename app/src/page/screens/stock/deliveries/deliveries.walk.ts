import { stockShelves } from '@corvessa/testing'
import type { Walk } from '@corvessa/testing/walk'
import { press, untilRead } from '../../../../../test/counter.ts'
import { pageCore, setUpOwner } from '../../../../../test/page-core.ts'

const LINES = [
  ['parac', '20', 'PC2600', '31032030', '14.50'],
  ['amox', '12', 'AX1340', '30112030', '68'],
  ['oral', '100', 'OR6011', '31012026', '1.50'],
  ['clav', '10', 'CV0098', '28022031', '41'],
  ['zinc', '50', 'ZN4410', '31102030', '0'],
] as const

export const walk: Walk = {
  args: [],
  inNewPharmacy: true,
  go: async (page, picture) => {
    const { core } = pageCore(page)
    await setUpOwner(page)
    await stockShelves(pageCore(page), [
      'Paracetamol 500mg',
      'Amoxicillin 500mg',
      'Oral rehydration salts 20.5g',
      'Clavulanic acid with amoxicillin 625mg, film-coated tablets for adults and children over 40 kg',
      'Zinc sulphate dispersible 20mg',
    ])
    const { supplierId } = await core.execute({ type: 'addSupplier', name: 'Volta Pharma Wholesale' })
    const owing = { supplierId, amount: 63_700 }
    const session = await core.query({ type: 'session' })
    const approval = await core.execute({
      type: 'approveProtectedAction',
      action: { kind: 'supplierAdjustment', ...owing },
      approverId: session?.staffMemberId ?? '',
      pin: '4071',
      reason: 'openingBalance',
    })
    if (approval.outcome !== 'approved') throw new Error(approval.outcome)
    await core.execute({ type: 'adjustSupplierBalance', ...owing, approvalId: approval.approvalId })

    await press(page, 'Control+4')
    await page.getByRole('tab', { name: 'Deliveries' }).click()
    await page.getByLabel('Supplier invoice number').waitFor()
    await picture('delivery-empty')
    await press(page, 'INV-20418', 'Enter', 'accra')
    await page.getByText('Add “accra” as a new Supplier').waitFor()
    await picture('delivery-supplier-none')
    await untilRead(page) // the offer is read
    await press(page, 'Enter')
    await page.getByRole('heading', { name: 'Add a Supplier' }).waitFor()
    await picture('delivery-supplier-form')
    await press(page, 'Escape', 'Escape', 'vol')
    await page.getByRole('option', { name: 'Supplier Volta Pharma Wholesale' }).waitFor()
    await picture('delivery-supplier')
    await press(page, 'Enter')
    for (const [name, ...boxes] of LINES) {
      await press(page, name, 'Enter', ...boxes.flatMap(text => [text, 'Enter']))
    }
    await page.getByRole('button', { name: 'On credit' }).click()
    await page.getByRole('combobox', { name: 'Find a product' }).fill('a')
    await page.getByRole('listbox').waitFor()
    await picture('delivery-lines')
    await press(page, 'Escape')
    await page.getByLabel('Packs, line 3').fill('')
    await page.getByRole('button', { name: 'Record Delivery' }).click()
    await page.getByText('Line 3: type how many').waitFor()
    await picture('delivery-problem')
    await press(page, '100', 'Control+1', 'Control+4')
    await page.getByText('Picked up where you left off').waitFor()
    await picture('delivery-picked-up')
    await page.getByRole('button', { name: 'Start fresh' }).click()
    await picture('delivery-start-fresh')
    await press(page, 'Escape')
    await page.getByRole('button', { name: 'Record Delivery' }).click()
    await page.getByText('Delivery recorded from invoice').waitFor()
    await picture('delivery-recorded')
  },
}
