import { gtinOf } from '@corvessa/testing'
import type { Walk } from '@corvessa/testing/walk'
import { press, scan, untilRead } from '../../../../../../test/counter.ts'

export const walk: Walk = {
  args: ['--seed-demo'],
  go: async (page, picture) => {
    await page.getByRole('button', { name: 'Ama Mensah' }).waitFor()
    await press(page, 'ama', 'Enter', '4071', 'Enter')
    await page.getByRole('button', { name: /^Stock/ }).waitFor()
    await press(page, 'Control+4')
    await page.getByRole('tab', { name: 'Counts' }).click()
    await page.getByText('No Stock Counts yet').waitFor()
    await picture('counts-none')
    await page.getByRole('button', { name: 'Missing Stock' }).click()
    await page.getByText('Nothing is missing').waitFor()
    await picture('counts-nothing-missing')
    await page.getByRole('button', { name: 'Opening Count' }).click()
    await page.getByText(/Stock Items counted/).waitFor()
    await picture('opening')
    await press(page, 'a')
    await page.getByText('Not stocked here').first().waitFor()
    await picture('opening-found')
    await press(page, 'ArrowDown', 'ArrowDown', 'Enter', '12', 'Tab', '3')
    await page.getByRole('button', { name: 'Another batch' }).click()
    await page.getByText('Batch number, expiry and cost').first().click()
    await picture('opening-batches')
    await page.getByRole('button', { name: 'Record Opening Count' }).click()
    await page.getByText('Type the price it sells for.').waitFor()
    await picture('opening-wrong')
    await scan(page, gtinOf(1))
    await page.getByRole('searchbox').click()
    await scan(page, gtinOf(1))
    await page.getByText('That barcode isn’t on record.').waitFor()
    await picture('opening-unknown')
    await press(page, 'Alt+l')
    await page.getByRole('heading', { name: 'Link this barcode' }).waitFor()
    await press(page, 'para')
    await page.getByRole('dialog').getByRole('option').first().waitFor()
    await picture('opening-link')
    await press(page, 'Enter', '2')
    await picture('opening-link-pack')
    await press(page, 'Enter')
    await untilRead(page)
    await picture('opening-linked')
  },
}
