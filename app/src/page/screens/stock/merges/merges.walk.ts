import { openTill } from '@corvessa/testing'
import type { Walk } from '@corvessa/testing/walk'
import { scan, untilRead } from '../../../../../test/counter.ts'
import { pageCore, signInToDemo } from '../../../../../test/page-core.ts'

export const walk: Walk = {
  args: ['--seed-demo=product-merge'],
  go: async (page, picture) => {
    await signInToDemo(page)
    await openTill(pageCore(page))
    await page.reload()
    await page.getByRole('textbox', { name: 'Find a product' }).waitFor()
    await scan(page, '5012345678900')
    await page.getByText('Pick the pack by hand.').waitFor()
    await picture('sale-size-clash')
    await page.getByRole('button', { name: 'Review Product Merges' }).click()
    await page.getByText('1–1 of 1').waitFor()
    await picture('merges')
    await untilRead(page)
    await page.getByRole('button', { name: /^Merge Oral/ }).click()
    await page.getByText('now follows the catalogue').waitFor()
    await picture('merges-none')
  },
}
