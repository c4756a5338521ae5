/*
 * Takes pictures of the tax screen in a new pharmacy: first with nothing taxed, then after a
 * registration and some trade with returns, over seven days and over any time.
 */
import { openTill } from '@corvessa/testing'
import type { Walk } from '@corvessa/testing/walk'
import { press } from '../../../../../test/counter.ts'
import { pageCore, setUpOwner } from '../../../../../test/page-core.ts'
import { tradeWithReturns } from '../../../../../test/returned-goods.ts'

export const walk: Walk = {
  args: [],
  inNewPharmacy: true,
  go: async (page, picture) => {
    const pc = pageCore(page)
    await setUpOwner(page)
    const openTax = async () => {
      await press(page, 'Control+5')
      await page.getByRole('tab', { name: 'Tax' }).click()
    }
    await openTax()
    await page.getByText('No taxable Sales on these days.').waitFor()
    await picture('tax-none')
    // Leaves the tax screen while the records change, so that openTax comes to it afresh
    // afterwards.
    await press(page, 'Control+1')
    // Has to come before the trade, so that the sales are made while tax is charged.
    await pc.core.execute({ type: 'setTaxRegistration', vatRegistered: true, from: '2026-01-01', tin: 'C0001234567' })
    await openTill(pc)
    await tradeWithReturns(pc)
    await openTax()
    await page.getByRole('combobox', { name: 'When' }).selectOption('Last 7 days')
    await page.getByText('1–7 of 7').waitFor()
    await picture('tax')
    await page.getByRole('combobox', { name: 'When' }).selectOption('Any time')
    // Any time is cut to the 3660 days that taxRange allows, shown 31 to a page.
    await page.getByText('1–31 of 3,660').waitFor()
    await picture('tax-any')
  },
}
