import type { Walk } from '@corvessa/testing/walk'
import { press } from '../../../../../test/counter.ts'
import { signInToDemo } from '../../../../../test/page-core.ts'

export const walk: Walk = {
  args: ['--seed-demo=product-merge'],
  go: async (page, picture) => {
    await signInToDemo(page)
    await press(page, 'Control+4')
    await page.getByText('1 Local Product is now in the catalogue').waitFor()
    await press(page, 'Alt+m')
    await page.getByText('1–1 of 1').waitFor()
    await picture('merges')
    await page.waitForTimeout(600)
    await page.getByRole('button', { name: /^Merge Oral/ }).click()
    await page.getByText('now follows the catalogue').waitFor()
    await picture('merges-none')
  },
}
