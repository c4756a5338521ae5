import type { Walk } from '@corvessa/testing/walk'
import type { Page } from 'playwright-core'
import { pageCore, setUpOwner } from '../../../../../test/page-core.ts'
import { tradeWithReturns } from '../../../../../test/returned-goods.ts'

export const walk: Walk = {
  args: [],
  inNewPharmacy: true,
  go: async (page, picture) => {
    await setUpOwner(page)
    await type(page, '100', 'Enter')
    await tradeWithReturns(pageCore(page))
    await page.getByRole('button', { name: 'Returns' }).click()
    await page.getByText('30 of 42').waitFor()
    await picture('returns-none-picked')

    // Partly on credit, which was repaid in part.
    await type(page, '000042', 'Enter')
    await page.getByRole('heading', { name: '000042' }).waitFor()
    await type(page, '7', 'Enter')
    await page.getByText('Only 4 of').waitFor()
    await picture('returns-too-many')
    await page.getByRole('button', { name: 'Return everything' }).click()
    await picture('returns-everything')
    await page.getByRole('button', { name: 'in cash' }).click()
    await page.getByRole('heading', { name: 'Why?' }).waitFor()
    await picture('returns-approve-in-cash')
    await type(page, '1', 'Enter')
    await type(page, '4071', 'Enter')
    await page.getByText('of repaid credit paid in cash').waitFor()
    await picture('returns-in-cash')
    await page.keyboard.press('Enter')
    await page.getByRole('heading', { name: 'Why?' }).waitFor()
    await picture('returns-approve')
    await type(page, '3', 'Enter')
    await type(page, '4071', 'Enter')
    await page.getByText('recorded. Hand back').waitFor()
    await page.getByText('No printer is set up').waitFor()
    await picture('returns-done')

    await type(page, '000039', 'Enter')
    await page.getByText('This Sale was Voided').waitFor()
    await picture('returns-voided')
    await page.getByRole('searchbox').fill('')
    await type(page, 'qx-000099', 'Enter')
    await page.getByText('Nothing matches.').waitFor()
    await picture('returns-not-here')
    await page.getByRole('button', { name: 'Return QX-000099 by its Receipt Number' }).click()
    await page.keyboard.type('ar', { delay: 50 })
    await page.getByRole('option', { name: /^Artemether/ }).waitFor()
    await picture('returns-unseen-find')
    await page.keyboard.press('Enter')
    await type(page, '2.5', 'Enter')
    await page.getByText('Line 1: give how many').waitFor()
    await picture('returns-unseen')

    await page.getByRole('button', { name: 'Returns made' }).click()
    await page.getByText('What came back').waitFor()
    await picture('returns-made')
    await page.keyboard.press('ArrowDown')
    await page.keyboard.press('ArrowDown')
    await page.getByText("hasn't seen Sale").waitFor()
    await picture('returns-made-waiting')
  },
}

const type = async (page: Page, text: string, key: string) => {
  await page.keyboard.type(text, { delay: 50 })
  await page.keyboard.press(key)
}
