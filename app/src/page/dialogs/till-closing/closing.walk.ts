import { openTill, sell, stockShelves } from '@corvessa/testing'
import type { Walk } from '@corvessa/testing/walk'
import { press, untilRead } from '../../../../test/counter.ts'
import { pageCore, setUpOwner } from '../../../../test/page-core.ts'

export const walk: Walk = {
  args: [],
  inNewPharmacy: true,
  go: async (page, picture) => {
    const pc = pageCore(page)
    const countTill = async () => {
      await page.getByRole('button', { name: /^Till Session: Till open/ }).focus()
      await press(page, 'Enter')
    }
    await setUpOwner(page)
    const goods = await stockShelves(pc, ['Soap', 'Gauze'])
    await openTill(pc, 1_200_000)
    await sell(pc, [{ ...goods[0], quantity: 7 }])
    for (let sale = 1; sale <= 3; sale++) {
      await sell(pc, [{ ...goods[1], quantity: sale }], { payments: [{ method: 'momo' }] })
    }
    await page.reload()
    await page.getByRole('textbox', { name: 'Find a product' }).waitFor()
    await countTill()
    await page.getByRole('heading', { name: 'MoMo payments with no' }).waitFor()
    await press(page, '7349215508', 'Enter')
    await page.getByText('2 MoMo payments').waitFor()
    await picture('close-references')
    await press(page, 'Enter', 'Enter', 'Enter')
    await page.getByRole('heading', { name: 'Count the till' }).waitFor()
    await picture('close-count')
    for (let boxes = 0; boxes < 10; boxes++) await press(page, 'Enter')
    await page.getByText('Count the cash in the drawer first').waitFor()
    await press(page, '1', 'ArrowDown', '+', '+', '3', 'ArrowDown', '12')
    await page.evaluate(async () => {
      const setup = { printer: { kind: 'network', host: '127.0.0.1', port: 9 }, paper: '80mm', drawerPin: 2 } as const
      await corvessaWriter.call({ kind: 'hardware', request: { type: 'setHardware', setup } })
    })
    await page.getByRole('button', { name: 'Open the drawer to count' }).click()
    await page.getByText('The drawer didn’t open').waitFor()
    await picture('close-counting')
    await page.getByLabel('All the coins together').focus()
    await press(page, '12.5', 'Enter')
    await page.getByText('The count can’t be changed').waitFor()
    await picture('close-confirm')
    await press(page, 'Escape')
    await page.getByRole('button', { name: 'One total' }).click()
    await press(page, 'Enter')
    await picture('close-total')
    await press(page, '34.50', 'Enter')
    await untilRead(page) // sooner, an Enter belongs to the one before
    await press(page, 'Enter')
    await page.getByText('Short by').waitFor()
    await picture('close-short')
  },
}
