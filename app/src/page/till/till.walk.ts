import { openTill, sell, stockShelves } from '@corvessa/testing'
import type { Walk } from '@corvessa/testing/walk'
import { pageCore, setUpOwner } from '../../../test/page-core.ts'

export const walk: Walk = {
  args: [],
  inNewPharmacy: true,
  go: async (page, picture) => {
    const pc = pageCore(page)
    await setUpOwner(page)
    await page.keyboard.press('Control+2')
    await page.getByRole('heading', { name: 'The till is closed' }).waitFor()
    await picture('till-closed')

    const goods = await stockShelves(pc, [
      'Paracetamol 500mg',
      'Artemether + Lumefantrine 20/120mg',
      'Vitamin C effervescent 1000mg',
      'Oral rehydration salts 20.5g',
    ])
    await openTill(pc)
    await page.keyboard.press('Control+1')
    await page.keyboard.press('Control+2')
    await page.getByText('No Sales in this till yet.').waitFor()
    await picture('till-no-sales')

    for (let sale = 0; sale < 40; sale++) {
      const lines = goods
        .slice(sale % 3, (sale % 3) + 1 + (sale % 2))
        .map(item => ({ ...item, quantity: 1 + (sale % 4) }))
      await sell(pc, lines, sale % 5 === 3 ? { payments: [{ method: 'momo' }] } : {})
    }
    await page.keyboard.press('Control+1')
    await page.keyboard.press('Control+2')
    await page.getByText('30 of 40').waitFor()
    await picture('till-sales')
  },
}
