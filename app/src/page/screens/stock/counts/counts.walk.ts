import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import type { Walk } from '@corvessa/testing/walk'
import { press, scan, untilRead } from '../../../../../test/counter.ts'
import { pageCore } from '../../../../../test/page-core.ts'

const barcodeOf = (name: string, packLevel: string): string =>
  ghanaCatalogueFixture.products
    .find(product => product.name === name)
    ?.barcodes.find(barcode => barcode.packLevel === packLevel)?.gtin ?? ''

export const walk: Walk = {
  args: ['--seed-demo=fast-clock'],
  go: async (page, picture) => {
    const { core } = pageCore(page)
    await page.getByRole('button', { name: 'Ama Mensah' }).waitFor()
    await press(page, 'ama', 'Enter', '4071', 'Enter')
    await page.getByRole('button', { name: /^Stock/ }).waitFor()
    await press(page, 'Control+4')
    await page.getByRole('tab', { name: 'Counts' }).click()
    await page.getByRole('heading', { name: 'What was counted' }).waitFor()
    await untilRead(page)
    await picture('counts-clock-ahead')

    await page.getByRole('button', { name: 'Start a Stock Count' }).click()
    await page.getByText('Scan a pack or type a name').waitFor()
    await picture('counts-counting-nothing')
    await press(page, 'para')
    await page.getByRole('option').first().waitFor()
    await picture('counts-counting-found')
    await press(page, 'Enter', '12', 'Tab', '3', 'Enter')
    await page.getByText('Counted Paracetamol').waitFor()
    await picture('counts-counting-next')
    await scan(page, barcodeOf('Paracetamol', 'strip'))
    await page.getByText('Counted already').waitFor()
    await picture('counts-counting-again')
    await press(page, '1.5', 'Enter')
    await picture('counts-counting-wrong')
    await press(page, 'Escape')

    const { rows } = await core.query({ type: 'countItems', limit: 40 })
    const count = await core.query({ type: 'stockCountInProgress' })
    for (const { stockItemId } of rows.slice(0, 12)) {
      const parts = [{ quantity: 40 }]
      await core.execute({ type: 'countStockItem', countId: count?.countId ?? '', stockItemId, parts })
    }
    await press(page, 'amox', 'Enter', '4', 'Enter')
    await page.getByText('Counted Amoxicillin').waitFor()
    await picture('counts-counting-many')
    await page.getByRole('button', { name: 'Finish counting' }).click()
    await picture('counts-finish')
    await press(page, 'Enter')
    await page.getByText('Counting finished').waitFor()
    await picture('counts-finished')
  },
}
