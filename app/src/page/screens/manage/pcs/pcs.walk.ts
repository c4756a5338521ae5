/*
 * Drives the PCs tab in a browser and takes a picture of each state: one PC, several, renaming,
 * retiring, a blocked firewall and a recovery. What the page gets to read is set through `says`
 * and `counter.firewall` before the step that needs it. The order matters, because each step
 * starts from the screen that the last one left.
 */
import { openBrowser } from '@corvessa/testing/counter-page'
import type { Walk } from '@corvessa/testing/walk'
import { bringIntoSight, press } from '../../../../../test/counter.ts'
import { THREE_PCS } from '../../../../../test/three-pcs.ts'
import { openToldPage } from '../../../../../test/told-page.ts'

export const walk: Walk = {
  args: [],
  go: async (_, picture) => {
    const browser = await openBrowser()
    const counter = await openToldPage(browser)
    const { page, says } = counter
    const shows = async (text: string, name: string) => {
      await page.getByText(text).first().waitFor()
      await picture(name, page)
    }
    const pressButton = (name: string) => page.getByRole('button', { name, exact: true }).first().click()

    // One PC and none retired bring up the wording for a pharmacy with a single PC.
    says.pcs = { ...THREE_PCS, pcs: THREE_PCS.pcs.slice(0, 1), retired: [] }
    await page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
    await press(page, 'Control+6')
    await page.getByRole('tab', { name: 'PCs' }).click()
    await shows('This PC, and any that were retired.', 'pcs-alone')
    says.pcs = THREE_PCS
    await counter.later()
    await shows('Not seen for 3 days', 'pcs')
    await pressButton('Rename PC AC')
    // Enter without a typed name brings up the form's own message instead of a rename.
    await press(page, 'Enter')
    await shows('Give it a name', 'pcs-name')
    await press(page, 'Dispensary', 'Enter')
    await shows('is now called Dispensary', 'pcs-named')
    await pressButton('Retire Old till…')
    await shows('Retire Old till?', 'pcs-retire')
    await page.getByRole('radio', { name: /Stolen/ }).click()
    // Submitted without email and password, to show that reporting a stolen PC asks for them.
    await press(page, 'Enter')
    await shows('Type your email and password.', 'pcs-stolen')
    // Set before the form is sent, so that the report is answered with a PC that still has sales
    // to send.
    says.reportPc = 'draining'
    await page.getByRole('radio', { name: /No longer used/ }).click()
    await page.getByLabel('Email').fill('ama@example.com')
    await page.getByLabel('Password').fill('secret')
    await press(page, 'Enter')
    await shows('Old till is sending its last sales', 'pcs-draining')
    await press(page, 'Enter')
    counter.firewall = 'notAllowed'
    // The firewall is read on mount and not again while nothing is wrong, so leaving the tab and
    // coming back makes the page notice the change.
    await page.getByRole('tab', { name: 'Settings' }).click()
    await page.getByRole('tab', { name: 'PCs' }).click()
    await shows('This PC can’t reach your other PCs yet', 'pcs-firewall')
    counter.firewall = 'allowed'
    says.recovery = { state: 'reading', source: 'backup', read: 1200, total: 5000 }
    await page.getByRole('tab', { name: 'Settings' }).click()
    await page.getByRole('tab', { name: 'PCs' }).click()
    await bringIntoSight(page.getByText('Load a backup…'))
    await shows('1,200 of 5,000 changes', 'pcs-recovering')
    // The four outcomes add up to what was read: 310 + 4680 + 8 + 2 = 5000.
    const tally = { read: 5000, added: 310, held: 4680, unknown: 8, refused: 2 }
    says.recovery = { state: 'done', source: 'disk', pc: 'AA', partly: true, ...tally }
    // Needs no change of tab, since the status is polled every half second while a recovery is
    // reading.
    await shows('310 changes brought back', 'pcs-recovered')
    await browser.close()
    await counter.pc.close()
  },
}
