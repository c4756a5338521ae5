import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openTill } from '@corvessa/testing'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Counter, expectUsableInEveryWindow, press, startCounter } from './counter.ts'
import { dispenseMedicines } from './dispensed-medicines.ts'
import { pageCore, setUpOwner } from './page-core.ts'

let userData: string
let counter: Counter
let adwoa: string

beforeAll(async () => {
  userData = await mkdtemp(path.join(tmpdir(), 'counter-'))
  counter = await startCounter(userData)
  const pc = pageCore(counter.page)
  await setUpOwner(counter.page)
  await openTill(pc)
  ;({ adwoa } = await dispenseMedicines(pc))
  await counter.page.reload()
  await counter.page.getByRole('textbox', { name: 'Find a product' }).waitFor()
})
afterAll(async () => {
  await counter?.program.stop()
  await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

const heading = (name: string | RegExp) => counter.page.getByRole('heading', { name }).waitFor()
const rows = (list: string) => counter.page.getByRole('group', { name: list, exact: true }).getByRole('button')
const fact = (name: string) =>
  counter.page.locator('.facts > div').filter({ has: counter.page.getByText(name, { exact: true }) })

test('the register shows each record as it was made, whatever has changed since', async () => {
  const { page } = counter
  await pageCore(page).core.execute({ type: 'changePatient', patientId: adwoa, name: 'Adwoa Mansa' })
  await page.getByRole('button', { name: 'Dispensing' }).click()
  await page.getByText('Superintendent Pharmacist: Ama Mensah, PC-10342.').waitFor()
  await heading(/000017/)
  await expectUsableInEveryWindow(page)

  // By the name that she has now.
  await press(page, 'mansa')
  await page.getByText('12 of 12').waitFor()
  await page.getByRole('button', { name: 'No pharmacist', exact: true }).focus()
  await press(page, 'Enter')
  await page.getByText('1 of 1').waitFor()
  expect(await rows('Dispensing records').innerText()).toMatch(
    /^Adwoa Sarpong\s+No pharmacist\s+\S+-000001, .+ \d\d:\d\d, Amoxicillin 500mg$/,
  )
  await heading(/000001/)
  await page.getByText('2 strips').waitFor()
  expect(await fact('Pharmacist').innerText()).toContain('None on duty')
  expect(await fact('Superintendent Pharmacist').innerText()).toContain('None named then')
  expect(await fact('Authorised').innerText()).toContain('Nobody')

  await page.getByRole('button', { name: 'Clear filters' }).focus()
  await press(page, 'Enter')
  await page.getByText('17 of 17').waitFor()
  await press(page, 'ArrowDown', 'ArrowDown', 'ArrowDown')
  await heading(/000015/)
  await rows('Dispensing records')
    .filter({ hasText: /000015.*/ })
    .getByText('Sale Voided')
    .waitFor()
})

test('a Patient is added and changed by keyboard, and what another PC changed meanwhile stays', async () => {
  const { page } = counter
  const { core } = pageCore(page)
  const openForm = async (button: string) => {
    await page.getByRole('button', { name: button }).focus()
    await press(page, 'Enter')
  }
  await press(page, 'Control+3')
  await page.getByRole('tab', { name: 'Patients' }).click()
  await heading('Abena Addo')
  await openForm('Add a Patient')
  await press(page, 'Enter')
  await page.getByRole('alert').filter({ hasText: 'Type their name.' }).waitFor()
  await expectUsableInEveryWindow(page)
  await press(page, 'Yaa', 'Tab', '0201', 'Enter')
  await page.getByText('Yaa was added.').waitFor()
  await heading('Yaa')

  await press(page, 'adwoa 5550', 'ArrowDown')
  await heading('Adwoa Mansa')
  await page.getByText('10 of 12').waitFor()
  await expectUsableInEveryWindow(page)
  await core.execute({ type: 'changePatient', patientId: adwoa, phone: '024 555 0999' })
  await openForm('Change details')
  await press(page, 'End', ' B', 'Enter')
  await page.getByText('Adwoa Mansa B’s details were saved.').waitFor()
  await page.getByText('024 555 0999, 12 Dispensing records').waitFor()

  await openForm('Change details')
  await press(page, 'Tab', 'Control+a', 'Backspace', 'Enter')
  // Her phone was what she was found by.
  await page.getByText('Nothing matches').waitFor()
  await press(page, 'adwoa')
  await rows('Patients')
    .filter({ hasText: /Adwoa.*No phone/ })
    .waitFor()

  // A new patient is shown although the search doesn't find them, until the next search.
  await openForm('Add a Patient')
  await press(page, 'Kofi Baah', 'Enter')
  await page.getByText('Kofi Baah was added.').waitFor()
  await heading('Kofi Baah')
  await press(page, 'adwoa mansa')
  await heading('Adwoa Mansa B')
})

test('who may not read the register sees nothing of it among the Patients', async () => {
  const { page } = counter
  const { core } = pageCore(page)
  const person = { name: 'Esi Owusu', roleIds: ['counterStaff'], oneTimePin: '5839' }
  const { staffMemberId } = await core.execute({ type: 'addStaffMember', ...person })
  await core.execute({ type: 'signIn', staffMemberId, pin: '5839' })
  await core.execute({ type: 'changePin', newPin: '6283' })
  await page.reload()
  await page.getByRole('textbox', { name: 'Find a product' }).waitFor()
  expect(await page.getByRole('button', { name: 'Dispensing' }).count()).toBe(0)
  await press(page, 'Control+3')
  await page.getByRole('tab', { name: 'Patients' }).click()
  await heading('Abena Addo')
  expect(await page.getByRole('main').innerText()).not.toMatch(/dispensed|record/i)
  expect(await page.getByRole('combobox', { name: 'Order' }).innerText()).toBe('Name A to Z\nNewest added')
})
