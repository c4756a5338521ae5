/** The owner runs the pharmacy: who works here, what they may do, and how it works. */
import { exchange, openStaffedPcs, type StaffedPc } from '@corvessa/testing'
import { openBrowser } from '@corvessa/testing/counter-page'
import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { PcList } from '../src/shared/writer-requests.ts'
import { expectUsableInEveryWindow, press } from './counter.ts'
import { openToldPage } from './told-page.ts'

let browser: Browser
let counter: Awaited<ReturnType<typeof openToldPage>>
/** Another PC of the pharmacy, with the owner at it. */
let elsewhere: StaffedPc

beforeAll(async () => {
  browser = await openBrowser()
})
afterAll(() => browser?.close())

beforeEach(async () => {
  const [here, other] = await openStaffedPcs('ka', 'kb')
  elsewhere = other
  counter = await openToldPage(browser, { pc: here })
  await counter.page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
  counter.takes = 300
  return async () => {
    await counter.close()
    await elsewhere.close()
  }
})

const says = (text: string | RegExp) => counter.page.getByText(text).first().waitFor()
const heading = (name: string) => counter.page.getByRole('heading', { name, exact: true }).waitFor()
const button = (name: string | RegExp) => counter.page.getByRole('button', { name, exact: true })
const pressButton = async (name: string) => {
  await button(name).focus()
  await press(counter.page, 'Enter')
}
const box = (name: string | RegExp) => counter.page.getByRole('textbox', { name })
const tick = async (name: string | RegExp) => {
  await counter.page.getByRole('checkbox', { name }).focus()
  await press(counter.page, 'Space')
}

test('somebody is added by keyboard, given another Role and a PIN, and removed', async () => {
  const { page } = counter
  const { core } = counter.pc
  const rolesOf = async (name: string) => (await core.query({ type: 'staff' })).find(one => one.name === name)?.roleIds
  await press(page, 'Control+6')
  await page.getByRole('searchbox').waitFor()
  await pressButton('Add a staff member')
  await press(page, 'Enter')
  await says('Type their name.')
  await press(page, 'Adwoa Sarpong', 'Enter')
  await says('Pick at least one Role.')
  await tick('Counter Staff')
  await box('One-time PIN').focus()
  await press(page, '12a34', 'Enter')
  await says('That PIN is too easy to guess.')
  await expectUsableInEveryWindow(page)
  // The answer is lost, and the form is sent again.
  counter.loses = 'addStaffMember'
  await press(page, '5839', 'Enter')
  await says('That couldn’t be saved. Please try again.')
  await press(page, 'Enter')
  await says('Adwoa Sarpong was added. Tell them the one-time PIN')
  await heading('Adwoa Sarpong')
  await expectUsableInEveryWindow(page)

  // The role that is ticked here is added to those that another owner gave meanwhile.
  const { roleId } = await core.execute({ type: 'defineRole', name: 'Stock keeper', permissions: ['receiveStock'] })
  const { staffMemberId } = (await core.query({ type: 'staff' })).find(({ name }) => name === 'Adwoa Sarpong')!
  const giveBoth = () => core.execute({ type: 'setStaffRoles', staffMemberId, roleIds: ['counterStaff', roleId] })
  await giveBoth()
  await tick('Counter Staff')
  await pressButton('Save Roles')
  await says('Saved.')
  expect(await rolesOf('Adwoa Sarpong')).toEqual([roleId])
  await giveBoth()
  await tick('Manager')
  await pressButton('Save Roles')
  await says('Saved.')
  expect(await rolesOf('Adwoa Sarpong')).toEqual(['counterStaff', roleId, 'manager'])
  expect(await page.getByRole('checkbox', { name: 'Stock keeper' }).isChecked()).toBe(true)

  await box('One-time PIN').focus()
  await press(page, '739', 'Enter')
  await says('A PIN is 4 to 6 digits.')
  // A box that is ticked by mistake and put back changes nothing: it then shows what another owner has set.
  for (const _ of ['off', 'on']) await tick('Counter Staff')
  await core.execute({ type: 'setStaffRoles', staffMemberId, roleIds: [roleId, 'manager'] })
  await box('One-time PIN').focus()
  await press(page, 'Control+a', '7395', 'Enter')
  await says('PIN reset. Tell Adwoa Sarpong the one-time PIN.')
  await page.getByRole('checkbox', { name: 'Counter Staff', checked: false }).waitFor()

  await box('Registration number').focus()
  await press(page, 'PC 7', 'Tab', '3112', 'Enter')
  await says('Type the whole date')
  await press(page, '31122020', 'Enter')
  await says('Adwoa Sarpong’s Pharmacist Registration was saved.')
  await says(/Adwoa Sarpong’s Pharmacist Registration expired on 31 Dec 2020/)

  // Who searches for the next person gives no PIN or Role to the last one.
  await page.getByRole('searchbox').fill('kofi')
  await says('Pick someone to see their Roles and PIN.')
  await page.getByRole('searchbox').fill('')
  await heading('Adwoa Sarpong')

  await pressButton('Remove from this pharmacy')
  await press(page, 'Enter')
  await pressButton('Remove from this pharmacy')
  await press(page, 'Shift+Tab', 'Enter')
  await says('Pick someone to see their Roles and PIN.')
  expect(await rolesOf('Adwoa Sarpong')).toBeUndefined()
})

