/*
 * Signs in as a staff member, opens the Settings tab and takes three pictures: a receipt choice
 * just saved, a refused Cover Target, and the tax form with a TIN typed in. The steps share one
 * page, so each builds on what the steps before it left on the screen.
 */
import type { Walk } from '@corvessa/testing/walk'
import { bringIntoSight, press } from '../../../../../test/counter.ts'

export const walk: Walk = {
  args: ['--seed-demo=conflicts'],
  go: async (page, picture) => {
    await page.getByRole('button', { name: 'Ama Mensah' }).click()
    await press(page, '4071', 'Enter')
    await page.getByRole('button', { name: 'Switch staff' }).waitFor()
    await press(page, 'Control+6')
    await page.getByRole('tab', { name: 'Settings' }).click()
    await page.getByRole('radio', { name: /Under the basket/ }).click()
    await page.getByText('Saved', { exact: true }).waitFor()
    await picture('settings')
    await page.setViewportSize({ width: 1366, height: 696 })
    // 91 is one above the range of 1 to 90, so Enter brings up the refusal that is waited for
    // below.
    await page.getByRole('textbox', { name: 'Cover Target' }).fill('91')
    await press(page, 'Enter')
    await page.getByText('Type a whole number from 1 to 90.').waitFor()
    await picture('settings-receipts')
    await page.setViewportSize({ width: 1366, height: 696 })
    await page.getByRole('radio', { name: /Yes, VAT-registered/ }).click()
    // This is typed but not sent: the save button is brought into sight, not pressed.
    await page.getByRole('textbox', { name: 'TIN' }).fill('-1')
    await bringIntoSight(page.getByRole('button', { name: 'Save Tax Registration' }))
    await picture('settings-tax')
  },
}
