import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import { stockShelves } from '@corvessa/testing'
import type { Walk } from '@corvessa/testing/walk'
import { bringIntoSight, press } from '../../../../../../test/counter.ts'
import { pageCore, setUpOwner } from '../../../../../../test/page-core.ts'

export const walk: Walk = {
  args: [],
  inNewPharmacy: true,
  go: async (page, picture) => {
    const { core } = pageCore(page)
    await setUpOwner(page)
    for (const name of ['Accra Medical Stores', 'Volta Pharma Wholesale']) {
      await core.execute({ type: 'addSupplier', name, phone: name.startsWith('V') ? '024 555 0100' : null })
    }
    for (const product of ghanaCatalogueFixture.products.slice(0, 8)) {
      const { name, strength, baseUnit, packLevels } = product
      await core.execute({ type: 'addLocalProduct', name, strength, baseUnit, packLevels: [...packLevels] })
    }
    const names = ghanaCatalogueFixture.products.slice(0, 8).map(({ name }) => name)

    const shelved = await stockShelves(pageCore(page), [
      'Adhesive plasters',
      'Cetirizine 10mg',
      'Gauze swabs',
      'Zinc 20mg',
    ])
    const { rows: suppliers } = await core.query({ type: 'suppliers', text: 'volta' })
    for (const [place, goods] of shelved.entries()) {
      await core.execute({ type: 'setReorderLevel', stockItemId: goods.stockItemId, reorderLevel: 20_000 })
      if (place > 1) continue
      const line = { ...goods, quantity: 3, batchNumber: 'NEW', expiry: '2031-01-31', costPerPack: 900 }
      const delivery = { supplierInvoiceNumber: 'INV-1', supplierId: suppliers[0]?.supplierId, lines: [line] }
      await core.execute({ type: 'recordDelivery', ...delivery })
    }
    await press(page, 'Control+4')
    await page.getByRole('tab', { name: 'Suppliers' }).click()
    await page.getByRole('button', { name: 'Purchase Orders' }).click()
    await page.getByText('No Purchase Orders yet.').waitFor()
    await picture('orders-none')
    await page.getByRole('button', { name: 'New Purchase Order' }).click()
    await press(page, 'volta', 'Enter')
    await page.getByText('Last delivered by Volta').waitFor()
    await picture('order-empty')
    await page.getByRole('button', { name: 'Add all from this Supplier' }).click()
    await page.getByRole('button', { name: 'Cetirizine 10mg is on the order' }).waitFor()
    await page.getByRole('combobox', { name: 'Find a Product' }).focus()
    for (const [place, name] of names.entries()) await press(page, name.slice(0, 12), 'Enter', `${place + 2}`, 'Enter')
    await page.getByLabel('Note to the Supplier').fill('Deliver before Friday')
    await page.getByLabel('Quantity, line 2').fill('0')
    await page.getByRole('button', { name: 'Make Purchase Order' }).click()
    await page.getByText('Line 2: type how many').waitFor()
    await picture('order-problem')
    await page.getByRole('button', { name: /^Running low/ }).click()
    await picture('order-alone')
    await page.getByLabel('Quantity, line 2').fill('4')
    await page.getByRole('button', { name: 'Back to Purchase Orders' }).click()
    await page.getByRole('button', { name: 'New Purchase Order' }).click()
    await page.getByText('Picked up where you left off').waitFor()
    await picture('order-picked-up')
    await page.getByRole('button', { name: 'Make Purchase Order' }).click()
    await page.getByText('made for Volta Pharma Wholesale').waitFor()
    await page.getByText('WhatsApp message').waitFor()
    await page.getByRole('button', { name: 'Print', exact: true }).click()
    await page.getByText(/No printer/).waitFor()
    await picture('orders')
    await bringIntoSight(page.getByText('WhatsApp message'))
    await bringIntoSight(page.locator('.preview'))
    await picture('orders-message')
  },
}
