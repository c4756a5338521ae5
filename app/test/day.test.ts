/** A cashier's whole day at the counter, from the float to the close, by keyboard. */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { stockShelves } from '@corvessa/testing'
import { openReceiptPrinter, type ReceiptPrinter } from '@corvessa/testing/paper'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Counter, press, startCounter, untilRead } from './counter.ts'
import { pageCore, setUpOwner } from './page-core.ts'

let userData: string
let counter: Counter
let printer: ReceiptPrinter
let page: Page

/**
 * Esi Owusu sells, Kofi Boateng approves, and Yaw takes the duty over from Ama, the Owner. The others share a first name
 * with them.
 */
const STAFF = [
  { name: 'Esi Addo', roleIds: ['counterStaff'], pin: '8406' },
  { name: 'Kofi Asante', roleIds: ['manager'], pin: '9517' },
  { name: 'Kofi Boateng', roleIds: ['manager'], pin: '5192' },
  { name: 'Yaw Darko', roleIds: ['counterStaff'], pin: '7305', registration: 'PC 3108' },
  { name: 'Esi Owusu', roleIds: ['counterStaff'], pin: '6283' },
]

const addStaff = async () => {
  const { core } = pageCore(page)
  const owner = (await core.query({ type: 'session' }))?.staffMemberId ?? ''
  await core.execute({ type: 'setPharmacistRegistration', staffMemberId: owner, number: 'PC 2417' })
  for (const { name, roleIds, pin, registration } of STAFF) {
    const { staffMemberId } = await core.execute({ type: 'addStaffMember', name, roleIds, oneTimePin: '5839' })
    if (registration) {
      await core.execute({ type: 'setPharmacistRegistration', staffMemberId, number: registration })
    }
    await core.execute({ type: 'signIn', staffMemberId, pin: '5839' })
    await core.execute({ type: 'changePin', newPin: pin })
    await core.execute({ type: 'signIn', staffMemberId: owner, pin: '4071' })
  }
}

beforeAll(async () => {
  userData = await mkdtemp(path.join(tmpdir(), 'day-'))
  printer = await openReceiptPrinter()
  counter = await startCounter(userData)
  page = counter.page
  await setUpOwner(page)
  const network = { kind: 'network', host: '127.0.0.1', port: printer.port } as const
  const request = { type: 'setHardware', setup: { printer: network, paper: '80mm', drawerPin: 2 } } as const
  await page.evaluate(asked => corvessaWriter.call({ kind: 'hardware', request: asked }), request)
  await stockShelves(pageCore(page), ['Soap', 'Gauze'])
  await pageCore(page).core.execute({ type: 'addCreditAccount', name: 'Asante family' })
  await addStaff()
})
afterAll(async () => {
  await counter?.program.stop()
  await printer?.switchOff()
  await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

const says = (text: string | RegExp) => page.getByText(text).first().waitFor()
const heading = (name: string | RegExp) => page.getByRole('heading', { name }).waitFor()
/** Goes to a button as Tab would, and presses it. */
const push = async (name: string | RegExp) => {
  await page.getByRole('button', { name, exact: true }).focus()
  await press(page, 'Enter')
}
/** The first reason, and Kofi Boateng's name and PIN. */
const KOFI_APPROVES = ['1', 'Enter', 'kofi b', '5192', 'Enter']

test('a cashier’s day, from the float to a close that is short by GHS 0.50', async () => {
  await push('Switch staff')
  await heading('Who’s at the counter?')
  await press(page, 'esi owusu', 'Enter', '6283', 'Enter')
  await heading('Open the till')
  await press(page, '100', 'Enter')
  await says('Tap a tile, type or scan to start a Sale')

  await push(/^Pharmacist on Duty: No pharmacist/)
  await press(page, 'a', '4071', 'Enter')
  await page.getByRole('button', { name: 'Pharmacist on Duty: Ama Mensah' }).waitFor()

  // GHS 15.00 in cash, and GHS 20.00 on credit.
  await press(page, '3 soap', 'Enter', 'Enter', 'Enter')
  await says('No change')
  await says('Type or scan to start the next Sale')
  await press(page, '4 gauze', 'Enter', 'F3', 'asante', 'Enter')
  await says('Asante family now owes GHS 20.00')
  await untilRead(page) // sooner, a key belongs to the press that completed the sale
  await press(page, 'Escape')
  await says('Tap a tile, type or scan to start a Sale')

  await push('Returns')
  await press(page, '000001', 'Enter', '1', 'Enter', ...KOFI_APPROVES)
  await says(/recorded. Hand back GHS 5.00./)
  await press(page, '000002', 'Enter', '1', 'Enter', ...KOFI_APPROVES)
  await says(/GHS 5.00 taken off .* which now owes GHS 15.00/)
  await press(page, 'qx-000051')
  await push('Return QX-000051 by its Receipt Number')
  await press(page, 'soap', 'Enter', '2', 'Enter', ...KOFI_APPROVES)
  await says(/Hand back GHS 10.00. It waits to match Sale QX-000051./)

  await press(page, 'Control+3')
  await heading('Asante family')
  await push('Take a Repayment')
  await press(page, '12', 'Enter')
  await says('They now owe GHS 3.00.')

  await press(page, 'Control+2')
  await push('Cash payouts (0)')
  await push('Cash payout')
  await press(page, '20', 'Enter', ...KOFI_APPROVES)
  await says('Paid out GHS 20.00. Take it from the drawer.')

  await push(/^Pharmacist on Duty: Ama Mensah/)
  await press(page, '2', 'yaw', '7305', 'Enter')
  await page.getByRole('button', { name: 'Pharmacist on Duty: Yaw Darko' }).waitFor()

  // 100 + 15 - 5 - 10 + 12 - 20 = 92
  await push(/^Till Session: Till open/)
  await heading('Count the till')
  await push('Open the drawer to count')
  await says('Drawer opened.')
  await page.locator('[aria-label="Number of GHS 200 notes"]:focus').waitFor()
  // No 200s and no 100s, a 50 and two 20s, and coins.
  await press(page, 'Enter', 'Enter', '1', 'Enter', '2', 'Enter', 'Enter', 'Enter', 'Enter', 'Enter', '1.50', 'Enter')
  await says('The count can’t be changed once the till is closed.')
  await untilRead(page) // sooner, a key belongs to the press that asked
  await press(page, 'Enter')
  await heading('Short by GHS 0.50')
  expect(await page.getByRole('dialog').innerText()).toMatch(/Expected\s+GHS\s+92.00\s+Counted\s+GHS\s+91.50/)
  // For the float, a cash sale, two returns, a repayment, a payout and the count; not for what went on or off the account.
  expect(printer.jobs.filter(job => Buffer.from(job).includes(Buffer.of(0x1b, 0x70)))).toHaveLength(7)
  await untilRead(page) // and to the one that closed it
  await press(page, 'Enter')
  await heading('Who’s at the counter?')
})
