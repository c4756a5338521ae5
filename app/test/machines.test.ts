/** The owner sets up this counter's printer, drawer and scanner, and looks after the pharmacy's PCs. */

import { openBrowser } from '@corvessa/testing/counter-page'
import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { expectUsableInEveryWindow, press, scan } from './counter.ts'
import { plugIn } from './plugged-in.ts'
import { THREE_PCS } from './three-pcs.ts'
import { openToldPage } from './told-page.ts'

let browser: Browser
let counter: Awaited<ReturnType<typeof openToldPage>>

beforeAll(async () => {
  browser = await openBrowser()
})
afterAll(() => browser?.close())

beforeEach(async () => {
  counter = await openToldPage(browser)
  await counter.page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
  counter.takes = 300
  return () => counter.close()
})

const says = (text: string | RegExp) => counter.page.getByText(text).first().waitFor()
const button = (name: string | RegExp) => counter.page.getByRole('button', { name, exact: true })
const pressButton = async (name: string | RegExp) => {
  await button(name).focus()
  await press(counter.page, 'Enter')
}
const openScreen = async (name: string) => {
  await press(counter.page, 'Control+6')
  await counter.page.getByRole('tab', { name }).focus()
  await press(counter.page, 'Enter')
}

test('a network printer, its paper and the drawer are set up by keyboard, quicker than each is saved', async () => {
  const { page } = counter
  const plugged = plugIn(counter.pc.core)
  counter.hardware = plugged.handle
  await openScreen('Hardware')
  await says('XP-80C')
  await expectUsableInEveryWindow(page)
  await pressButton('On the network')
  await page.getByRole('textbox', { name: 'Printer’s address' }).focus()
  await press(page, ' 10.0.0.5 ', 'Tab', '0', 'Enter')
  await says('Type a whole number from 1 to 65535.')
  expect(plugged.store.read().printer).toBeNull()
  await press(page, 'Control+A', '9100', 'Enter')
  await pressButton('58mm')
  await pressButton('Pin 5')
  await says('Pin 5, not tested')
  await expect.poll(() => plugged.store.read().drawerPin).toBe(5)
  const printer = { kind: 'network', host: '10.0.0.5', port: 9100 } as const
  expect(plugged.store.read()).toEqual({ printer, paper: '58mm', drawerPin: 5 })

  await pressButton('Print a test receipt')
  await says('Sent. Check the numbered line')
  plugged.on = false
  await pressButton('Open the drawer')
  await says('The printer didn’t answer.')
  plugged.on = true
  await pressButton('Pin 2')
  await pressButton('Open the drawer')
  await says('Did the drawer open?')
  await expectUsableInEveryWindow(page)
  await press(page, 'Tab', 'Enter')
  await press(page, 'Enter')
  await says('Did the drawer open?')
  expect(plugged.store.read().drawerPin).toBe(5)
  await press(page, 'Enter')
  await says('The drawer opens on pin 5. Every cash Sale opens it.')
  expect(plugged.did).toEqual(['10.0.0.5:9100 paper', '10.0.0.5:9100 drawer', '10.0.0.5:9100 drawer'])

  await pressButton('Check the scanner')
  await page.clock.pauseAt(Date.now() + 5000) // however long this machine takes for the keys of one scan
  await scan(page, '5012345678900', [])
  await counter.later(500)
  await page.clock.resume()
  await says('but didn’t press Enter after it')
  await scan(page, '5012345678900')
  await says('The scanner works: it read 5012345678900')
  await expectUsableInEveryWindow(page)
  await press(page, '12', 'Shift+Tab')
  expect(await page.getByRole('textbox', { name: 'Scan any pack now' }).evaluate(box => box.matches(':focus'))).toBe(
    false,
  )
})

test('a PC is named, and another retired with the Owner’s password, while both answers take their time', async () => {
  const { page, says: told } = counter
  told.pcs = THREE_PCS
  await openScreen('PCs')
  await says('Not seen for 3 days')
  await says('Replaced by Front till (PC AB) on')
  await expectUsableInEveryWindow(page)
  await pressButton('Rename PC AC')
  await press(page, 'Enter')
  await says('Give it a name of 1 to 40 characters, on one line.')
  await expectUsableInEveryWindow(page)
  await press(page, ' Dispensary ', 'Enter', 'Enter')
  await says('PC AC is now called Dispensary, on every PC.')
  expect((await counter.pc.core.pcNames(['device-ac'])).get('device-ac')).toBe('Dispensary')

  await pressButton('Retire Old till…')
  await says('Retire Old till?')
  await expectUsableInEveryWindow(page)
  await press(page, 'Space', 'Tab', 'ama@example.com', 'Enter')
  await says('Type your email and password.')
  const password = page.getByLabel('Password')
  counter.refuses = 'wrongPassword'
  // A password manager types as quickly as a scanner.
  await scan(page, 'secret-4071')
  await says('That email and password don’t match.')
  expect(await password.inputValue()).toBe('secret-4071')
  counter.refuses = 'notRecorded'
  await press(page, 'Enter')
  await says('Corvessa has retired Old till, but this PC couldn’t record it just now.')
  counter.refuses = null
  told.reportPc = 'draining'
  await press(page, 'Enter', 'Enter')
  await says('Old till is sending its last sales')
  await expectUsableInEveryWindow(page)
  told.reportPc = 'retired'
  await press(page, 'Shift+Tab', 'Enter')
  await says('Old till is retired as no longer used.')
})

test('Windows is asked to let this PC reach the others, and looked at again less and less often', async () => {
  const { page, says: told } = counter
  const looks = () => counter.asked.filter(kind => kind === 'lanFirewall').length
  counter.takes = 0
  told.pcs = THREE_PCS
  counter.firewall = 'notAllowed'
  counter.allows = 'declined'
  await openScreen('PCs')
  await says('This PC can’t reach your other PCs yet')
  await expectUsableInEveryWindow(page)
  const first = looks()
  for (const [seconds, more] of [
    [31, 1],
    [40, 1],
    [25, 2],
    [100, 2],
    [25, 3],
  ] as const) {
    await counter.later(seconds * 1000)
    await expect.poll(looks).toBe(first + more)
  }
  await pressButton('Allow on this network')
  await says('Windows wasn’t given permission, so nothing changed.')
  counter.allows = 'added'
  await pressButton('Allow on this network')
  await says('This PC can now reach your other PCs on this network.')
  await counter.later(3_600_000)
  expect(looks()).toBe(first + 3)
})

test('records are brought back while selling goes on, and what could not be is said', async () => {
  const { page, says: told } = counter
  counter.takes = 0
  told.pcs = THREE_PCS
  told.recover = { started: true }
  await openScreen('PCs')
  await says('Bring back unsent sales')
  counter.refuses = 'notPermitted'
  await pressButton('Read its drive…')
  await says('Changes can’t be brought back on this PC just now.')
  counter.refuses = null
  told.recovery = { state: 'reading', source: 'disk', read: 1200, total: 5000 }
  await pressButton('Read its drive…')
  await says('1,200 of 5,000 changes')
  await expectUsableInEveryWindow(page)
  const asks = () => counter.asked.filter(kind => kind === 'recover').length
  await pressButton('Load a backup…')
  expect(asks()).toBe(2)

  // A failed answer changes nothing on the screen.
  counter.refuses = 'internal'
  await counter.later(2000)
  await says('1,200 of 5,000 changes')
  told.recovery = { state: 'refused', source: 'disk', reason: 'diskFull' }
  counter.refuses = null
  await counter.later(1000)
  await says('This PC’s disk is full.')
  await expectUsableInEveryWindow(page)
})
