import type { Walk } from '@corvessa/testing/walk'
import { pageCore, setUpOwner } from '../../../../../test/page-core.ts'
import { tradeWithReturns } from '../../../../../test/returned-goods.ts'

export const walk: Walk = {
  args: [],
  inNewPharmacy: true,
  go: async (page, picture) => {
    await setUpOwner(page)
    await page.keyboard.type('100')
    await page.keyboard.press('Enter')
    await tradeWithReturns(pageCore(page))
    await page.getByRole('button', { name: 'Receipts' }).click()
    await page.getByText('30 of 42').waitFor()
    await picture('receipts-none-picked')

    await page.keyboard.press('Enter')
    await page.getByRole('figure').waitFor()
    await page.keyboard.press('F7')
    await page.getByText('No printer is set up').waitFor()
    await picture('receipts-sale')

    await page.getByRole('button', { name: 'Returns', exact: true }).click()
    await page.getByText('Waiting to match').nth(1).waitFor()
    await page.keyboard.press('ArrowDown')
    await page.getByRole('figure').waitFor()
    await picture('receipts-return')

    await page.getByRole('searchbox').fill('adjoa')
    await page.getByText('Nothing matches.').waitFor()
    await picture('receipts-no-matches')
  },
}
