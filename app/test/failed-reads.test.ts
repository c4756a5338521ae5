/**
 * Lists that can't be read for a moment, of customers, pharmacists or products: nobody is turned away for it, or added twice.
 */
import { sell } from '@corvessa/testing'
import { openBrowser } from '@corvessa/testing/counter-page'
import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { expectUsable, press, untilRead } from './counter.ts'
import { openToldPage } from './told-page.ts'

let browser: Browser
let counter: Awaited<ReturnType<typeof openToldPage>>

beforeAll(async () => {
  browser = await openBrowser()
  counter = await openToldPage(browser)
  const { core } = counter.pc
  const staffMemberId = (await core.query({ type: 'session' }))?.staffMemberId ?? ''
  await core.execute({ type: 'setPharmacistRegistration', staffMemberId, number: 'PC-10342' })
  await core.execute({ type: 'addPatient', name: 'Kojo Antwi' })
  await core.execute({ type: 'addCreditAccount', name: 'Asante family' })
  const packLevels = [{ name: 'strip', baseUnits: 10 }]
  const morphine = { name: 'Morphine', baseUnit: 'tablet', packLevels, medicineClass: 'A', controlled: true }
  const { productId } = await core.execute({ type: 'addLocalProduct', ...morphine })
  await core.execute({ type: 'addStockItem', productId, prices: [{ packLevel: 'strip', price: 500 }] })
})
afterAll(async () => {
  await counter?.close()
  await browser?.close()
})

const failed = () => counter.page.getByText('This couldn’t be read just now.').waitFor()

test('a controlled medicine is sold though nothing could be read at first', async () => {
  const { page, unread } = counter
  for (const query of ['searchProducts', 'patients', 'pharmacists', 'creditAccounts']) unread.add(query)
  await press(page, 'morph')
  await failed()
  expect(await page.getByText(/Nothing found|asked for/i).count()).toBe(0)
  unread.delete('searchProducts')
  await press(page, 'Enter')
  await page.getByRole('button', { name: 'Morphine, add one strip' }).waitFor()
  await press(page, 'Enter')
  unread.add('searchProducts')
  await press(page, 'zinc', 'F3')
  await page.getByText('“zinc” is typed, but nothing is picked.').waitFor()
  await press(page, 'Escape', 'F3', 'kojo')
  await failed()
  await expectUsable(page)
  expect(await page.getByText('Add “kojo”').count()).toBe(0)
  unread.delete('patients')
  await press(page, 'Enter')
  await page.getByRole('button', { name: /Kojo Antwi/ }).waitFor()
  await press(page, 'Enter', 'Dr Owusu', 'Enter', 'Enter')
  await failed()
  expect(await page.getByText(/^Nobody here holds/).count()).toBe(0)
  await expectUsable(page)
  unread.delete('pharmacists')
  await press(page, 'Enter')
  await page.getByRole('button', { name: /Ama|Owner|PC-10342/ }).waitFor()
  await press(page, '4071', 'Enter')
  await failed()
  unread.delete('creditAccounts')
  await untilRead(page) // sooner, a key belongs to the press that opened the payment
  await press(page, 'Enter')
  await page.getByRole('button', { name: /Asante family/ }).waitFor()
  await untilRead(page) // nobody has named the account
  await press(page, 'Enter')
  await page.getByText('Type or scan to start the next Sale').waitFor()
})

test('neither the pharmacists nor the till are gone because they could not be read', async () => {
  const { page, unread } = counter
  unread.add('pharmacists').add('cashPayouts')
  await page.getByRole('button', { name: /^Pharmacist on Duty/ }).click()
  await failed()
  expect(await page.getByText(/^Nobody here holds/).count()).toBe(0)
  unread.clear()
  await press(page, 'Enter')
  await page.getByRole('dialog').getByText('PC-10342').waitFor()
  await press(page, 'Escape')

  unread.add('cashPayouts')
  await press(page, 'Control+2')
  await failed()
  unread.clear()
  await press(page, 'Enter')
  await page.getByRole('heading', { name: 'This till' }).waitFor()
})

test('who opens a till that is open, but can’t be read, is told so', async () => {
  const { page, unread } = counter
  unread.add('tillSession')
  await page.reload()
  await press(page, '200', 'Enter')
  await page.getByText('That couldn’t be saved. Please try again.').waitFor()
  unread.clear()
  await press(page, 'Enter')
  await page.getByPlaceholder('Type or scan to find a product').waitFor()
})

test.each([
  ['Expiring & expired', ['expiringSoon', 'pharmacySettings'], 'This list looks 90 days ahead'],
  ['Analytics', ['reorderSuggestions', 'pharmacySettings'], 'Suggestions aim for 14 days of cover'],
  ['Staff', ['staffMembers', 'roles'], 'Counter Staff'],
])('one "Try again" reads all that %s lacks', async (screen, queries, lacked) => {
  const { page, unread } = counter
  for (const query of queries) unread.add(query)
  await press(page, screen === 'Staff' ? 'Control+6' : 'Control+4')
  await page.getByRole('tab', { name: screen }).click()
  await page.getByText('This list couldn’t be read just now.').waitFor()
  expect(await page.getByText(lacked).count()).toBe(0)
  unread.clear()
  await page.getByRole('button', { name: 'Try again' }).first().click()
  await page.getByText(lacked).first().waitFor({ state: 'attached' })
})

test('a screen that can’t be drawn takes neither the sale with it nor the other screens', async () => {
  const { page } = counter
  const inBasket = page.locator('.basket').getByText('Paracetamol 500mg')
  await press(page, 'Control+1', 'parac', 'Enter')
  await inBasket.waitFor()
  counter.hardware = async () => ({ paper: 'no such paper' })
  await press(page, 'Control+6')
  await page.getByRole('tab', { name: 'Hardware' }).click()
  await failed()
  counter.hardware = async () => ({ printer: null, paper: '80mm', drawerPin: 2 })
  await press(page, 'Enter')
  await page.getByRole('heading', { name: 'Set up your printer and drawer' }).waitFor()
  await press(page, 'Control+1')
  await inBasket.waitFor()
})

test('who searches all sales sees the newest at once, and how many there are when these are counted', async () => {
  const { page, pc, goods } = counter
  for (let sale = 0; sale < 31; sale++) await sell(pc, [{ ...goods, quantity: 1 }])
  await press(page, 'Control+1')
  await page.getByRole('button', { name: 'Receipts' }).click()
  await press(page, 'p')
  await page.getByText('1–30', { exact: true }).waitFor()
  await page.getByText('30 of 32').waitFor()
})
