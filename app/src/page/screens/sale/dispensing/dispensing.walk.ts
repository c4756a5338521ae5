/*
 * Walks through the register in a new pharmacy and takes a picture of each state: empty, filled,
 * searched and without matches. The order matters, since the empty register can only be pictured
 * before dispenseMedicines adds records.
 */
import type { Walk } from '@corvessa/testing/walk'
import { press } from '../../../../../test/counter.ts'
import { dispenseMedicines } from '../../../../../test/dispensed-medicines.ts'
import { pageCore, setUpOwner } from '../../../../../test/page-core.ts'

export const walk: Walk = {
  args: [],
  inNewPharmacy: true,
  go: async (page, picture) => {
    // Waits for the product search first, so that the click comes once the sale is on the screen.
    const openRegister = async () => {
      await page.getByRole('textbox', { name: 'Find a product' }).waitFor()
      await page.getByRole('button', { name: 'Dispensing' }).click()
    }
    await setUpOwner(page)
    await press(page, '100', 'Enter')
    await openRegister()
    await page.getByText('No Dispensing records yet').waitFor()
    await picture('dispensing-none')
    // The "Sale" tab leads back to selling and not to the screen it showed last, and openRegister
    // starts from there.
    await press(page, 'Control+1')
    await dispenseMedicines(pageCore(page))
    await openRegister()
    await page.getByText('17 of 17').waitFor()
    await picture('dispensing-records')
    await press(page, 'kojo', 'ArrowDown', 'ArrowDown')
    await page.getByText('2 of 2').waitFor()
    await picture('dispensing-voided')
    await press(page, 'Control+1')
    await openRegister()
    await press(page, 'nobody')
    await page.getByText('Nothing matches').waitFor()
    await picture('dispensing-no-matches')
  },
}
