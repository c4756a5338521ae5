import type { Walk } from '@corvessa/testing/walk'
import { press } from '../../../../../test/counter.ts'
import { signInToDemo } from '../../../../../test/page-core.ts'

export const walk: Walk = {
  args: ['--seed-demo=product-merge'],
  go: async (page, picture) => {
    await signInToDemo(page)
    await press(page, 'Control+4')
    await page.getByText('1 Local Product is now in the catalogue').waitFor()
    await picture('products')
    await press(page, 'ArrowDown', 'ArrowDown', 'ArrowDown')
    await page.getByText('Product Groups', { exact: true }).last().waitFor()
    await page.getByRole('button', { name: 'Pinned', exact: true }).click()
    await page.getByText('Saved. The sale screen’s tiles change at once.').waitFor()
    await picture('products-pinned')
    await page.getByRole('button', { name: 'Local', exact: true }).click()
    await press(page, 'ArrowDown')
    await page.getByRole('combobox', { name: 'Tax Category' }).scrollIntoViewIfNeeded()
    await picture('products-local')
    await page.getByRole('searchbox').fill('nothing like it')
    await page.getByText('Nothing matches.').waitFor()
    await picture('products-no-matches')
  },
}
