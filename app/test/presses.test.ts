/**
 * People double-click a button that opens something, or press Enter on it twice. The second press must not answer what was
 * opened, which nobody has read by then.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openTill, sell, stockShelves } from '@corvessa/testing'
import { type RunningProgram, startProgram } from '@corvessa/testing/program'
import { canHaveScreen, openScreen, type Screen } from '@corvessa/testing/screen'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { program as file, setUpPc } from '../src/testing.ts'
import { placeOf, press } from './counter.ts'
import { pageCore, setUpOwner } from './page-core.ts'

let userData: string
let screen: Screen | undefined
let program: RunningProgram | undefined
let page: Page
let owner: string

beforeAll(async () => {
  if (!canHaveScreen()) return
  screen = await openScreen()
  userData = await mkdtemp(path.join(tmpdir(), 'presses-'))
  setUpPc(userData)
  program = await startProgram(file, { userData, env: screen.env })
  page = await program.page()
  await setUpOwner(page)
  const pc = pageCore(page)
  const [soap] = await stockShelves(pc, ['Soap'])
  const { creditAccountId } = await pc.core.execute({ type: 'addCreditAccount', name: 'Asante family' })
  await pc.core.execute({ type: 'addPatient', name: 'Yaa Asantewaa', phone: '0244123456' })
  owner = (await pc.core.query({ type: 'session' }))?.staffMemberId ?? ''
  await pc.core.execute({ type: 'setPharmacistRegistration', staffMemberId: owner, number: 'PC 2417' })
  for (let group = 1; group <= 15; group++) {
    await pc.core.execute({ type: 'addProductGroup', name: `Goods of shelf ${group}` })
  }
  await openTill(pc)
  await sell(pc, [{ ...soap, quantity: 2 }], { payments: [{ method: 'credit', creditAccountId }] })
})
afterAll(async () => {
  await program?.stop()
  await screen?.stop()
  if (userData) await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

/** At the sale, with an empty basket. If a press has signed the Owner out, the tests after it don't fail for that. */
const beginAnew = async () => {
  const { core } = pageCore(page)
  if (!(await core.query({ type: 'session' })))
    await core.execute({ type: 'signIn', staffMemberId: owner, pin: '4071' })
  await page.reload()
  await page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
}

/** What the pharmacy has on record, and who is at the counter. */
const standing = async () => {
  const { core } = pageCore(page)
  return [
    (await core.query({ type: 'activity', limit: 1 })).rows[0]?.entryId,
    (await core.query({ type: 'session' }))?.name,
  ]
}

const buttonNamed = (name: string | RegExp) => page.getByRole('button', { name }).last()

/** By the mouse itself, as the browser hears it. */
const doubleClick = async (name: string | RegExp) => {
  const { x, y, width, height } = await placeOf(buttonNamed(name))
  const left = await page.evaluate(() => window.screenX + (window.outerWidth - window.innerWidth) / 2)
  const top = await page.evaluate(() => window.screenY + window.outerHeight - window.innerHeight)
  const at = [left + x + width / 2, top + y + height / 2].map(place => String(Math.round(place)))
  screen?.do('mousemove', ...at, 'click', '--repeat', '2', '--delay', '100', '1')
}

const doubleEnter = async (name: string | RegExp) => {
  await buttonNamed(name).focus()
  screen?.do('key', '--delay', '100', 'Shift_L', 'Return', 'Return')
}

const A_SALE = ['Control+1', 'soap', 'Enter']

/** How to get there, what is pressed twice, and what must still stand there to be read. Exact cash is paid at once. */
const OPENS: [keys: string[], button: string | RegExp, opened: string | RegExp, byKey?: 'paysAtOnce'][] = [
  [A_SALE, /^Cash/, 'Complete sale', 'paysAtOnce'],
  [A_SALE, /^MoMo/, 'Payment received'],
  [A_SALE, /^Credit/, 'Put on account'],
  [A_SALE, /^Split the payment/, 'Complete sale'],
  [[...A_SALE, 'F1'], /^MoMo/, 'Payment received'],
  [[...A_SALE, 'F1'], /^Credit/, 'Put on account'],
  [[...A_SALE, 'F1'], /^Split/, 'Complete sale'],
  [[...A_SALE, 'F1'], /buyer/i, 'Buyer'],
  [A_SALE, /^Change price/, 'Change the price'],
  [A_SALE, 'Switch staff', 'There is an ongoing sale'],
  [A_SALE, /^Till Session: Till open/, 'There is an ongoing sale'],
  [['Control+1'], /^Till Session: Till open/, 'Count the till'],
  [['Control+1'], /^Pharmacist on Duty/, 'Go on duty'],
  [['Control+2', 'ArrowDown'], 'Void this Sale', 'Why?'],
  [['Control+3', 'ArrowDown'], 'Take a Repayment', 'Repayment from Asante family'],
  [['Control+3', 'ArrowDown'], 'Adjust balance', 'Adjust Asante family’s balance'],
  [['Control+3', 'ArrowDown'], 'Change details', 'Change Asante family’s details'],
  [['Control+3'], 'Add Credit Account', 'Add'],
]

