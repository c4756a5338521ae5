/** The owner runs the pharmacy: who works here, what they may do, and how it works. */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Counter, expectUsableInEveryWindow, press, scan, startCounter } from './counter.ts'
import { pageCore, setUpOwner } from './page-core.ts'

let userData: string
let counter: Counter

beforeAll(async () => {
  userData = await mkdtemp(path.join(tmpdir(), 'counter-'))
  counter = await startCounter(userData)
  await setUpOwner(counter.page)
})
afterAll(async () => {
  await counter?.program.stop()
  await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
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
  const { core } = pageCore(page)
  const rolesOf = async (name: string) => (await core.query({ type: 'staff' })).find(one => one.name === name)?.roleIds
  await press(page, 'Control+6')
  await page.getByRole('searchbox').waitFor()
  await pressButton('Add a staff member')
  await press(page, 'Enter')
  await says('Type their name.')
  await press(page, 'Esi Owusu', 'Enter')
  await says('Pick at least one Role.')
  await tick('Counter Staff')
  await box('One-time PIN').focus()
  await scan(page, '5012345678900')
  expect(await box('One-time PIN').inputValue()).toBe('')
  await press(page, '12a34', 'Enter')
  await says('That PIN is too easy to guess.')
  await expectUsableInEveryWindow(page)
  await press(page, '5839', 'Enter')
  await says('Esi Owusu was added. Tell them the one-time PIN')
  await heading('Esi Owusu')
  await expectUsableInEveryWindow(page)

  // What was ticked here comes to what another owner gave meanwhile.
  const { roleId } = await core.execute({ type: 'defineRole', name: 'Stock keeper', permissions: ['receiveStock'] })
  const { staffMemberId } = (await core.query({ type: 'staff' })).find(({ name }) => name === 'Esi Owusu')!
  await core.execute({ type: 'setStaffRoles', staffMemberId, roleIds: ['counterStaff', roleId] })
  await tick('Manager')
  await pressButton('Save Roles')
  await says('Saved.')
  expect(await rolesOf('Esi Owusu')).toEqual(['counterStaff', roleId, 'manager'])
  expect(await page.getByRole('checkbox', { name: 'Stock keeper' }).isChecked()).toBe(true)

  await box('One-time PIN').focus()
  await press(page, '739', 'Enter')
  await says('A PIN is 4 to 6 digits.')
  await press(page, '7395', 'Enter')
  await says('PIN reset. Tell Esi Owusu the one-time PIN.')

  await box('Registration number').focus()
  await press(page, 'PC 7', 'Tab', '3112', 'Enter')
  await says('That date doesn’t exist')
  await press(page, '31122020', 'Enter')
  await says('Esi Owusu’s Pharmacist Registration was saved.')
  await says(/Esi Owusu’s Pharmacist Registration expired on 31 Dec 2020/)

  await pressButton('Remove from this pharmacy')
  await press(page, 'Enter')
  await pressButton('Remove from this pharmacy')
  await press(page, 'Shift+Tab', 'Enter')
  await says('Pick someone to see their Roles and PIN.')
  expect(await rolesOf('Esi Owusu')).toBeUndefined()
})

test('a Role is added and changed, and a Permission that another owner took away stays away', async () => {
  const { page } = counter
  const { core } = pageCore(page)
  const role = async (name: string) => (await core.query({ type: 'roles' })).find(one => one.name === name)
  await pressButton('Roles')
  await says('Nobody here holds it yet')
  await pressButton('Add a Role')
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
})
