/*
 * Opens the exceptions screen in a browser and takes a picture at each stage: the list, a void, a
 * retired PC, late MoMo payments, the seen filter, a search without matches and a failed read.
 * Each step builds on the state that the one before it left, so their order matters. Before most
 * pictures it waits for a text that proves the new state is drawn.
 */
import { openBrowser } from '@corvessa/testing/counter-page'
import type { Walk } from '@corvessa/testing/walk'
import { bringIntoSight, press } from '../../../../../test/counter.ts'
import { openEventfulPharmacy } from '../../../../../test/eventful-pharmacy.ts'
import { openToldPage } from '../../../../../test/told-page.ts'

/** In a pharmacy of two PCs, one of which is lost. The test makes their records, since one running program can't. */
export const walk: Walk = {
  args: [],
  go: async (_, picture) => {
    const browser = await openBrowser()
    const { pc, pcs, close } = await openEventfulPharmacy()
    const counter = await openToldPage(browser, { pc })
    const { page, says, unread } = counter
    says.pcs = pcs
    // Waits for the heading with the same text, which shows that the detail has followed the
    // click; a picture taken earlier could still show the exception before it.
    const pick = async (text: string) => {
      await page.getByRole('button', { name: text }).first().click()
      await page.getByRole('heading', { name: text }).waitFor()
    }

    await page.getByRole('textbox', { name: 'Find a product' }).waitFor()
    await press(page, 'Control+5')
    await page.getByRole('button', { name: 'Front counter was retired' }).waitFor()
    await picture('exceptions', page)
    await pick('Void of')
    await picture('exceptions-void', page)
    await pick('Front counter was retired')
    await page.getByRole('button', { name: 'Count its cash' }).waitFor()
    await picture('exceptions-lost-pc', page)
    await bringIntoSight(page.getByText('If its sales turn up later'))
    await picture('exceptions-lost-pc-steps', page)

    await pick('5 MoMo payments')
    await picture('exceptions-momo', page)
    await page
      .getByRole('textbox', { name: /^MoMo Reference for/ })
      .first()
      .click()
    await press(page, 'MP 2609.0831.1', 'Enter')
    // The exception speaks of 5 payments and one reference has just been added, so 4 are left.
    await page.getByText('4 still missing').waitFor()
    await page.getByText('Ama Mensah, ').waitFor()
    await picture('exceptions-momo-added', page)

    // Comes after Enter has finished the reference, because the screen refuses to mark an
    // exception while one is being typed.
    await page.getByRole('button', { name: 'Mark seen' }).click()
    await page.getByRole('button', { name: 'Seen', exact: true }).click()
    // Just one exception has been marked so far, so the filter for seen ones finds exactly that
    // one.
    await page.getByText('1 of 1').waitFor()
    await picture('exceptions-seen', page)
    await page.getByRole('searchbox').fill('nothing like it')
    await page.getByText('Nothing matches.').waitFor()
    await picture('exceptions-no-matches', page)
    // Must come before the search is cleared: clearing changes the list's question, and the read
    // that follows is the one that has to fail.
    unread.add('exceptions')
    await page.getByRole('searchbox').fill('')
    await page.getByText('This list couldn’t be read').waitFor()
    await picture('exceptions-unread', page)

    await counter.close()
    await close()
    await browser.close()
  },
}
