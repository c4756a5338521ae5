import type { Walk } from '@corvessa/testing/walk'
import { press } from '../../../../../test/counter.ts'
import { ANALYTICS_VIEWS } from '../../views.ts'

export const walk: Walk = {
  args: ['--seed-demo=busy'],
  go: async (page, picture) => {
    await page.getByRole('button', { name: 'Ama Mensah' }).waitFor()
    await press(page, 'ama', 'Enter', '4071', 'Enter')
    await page.getByRole('button', { name: /^Stock/ }).waitFor()
    await press(page, 'Control+4')
    await page.getByRole('tab', { name: 'Analytics' }).click()
    const views = page.getByRole('group', { name: 'Stock analytics' }).getByRole('button')
    for (const [place, view] of ANALYTICS_VIEWS.entries()) {
      await views.nth(place).click()
      await page.locator('.list[aria-busy="false"]').waitFor()
      await page.waitForTimeout(500)
      await picture(`analytics-${view}`)
    }
    await views.first().click()
    await page.getByRole('button', { name: 'Change the Cover Target' }).click()
    await picture('analytics-cover-target')
  },
}
