/*
 * Walks through the analytics views in a browser and takes a picture of each. It first writes data
 * through the page's core, so that the lists have rows to show, and only then opens the screen.
 * After the round it pictures a search without matches and the open box of the cover target.
 */
import { stockShelves } from '@corvessa/testing'
import type { Walk } from '@corvessa/testing/walk'
import { press } from '../../../../../test/counter.ts'
import { pageCore, signInToDemo } from '../../../../../test/page-core.ts'
import { ANALYTICS_VIEWS } from '../../views.ts'

/** The analytics after five weeks of sales. Those of a pharmacy that has just begun are in `young-analytics`. */
export const walk: Walk = {
  args: ['--seed-demo=history'],
  go: async (page, picture) => {
    await signInToDemo(page)
    const pc = pageCore(page)
    // The date in UTC, cut from the ISO text.
    const day = new Date().toISOString().slice(0, 10)
    const { rows } = await pc.core.query({ type: 'demand', day, sort: 'demand' })
    // Lifts the reorder level above the stock of the first six products: 40 on hand gets a level
    // of 240, so it falls short by 200.
    for (const { stockItemId, onHand } of rows.slice(0, 6)) {
      await pc.core.execute({ type: 'setReorderLevel', stockItemId, reorderLevel: onHand + 200 })
    }
    // Twenty days from now, in milliseconds per day, so that the batches stocked below are close
    // to expiry.
    const soon = new Date(Date.now() + 20 * 86_400_000).toISOString().slice(0, 10)
    await stockShelves(pc, ['Adhesive dressing, sterile, for sensitive skin', 'Glucose'], { expiry: soon })
    const toOrder = await pc.core.query({ type: 'reorderSuggestions', day })
    // The first four suggestions get no delivery, so they stay on the reorder list for its
    // picture.
    const lines = toOrder.rows.slice(4).map(({ stockItemId, order: { packLevel } }) => ({
      stockItemId,
      packLevel,
      quantity: 90,
      batchNumber: 'S4',
      expiry: soon,
      costPerPack: 150,
    }))
    await pc.core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'INV 5', lines })
    // The counts fall with the position: 3, 2 and 1.
    for (const [at, word] of ['Zincovit', 'Gaviscon', 'Zinc'].entries()) {
      await pc.core.execute({ type: 'recordAskedNotStocked', word, count: 3 - at })
    }

    await press(page, 'Control+4')
    await page.getByRole('tab', { name: 'Analytics' }).click()
    const views = page.getByRole('group', { name: 'Stock analytics' }).getByRole('button')
    // Buttons are found by position, so the switch must show the views in the order of
    // ANALYTICS_VIEWS.
    for (const [place, view] of ANALYTICS_VIEWS.entries()) {
      await views.nth(place).click()
      // Waits for a cell in a list that is no longer busy, or the picture could show a list still
      // being read. A view without rows would stop the walk here.
      await page.locator('.list[aria-busy="false"] td').first().waitFor()
      await picture(`analytics-${view}`)
    }
    await page.getByRole('searchbox').fill('nowhere')
    await page.getByText('Nothing matches.').waitFor()
    await picture('analytics-no-matches')
    // Back to the first view, which must be the one that holds the cover target.
    await views.first().click()
    await page.getByRole('button', { name: 'Change the Cover Target' }).click()
    await picture('analytics-cover-target')
  },
}
