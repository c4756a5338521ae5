import type { Walk } from '@corvessa/testing/walk'
import { press } from '../../../../../test/counter.ts'

/** The same screen on a pharmacy's first day, when there is no forecast yet. */
export const walk: Walk = {
  args: ['--seed-demo=busy'],
  go: async (page, picture) => {
    await page.getByRole('button', { name: 'Ama Mensah' }).waitFor()
    await press(page, 'ama', 'Enter', '4071', 'Enter')
    await page.getByRole('button', { name: /^Stock/ }).waitFor()
    await press(page, 'Control+4')
    await page.getByRole('tab', { name: 'Analytics' }).click()
    await page.getByText('Not enough history').waitFor()
    await picture('young-analytics-reorder')
    for (const [view, says] of [
      ['Demand', 'Not enough history yet'],
      ['Movers', 'No fast movers yet'],
      ['Asked for', 'Nothing asked for yet.'],
    ] as const) {
      await page.getByRole('button', { name: view, exact: true }).click()
      await page.getByText(says).first().waitFor()
      await picture(`young-analytics-${view.toLowerCase().replace(' ', '-')}`)
    }
  },
}
