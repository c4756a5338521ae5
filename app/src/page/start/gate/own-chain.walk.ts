import { nameOf, openBrowser, openCounterPage, ready } from '@corvessa/testing/counter-page'
import type { Walk } from '@corvessa/testing/walk'

/** The writer's answers are made up: no running program lacks records by itself. */
export const walk: Walk = {
  args: [],
  go: async (_, picture) => {
    await using browser = await openBrowser()
    const ownChain = { state: 'behind', have: 17_902, need: 17_910, by: 'mark', contact: false }
    const page = await openCounterPage(browser, {
      status: ready,
      answer: request => (nameOf(request) === 'ownChain' ? ownChain : undefined),
    })
    await picture('records-missing', page)
    await page.getByRole('button', { name: 'Set it up afresh' }).click()
    await picture('records-missing-afresh', page)
  },
}
