import { openTill } from '@corvessa/testing'
import type { Walk } from '@corvessa/testing/walk'
import type { Page } from 'playwright-core'
import { untilRead } from '../../../../../test/counter.ts'
import { pageCore } from '../../../../../test/page-core.ts'

const type = async (page: Page, ...keys: string[]) => {
  for (const key of keys) {
    if (/^(Enter|Escape|Arrow\w+|F\d|\w+\+.+)$/.test(key)) await page.keyboard.press(key)
    else await page.keyboard.type(key, { delay: 60 })
  }
}

export const walk: Walk = {
  args: ['--seed-demo'],
  go: async (page, picture) => {
    const pc = pageCore(page)
    await page.getByRole('button', { name: 'Ama Mensah' }).waitFor()
    await type(page, 'ama', 'Enter', '4071', 'Enter')
    await page.getByText('Open the till').first().waitFor()
    await openTill(pc)
    await page.reload()

    const search = page.getByRole('textbox', { name: 'Find a product' })
    await search.waitFor()
    await untilRead(page)
    await picture('sale-empty')
    await type(page, 'Alt+2')
    await page.getByText('4 Products').waitFor()
    await picture('sale-group')
    await type(page, 'Alt+1')

    await type(page, 'para')
    await page.getByText('↑ ↓ pick').waitFor()
    await picture('sale-searching')
    await page.keyboard.down('Alt')
    await picture('sale-alt-held')
    await page.keyboard.up('Alt')
    await type(page, 'ArrowDown', 'Enter')
    await page.getByRole('heading', { name: /Start selling/ }).waitFor()
    await untilRead(page)
    await picture('sale-first-price')
    await page.waitForTimeout(1100) // a sooner Enter would pay for the sale below
    await type(page, 'Enter')
    await page.getByText('Type the selling price').waitFor()
    await picture('sale-first-price-needed')
    await type(page, '18.50', 'Enter')
    await page.getByText('Does it sell for GHS 18.50?').waitFor()
    await picture('sale-first-price-doubted')
    await page.waitForTimeout(1100) // nobody reads it sooner
    await type(page, 'Enter')
    await page.getByText('1 line').waitFor()
    await picture('sale-one-line')

    await type(page, 'xylophone polish for the school band')
    await page.getByText('Nothing found').waitFor()
    await picture('sale-nothing-found')
    await type(page, 'F9')
    await page.getByText('Noted').waitFor()
    await picture('sale-noted')

    await type(
      page,
      '3 parac 500',
      'Enter',
      'vitamin',
      'Enter',
      '9999 vitamin',
      'Enter',
      'amox',
      'Enter',
      'oral',
      'Enter',
    )
    await page.getByText('It will still sell').waitFor()
    await page.getByRole('button', { name: /Change the batch of Paracetamol 500mg/ }).click()
    await picture('sale-basket')
    await type(page, 'Escape')
    await page.getByRole('button', { name: /Type a new quantity of strip of Paracetamol/ }).click()
    await picture('sale-quantity')
    await type(page, '4', 'Enter', 'F4')
    await page.getByRole('heading', { name: 'Change the price' }).waitFor()
    await picture('sale-price')
    await type(page, '2.00')
    await picture('sale-price-typed')
    await type(page, 'Enter')
    await page.getByRole('heading', { name: 'Why?' }).waitFor()
    await picture('sale-price-approval')
    await type(page, '1', 'Enter', 'Enter', '4071', 'Enter')
    await page.getByText('% off').waitFor()
    await picture('sale-price-changed')

    await page.getByRole('button', { name: 'Switch staff' }).click()
    await picture('sale-leave')
    await type(page, 'Escape')

    for (const product of await pc.core.query({ type: 'searchProducts', text: 'a' })) {
      if (product.stockItem) continue
      const { productId, packLevels } = product
      const prices = packLevels.map(({ name, baseUnits }) => ({ packLevel: name, price: 45 * baseUnits }))
      await pc.core.execute({ type: 'addStockItem', productId, prices })
    }
    for (const { name, strength } of await pc.core.query({ type: 'searchProducts', text: 'a' })) {
      await type(page, `${name} ${strength}`, 'Enter')
    }
    await type(page, 'a')
    await page.getByText('↑ ↓ pick').waitFor()
    await picture('sale-long')
  },
}