test('a Role is added and changed, and a Permission that another owner took away stays away', async () => {
  const { page } = counter
  const { core } = counter.pc
  const role = async (name: string) => (await core.query({ type: 'roles' })).find(one => one.name === name)
  await press(page, 'Control+6')
  await pressButton('Roles')
  await says(/Held here by Esi Owusu/)
  // The second click leaves the focus where the first one led it.
  await button('Add a Role').dblclick()
  await press(page, 'counter staff', 'Enter')
  await says('Tick at least one Permission.')
  await tick(/^Sell \(cash/)
  await tick(/^View costs/)
  await press(page, 'Enter')
  await says('There is already a Role with that name.')
  await press(page, 'Trainee', 'Enter')
  await says('The Trainee Role was added.')
  await heading('Trainee')
  await expectUsableInEveryWindow(page)

  const { roleId } = (await role('Trainee'))!
  await core.execute({ type: 'changeRole', roleId, permissions: ['sell'] })
  await box('Role name').focus()
  await press(page, 'End', 's', 'Enter')
  await heading('Trainees')
  expect((await role('Trainees'))?.permissions).toEqual(['sell'])
  expect(await page.getByRole('checkbox', { name: /^View costs/ }).isChecked()).toBe(false)
  await expect.poll(() => button('Save Role').isDisabled()).toBe(true)

  // The only permission that is shown isn't the only one any more.
  await core.execute({ type: 'changeRole', roleId, permissions: ['sell', 'receiveStock'] })
  await tick(/^Sell \(cash/)
  await press(page, 'Enter')
  await says('Saved.')
  expect((await role('Trainees'))?.permissions).toEqual(['receiveStock'])
  // And the other way round: the other permission that is shown was taken away meanwhile.
  await core.execute({ type: 'changeRole', roleId, permissions: ['sell', 'receiveStock'] })
  await tick(/^Sell on credit/)
  await press(page, 'Enter')
  await expect.poll(async () => (await role('Trainees'))?.permissions).toEqual(['sell', 'sellOnCredit', 'receiveStock'])
  await page.getByRole('checkbox', { name: /^Sell \(cash/, checked: true }).waitFor()
  await core.execute({ type: 'changeRole', roleId, permissions: ['sell'] })
  await tick(/^Sell \(cash/)
  await press(page, 'Enter')
  await says('Tick at least one Permission.')
  await page.getByRole('checkbox', { name: /^Receive a Delivery/, checked: false }).waitFor()
}, 120_000)

test('keys have somewhere to go once what had the focus has gone', async () => {
  const { page } = counter
  const focused = () => page.locator(':focus').textContent()
  await press(page, 'Control+6')
  await pressButton('Roles')
  await says(/Held here by Esi Owusu/)
  await expect.poll(focused).toContain('Roles')
  await page.getByRole('tab', { name: /^Finish setup/ }).click()
  await pressButton('Open Staff and Roles')
  await says(/Held here by Esi Owusu/)
  await expect.poll(focused).toBe('Staff & Roles')
  await press(page, 'Control+4')
  await page.getByRole('tab', { name: 'Counts' }).click()
  await button('Start a Stock Count').waitFor()
  await expect.poll(focused).toContain('Stock Counts')
})

test('who may do less by now sees it on the next screen, and who can’t be asked about goes on', async () => {
  const { page, unread, pc } = counter
  await press(page, 'Control+6')
  await button(/Esi Owusu/).click()
  unread.add('session')
  await box('One-time PIN').focus()
  await press(page, '7395', 'Enter')
  await says('PIN reset. Tell Esi Owusu the one-time PIN.')
  await press(page, 'Control+5')
  await says('PIN reset: Esi Owusu')
  unread.clear()

  await pc.signIn('manager')
  await page.reload()
  await says('Tap a tile, type or scan to start a Sale')
  await press(page, 'parac', 'Enter')
  await says('1 line')
  await press(page, 'Control+6')
  await button(/Esi Owusu/).waitFor()
  await exchange(pc, elsewhere)
  const { staffMemberId } = pc.people.manager
  await elsewhere.core.execute({ type: 'setStaffRoles', staffMemberId, roleIds: ['counterStaff'] })
  await exchange(pc, elsewhere)
  await press(page, 'Control+3')
  await page.getByText('Counter Staff', { exact: true }).waitFor()
  await press(page, 'Control+6')
  await page.getByRole('tab', { name: 'Patients' }).waitFor()
  await press(page, 'Control+1')
  await says('1 line')

  // Whoever was removed has nothing left to sell, and the next person begins their own sale.
  await elsewhere.core.execute({ type: 'removeStaffMember', staffMemberId })
  await exchange(pc, elsewhere)
  await press(page, 'Control+3')
  await heading('Who’s at the counter?')
  await press(page, 'ama', 'Enter', pc.people.owner.pin, 'Enter')
  await says('Tap a tile, type or scan to start a Sale')
})

test('what two owners changed apart is the same on both PCs, and both read which change was lost', async () => {
  const { page, pc } = counter
  const { people } = pc
  const { staffMemberId } = people.seller
  await exchange(pc, elsewhere)
  await elsewhere.core.execute({ type: 'setPharmacySettings', pharmacyName: 'Adom Pharmacy' })
  await elsewhere.core.execute({ type: 'changeRole', roleId: 'counterStaff', name: 'Cashier' })
  await elsewhere.core.execute({ type: 'setStaffRoles', staffMemberId, roleIds: ['counterStaff', 'manager'] })

  pc.clock.now += 60_000
  await press(page, 'Control+6')
  await button(/Esi Owusu/).click()
  await tick('Storekeeper')
  await pressButton('Save Roles')
  await says('Saved.')
  await pressButton('Roles')
  await button(/^Counter Staff/).click()
  await box('Role name').focus()
  await press(page, 'Control+a', 'Seller', 'Enter')
  await says('Saved.')
  await page.getByRole('tab', { name: 'Settings' }).click()
  await box('Pharmacy name').focus()
  await press(page, 'Osu Chemists', 'Enter')
  await page.getByText('Saved', { exact: true }).waitFor()
  // What is typed now isn't.
  await press(page, 's')
  await page.getByText('Saved', { exact: true }).waitFor({ state: 'detached' })
  // Nor when something beside it is saved.
  await page.getByRole('radio', { name: /^Always/ }).check()
  await page.getByText('Saved', { exact: true }).waitFor({ state: 'attached' })
  expect(await page.getByText('Saved', { exact: true }).isVisible()).toBe(false)
  await box('Pharmacy name').focus()
  await press(page, 'End', 'Backspace')
  await exchange(pc, elsewhere)

  const there = await openToldPage(browser, { pc: elsewhere, goods: ['Soap'] })
  for (const shown of [page, there.page]) {
    await press(shown, 'Control+5')
    await shown.getByText('Roles of Esi Owusu changed on two PCs: this change lost').waitFor()
    await shown.getByText('Role name of Seller changed on two PCs: this change lost').waitFor()
    await press(shown, 'Control+6')
    await shown.getByRole('tab', { name: 'Settings' }).click()
    await shown.getByText(/^Pharmacy name: “Osu Chemists” .* replaced “Adom Pharmacy”/).waitFor()
  }
  await there.close()
  // The note goes when an owner sets the name anew, since they have read it then.
  await box('Pharmacy name').focus()
  await press(page, 'Control+a', 'Adom Chemists', 'Enter')
  await page.getByText('Changed on two PCs at once').waitFor({ state: 'detached' })
})

const pc = { prefix: null, on: true, lastSeenAt: null }
const TWO_PCS: PcList = {
  registered: true,
  pcs: [
    { ...pc, deviceId: 'front', name: 'Front counter', thisPc: true },
    { ...pc, deviceId: 'back', name: 'Back office', thisPc: false, on: false },
  ],
  retired: [],
  checkedAt: Date.now(),
}

test('settings are saved one by one, only what was typed is sent, and the sale follows at once', async () => {
  const { page, unread, says: told } = counter
  const { core } = counter.pc
  told.pcs = TWO_PCS
  unread.add('pharmacySettings')
  await press(page, 'Control+6')
  await page.getByRole('tab', { name: 'Settings' }).click()
  await button('Try again').waitFor()
  expect(await page.getByRole('checkbox').count()).toBe(0)
  unread.clear()
  await pressButton('Try again')

  await page.getByRole('radio', { name: /In a drawer/ }).focus()
  await press(page, 'ArrowDown')
  await page.getByText('Saved', { exact: true }).waitFor()
  await core.execute({ type: 'setPharmacySettings', pharmacyName: 'Osu Chemists', coverTargetDays: 21 })
  await box('Phone').focus()
  await press(page, '030 1', 'Enter', 'Shift+Tab', 'Ring Road')
  await expect.poll(() => box('Pharmacy name').inputValue()).toBe('Osu Chemists')
  expect(await box('Address').inputValue()).toBe('Ring Road')
  await box('Cover Target').fill('91')
  await press(page, 'Enter')
  await says('Type a whole number from 1 to 90.')
  // Each change is typed before the one before it is answered.
  await press(page, 'Control+a', '21', 'Enter', 'Control+a', '28', 'Enter')
  await tick(/^Split Till Sessions/)
  await expectUsableInEveryWindow(page)
  await page.getByRole('radio', { name: /Back office/ }).focus()
  await press(page, 'Space')
  await expect
    .poll(() => core.query({ type: 'pharmacySettings' }))
    .toMatchObject({ pharmacyName: 'Osu Chemists', pharmacyPhone: '030 1', coverTargetDays: 28, mainPc: 'back' })
  expect((await core.query({ type: 'pharmacySettings' })).splitTillAtHandover).toBe(true)

  await page.getByRole('radio', { name: /Yes, VAT/ }).focus()
  await press(page, 'Space')
  expect(await button('Save Tax Registration').isDisabled()).toBe(true)
  await box('TIN').focus()
  await press(page, '-1')
  await says('Check the Tax Registration')
  await press(page, 'Control+a', 'p001 23', 'Enter')
  await says(/^VAT-registered from .*, TIN P00123$/)
  // Another owner puts its day right meanwhile.
  await core.execute({ type: 'setTaxRegistration', vatRegistered: true, tin: 'P00123', from: '2026-01-01' })
  await box('TIN').focus()
  await press(page, 'Control+a', 'P00124', 'Enter')
  await says('VAT-registered from 1 Jan 2026, TIN P00124')
  // Until today it was registered.
  await page.getByRole('radio', { name: /^No No tax/ }).focus()
  await press(page, 'Space')
  await pressButton('Save Tax Registration')
  await says(/^Not VAT-registered from (?!1 Jan 2026)/)

  await press(page, 'Control+1', 'para', 'Enter')
  await button(/100.00/).waitFor()
})

test('who leaves while settings are being saved has all of them saved, as their own', async () => {
  const { page, pc } = counter
  await press(page, 'Control+6')
  await page.getByRole('tab', { name: 'Settings' }).click()
  await says('Split Till Sessions at shift handovers')
  await tick(/^Split/)
  await tick(/^Require/)
  await pressButton('Switch staff')
  await press(page, 'esi', 'Enter', '6283', 'Enter')
  await says('Esi Owusu')
  await page.getByText('Split Till Sessions').waitFor({ state: 'detached' })
  expect(await pc.core.query({ type: 'pharmacySettings' })).toMatchObject({
    splitTillAtHandover: true,
    requirePharmacistForClassA: true,
  })
  const set = (await pc.core.query({ type: 'entries' })).filter(({ type }) => type === 'pharmacySettingsSet')
  const { staffMemberId } = pc.people.owner
  expect(set.slice(-2).map(({ payload }) => payload)).toMatchObject([{ by: staffMemberId }, { by: staffMemberId }])
})

test('what somebody typed last before they leave is kept while it is still theirs', async () => {
  const { page } = counter
  await press(page, 'Control+4')
  await page.getByRole('tab', { name: 'Deliveries' }).click()
  await box('Supplier invoice number').fill('INV-7')
  const from = counter.asked.length
  await pressButton('Switch staff')
  await heading('Who’s at the counter?')
  const asked = counter.asked.slice(from).filter(kind => kind === 'draft' || kind === 'execute')
  expect(asked).toEqual(['draft', 'execute'])
})

test('what is left to set up leads to where it is done, and the badge follows', async () => {
  const { page, unread } = counter
  counter.says.pcs = TWO_PCS
  unread.add('setupProgress')
  await press(page, 'Control+6')
  const tab = page.getByRole('tab', { name: /Finish setup/ })
  await tab.click()
  await says('Couldn’t read where setup stands just now.')
  unread.clear()
  await pressButton('Try again')
  await says('4 of 7 done')
  await expectUsableInEveryWindow(page)
  await pressButton('Open Receipt details')
  await box('Pharmacy name').and(page.locator(':focus')).waitFor()
  await press(page, 'Osu', 'Enter')
  await page.getByRole('tab', { name: /Finish setup.*2 setup steps left/ }).waitFor()
  await tab.click()
  await pressButton('Open Main PC')
  const none = page.getByRole('radio', { name: 'None' })
  await none.and(page.locator(':focus')).waitFor()
  // What stands above it comes later, and doesn't push it away.
  await button('Save Tax Registration').waitFor()
  await expect.poll(() => none.evaluate(one => one.getBoundingClientRect().bottom < innerHeight)).toBe(true)
  await press(page, 'ArrowDown')
  await page.getByRole('tab', { name: /Finish setup.*1 setup step left/ }).waitFor()

  await tab.click()
  await pressButton('Open Opening Count')
  await expect.poll(() => button('Opening Count').getAttribute('aria-pressed')).toBe('true')
  await press(page, 'Control+6')
  await pressButton('Open Stock with unknown expiry')
  await page.getByRole('tab', { name: /Expiring/, selected: true }).waitFor()
})
