/*
 * Drives the hardware settings tab in a real browser and takes a picture at each stage: picking a
 * printer, typing a bad port, test printing, opening the drawer and trying a scanner. The steps
 * build on each other, since the printer picked first serves the later printing and drawer steps.
 * `plugged` stands in for the devices and can be switched off midway to bring up a failure.
 */
import { openBrowser } from '@corvessa/testing/counter-page'
import type { Walk } from '@corvessa/testing/walk'
import { bringIntoSight, press, scan } from '../../../../../test/counter.ts'
import { plugIn } from '../../../../../test/plugged-in.ts'
import { openToldPage } from '../../../../../test/told-page.ts'

export const walk: Walk = {
  args: [],
  go: async (_, picture) => {
    const browser = await openBrowser()
    const counter = await openToldPage(browser)
    const { page } = counter
    const plugged = plugIn(counter.pc.core)
    counter.hardware = plugged.handle
    const button = (name: string) => page.getByRole('button', { name, exact: true })
    const shows = async (name: string, text: string) => {
      // Waiting for the text first keeps a picture from being taken before the screen has caught
      // up.
      await bringIntoSight(page.getByText(text).first())
      await picture(name, page)
    }

    await page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
    await press(page, 'Control+6')
    await page.getByRole('tab', { name: 'Hardware' }).click()
    await page.getByText('XP-80C').waitFor()
    await picture('hardware', page)
    await page.getByRole('button', { name: 'XP-80C' }).click()
    await shows('hardware-printer', 'Print through the printer’s driver')
    await button('On the network').click()
    // 91000 is above 65535, so the form shows its range message and can't be submitted. The XP-80C
    // picked before stays the saved printer.
    await page.getByRole('textbox', { name: 'Port' }).fill('91000')
    await shows('hardware-network', 'Type a whole number from 1 to 65535.')
    await button('Print a test receipt').click()
    await shows('hardware-printed', 'Sent. Check the numbered line')
    plugged.on = false
    await button('Open the drawer').click()
    await shows('hardware-drawer-off', 'The printer didn’t answer.')
    plugged.on = true
    await button('Open the drawer').click()
    await shows('hardware-drawer', 'Did the drawer open?')
    await button('No').click()
    await shows('hardware-pin-5', 'Some drawers are wired to pin 5.')
    await button('Check the scanner').click()
    // The empty list leaves out the closing Enter, so the verdict comes only once the keys have
    // stopped for a while.
    await scan(page, '5012345678900', [])
    await shows('hardware-scanner', 'but didn’t press Enter after it')
    await scan(page, '5012345678900')
    await shows('hardware-scanner-works', 'The scanner works')
    await browser.close()
    await counter.pc.close()
  },
}
