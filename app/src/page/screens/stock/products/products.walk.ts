/*
 * Walks through the products screen in a demo with one merge to decide: pinning a product, a local
 * product's details, a search without matches, and the drawer for adding one. Almost every picture
 * waits for a text that proves the step before it has arrived.
 */
import type { Walk } from '@corvessa/testing/walk'
import { bringIntoSight, press, untilRead } from '../../../../../test/counter.ts'
import { signInToDemo } from '../../../../../test/page-core.ts'

export const walk: Walk = {
  args: ['--seed-demo=product-merge'],
  go: async (page, picture) => {
    await signInToDemo(page)
    await press(page, 'Control+4')
    await page.getByText('1 Local Product is now in the catalogue').waitFor()
    await picture('products')
    // Nothing is picked at first, so the arrows are needed to bring up any details.
    await press(page, 'ArrowDown', 'ArrowDown', 'ArrowDown')
    await page.getByText('Product Groups', { exact: true }).last().waitFor()
    await page.getByRole('button', { name: 'Pinned', exact: true }).click()
    await page.getByText('Saved. The sale screen’s tiles change at once.').waitFor()
    await picture('products-pinned')
    await page.getByRole('button', { name: 'Local', exact: true }).click()
    await press(page, 'ArrowDown')
    await bringIntoSight(page.getByRole('combobox', { name: 'Tax Category' }))
    await picture('products-local')
    await page.getByRole('searchbox').fill('nothing like it')
    await page.getByText('Nothing matches.').waitFor()
    await picture('products-no-matches')
    // Fills the drawer from field to field: short starts such as 'tab' are completed by Enter. The
    // misspelt name is close enough to a known product to bring up the suggestion.
    await press(
      page,
      'Alt+n',
      'Ibuprofenn',
      'Tab',
      '400 mg',
      'Tab',
      'tab',
      'Enter',
      'Tab',
      'tab',
      'Enter',
      'Tab',
      'str',
    )
    await page.getByText('Did you mean').waitFor()
    await picture('products-add')
    // However soon after that: it picks the word.
    await press(page, 'Enter')
    await page.getByRole('textbox', { name: 'In one strip' }).waitFor()
    await untilRead(page)
    // The count is still empty, so this Enter is refused with a message.
    await press(page, 'Enter')
    await page.getByText('Type how many are in one strip.').waitFor()
    await picture('products-add-refused')
    // Taking the suggestion leaves the new product behind and goes on to stocking the known one.
    await page.getByRole('button', { name: /Ibuprofen 400mg tablet/ }).click()
    await page.getByRole('heading', { name: 'Stock Ibuprofen 400mg tablet' }).waitFor()
    await picture('products-add-price')
  },
}
