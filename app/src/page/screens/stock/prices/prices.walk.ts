/*
 * Shows the review of prices in a new pharmacy: first with nothing to review, then with three
 * prices, of which one is marked. The page is driven by keys and clicks, while the stock is added
 * straight through the core.
 */
import { stockShelves } from '@corvessa/testing'
import type { Walk } from '@corvessa/testing/walk'
import { press, untilRead } from '../../../../../test/counter.ts'
import { pageCore, setUpOwner } from '../../../../../test/page-core.ts'

export const walk: Walk = {
  args: [],
  inNewPharmacy: true,
  go: async (page, picture) => {
    const { core } = pageCore(page)
    await setUpOwner(page)
    const openPrices = async () => {
      await press(page, 'Control+4')
      await page.getByRole('tab', { name: /Prices to review/ }).click()
    }
    await openPrices()
    await page.getByText('Nothing to review.').waitFor()
    await picture('prices-none')
    // Leaves the screen while the stock is added, so that `openPrices` opens it afresh afterwards.
    await press(page, 'Control+1')
    const names = [
      'Artemether + Lumefantrine 20/120mg, film-coated tablets for adults',
      'Paracetamol',
      'Vitamin C',
    ] as const
    await stockShelves({ core }, ['Soap'])
    for (const name of names) {
      const packLevels = [{ name: 'strip', baseUnits: 10 }]
      const { productId } = await core.execute({ type: 'addLocalProduct', name, baseUnit: 'tablet', packLevels })
      const prices = [{ packLevel: 'strip', price: 1250 }]
      // `atSale` brings the price up for review. Three names make "1–3 of 3"; the soap stocked
      // above doesn't count.
      await core.execute({ type: 'addStockItem', productId, prices, atSale: true })
    }
    await openPrices()
    await page.getByText('1–3 of 3').waitFor()
    await picture('prices')
    await untilRead(page)
    await page.getByRole('button', { name: /Mark the price of Paracetamol/ }).click()
    await page.getByText('Marked as looked over.').waitFor()
    await picture('prices-reviewed')
  },
}
