/*
 * Signs in to the demo, opens the Finish setup tab and takes its picture.
 */
import type { Walk } from '@corvessa/testing/walk'
import { press } from '../../../../../test/counter.ts'
import { signInToDemo } from '../../../../../test/page-core.ts'

export const walk: Walk = {
  args: ['--seed-demo'],
  go: async (page, picture) => {
    await signInToDemo(page)
    await press(page, 'Control+6')
    await page.getByRole('tab', { name: /Finish setup/ }).click()
    // This line is drawn only once the facts are read, so the picture shows the list.
    await page.getByText(/^\d of 6 done$/).waitFor()
    await picture('setup')
  },
}
