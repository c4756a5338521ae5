import { openBrowser } from '@corvessa/testing/counter-page'
import type { Walk } from '@corvessa/testing/walk'
import { press } from '../../../../../test/counter.ts'
import { openEventfulPharmacy } from '../../../../../test/eventful-pharmacy.ts'
import { openToldPage } from '../../../../../test/told-page.ts'

export const walk: Walk = {
  args: [],
  go: async (_, picture) => {
    const browser = await openBrowser()
    const { pc, pcs, close } = await openEventfulPharmacy()
    const counter = await openToldPage(browser, { pc })
    const { page, says } = counter
    says.pcs = pcs
    await page.getByRole('textbox', { name: 'Find a product' }).waitFor()
    await press(page, 'Control+5')
    await page.getByRole('tab', { name: 'Activity log' }).click()
    await page.getByText(/^1–50 of/).waitFor()
    await picture('activity', page)
    await press(page, 'PageDown')
    await page.getByText(/^51–/).waitFor()
    await picture('activity-second-page', page)
    await page.getByRole('combobox', { name: 'Type' }).selectOption('approval')
    await page.getByText('Approved a Void').waitFor()
    await picture('activity-approvals', page)
    await page.getByRole('searchbox').fill('nothing like it')
    await page.getByText('Nothing matches.').waitFor()
    await picture('activity-no-matches', page)

    await counter.close()
    await close()
    await browser.close()
  },
}