test.skipIf(!canHaveScreen()).each(OPENS)(
  'after %j, %s pressed twice brings up %s, and records nothing',
  async (keys, button, opened, byKey) => {
    for (const pressTwice of byKey === 'paysAtOnce' ? [doubleClick] : [doubleClick, doubleEnter]) {
      await beginAnew()
      await press(page, ...keys)
      await buttonNamed(button).waitFor()
      const before = await standing()
      await pressTwice(button)
      await page.waitForTimeout(300)
      await page.locator('dialog').getByText(opened).first().waitFor()
      expect(await standing(), pressTwice.name).toEqual(before)
    }
  },
)

const BARCODE = '4006381333931'

/** What people do at the counter with a line in the basket, none of which sells it or gives it up. A text is typed. */
const SLIPS: [slip: string, keys: string[], keyMs: readonly number[]][] = [
  ['scans at the question whether to leave the sale', ['Switch staff', 'wait', BARCODE, 'Return'], [10, 40, 90]],
  ['types a name there', ['Switch staff', 'wait', 'soap 2', 'Return', 'Return'], [100, 450]],
  ['scans the next product where a credit account is picked', ['F3', 'wait', BARCODE, 'Return'], [10, 40, 90]],
  ['picks a group from the menu, and presses Enter twice', ['alt+9', 'Down', 'Return', 'Return'], [100, 450]],
  ['scans the next product into the payment', ['F1', 'wait', BARCODE, 'Return', 'wait', '500', 'Return'], [10, 40, 90]],
  ['scans it into a new price', ['F4', 'wait', BARCODE, 'Return', 'wait', 'Escape', 'F1', '500', 'Return'], [10, 90]],
  ['mistypes the next name, and pays by heart', ['parcetmol', 'Return', 'F1', '500', 'Return'], [100, 450]],
  ['names each part of a split payment by its key', ['F5', 'F1', '1', 'Return', 'wait', 'F2', '734'], [100, 450]],
  ['types a patient’s name into a MoMo payment', ['F2', 'wait', 'yaa', 'Return', 'Return'], [100, 450]],
]

/** In the words of `xdotool`. */
const pressedAt = (key: string, keyMs: number): string[] => {
  if (key === 'wait') return ['sleep', '0.5']
  const pause = String(keyMs / 1000)
  return /^(\w+\+\w|[A-Z]\w*)$/.test(key)
    ? ['sleep', pause, 'key', key]
    : ['type', '--args', '1', '--delay', String(keyMs), key]
}

test.skipIf(!canHaveScreen()).each(SLIPS)('whoever %s sells nothing, and keeps the basket', async (_, keys, paces) => {
  for (const keyMs of paces) {
    await beginAnew()
    await press(page, 'soap', 'Enter')
    await page.getByRole('complementary', { name: 'Basket' }).getByText('1 line').waitFor()
    const before = await standing()
    if (keys.includes('Switch staff')) await buttonNamed('Switch staff').click()
    // In one call: a busy machine makes pauses between two calls that no person makes.
    screen?.do(...keys.filter(key => key !== 'Switch staff').flatMap(key => pressedAt(key, keyMs)))
    await page.waitForTimeout(300)
    expect(await standing(), `${keyMs} ms a key`).toEqual(before)
    await page.getByRole('complementary', { name: 'Basket', includeHidden: true }).getByText('1 line').waitFor()
  }
})

test.skipIf(!canHaveScreen())('a payout whose PIN is confirmed twice is one, and begins no other', async () => {
  await beginAnew()
  await press(page, 'Control+2')
  await page.getByRole('button', { name: /^Cash payouts/ }).click()
  await buttonNamed(/^Cash payout$/).focus()
  await press(page, 'Enter', '5', 'Enter', '1', 'Enter', 'Enter', '4071')
  screen?.do('key', '--delay', '100', 'Return', 'Return')
  await page.getByText('Paid out GHS 5.00.').waitFor()
  await page.waitForTimeout(300)
  expect(await page.locator('dialog').count()).toBe(0)
})
