import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Counter, expectUsableInEveryWindow, holdDown, press, startCounter } from './counter.ts'

let userData: string
let counter: Counter

beforeAll(async () => {
  userData = await mkdtemp(path.join(tmpdir(), 'counter-'))
  counter = await startCounter(userData)
})
afterAll(async () => {
  await counter?.program.stop()
  await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

const heading = (name: string) => counter.page.getByRole('heading', { name }).waitFor()
const alert = (text: string) => counter.page.getByRole('alert').filter({ hasText: text }).waitFor()

test('a pharmacy’s first day, worked by keyboard alone', async () => {
  const { page } = counter

  await heading('Set up the first Owner')
  await expectUsableInEveryWindow(page)
  await press(page, 'Enter')
  await alert('Type your name.')
  await press(page, 'Ama Mensah', 'Tab', '12345678', 'Tab', '12', 'Enter')
  await alert('The two PINs don’t match.')
  await press(page, '123456', 'Enter')
  await alert('That PIN is too easy to guess. Choose another.')
  await press(page, '4071', 'Tab', '4071', 'Enter')

  await heading('Open the till')
  await expectUsableInEveryWindow(page)
  await press(page, 'Control+4')
  await heading('Products')
  await expectUsableInEveryWindow(page)

  const added = await page.evaluate(() =>
    corvessaWriter.call({
      kind: 'execute',
      command: { type: 'addStaffMember', name: 'Kofi Addo', roleIds: ['counterStaff'], oneTimePin: '5839' },
    }),
  )
  expect(added.ok).toBe(true)

  await page.getByRole('button', { name: 'Switch staff' }).focus()
  await holdDown(page, 'Enter', 20)
  await heading('Who’s at the counter?')
  await press(page, 'ko', 'Enter', '5838', 'Backspace', '9', 'Enter')
  await heading('Choose your own PIN')
  await expectUsableInEveryWindow(page)
  await press(page, '1212', 'Enter')
  await alert('That PIN is too easy to guess. Choose another.')
  await press(page, '6204', 'Enter')
  await heading('Type your new PIN again')
  await press(page, '6205', 'Enter')
  await alert('The two PINs didn’t match. Choose your PIN again.')
  await press(page, '6204', 'Enter')
  await heading('Type your new PIN again')
  await press(page, '6204', 'Enter')
  await heading('Open the till')
  await expect
    .poll(() => page.getByRole('navigation').getByRole('button').allTextContents())
    .toEqual(['Sale', 'Till', 'Credit', 'Stock'])
})

test('too many wrong PINs lock a person out, and the screen says for how long', async () => {
  const { page } = counter
  await page.getByRole('button', { name: 'Switch staff' }).focus()
  await press(page, 'Enter')
  await page.getByRole('button', { name: 'Kofi Addo' }).waitFor()
  await expectUsableInEveryWindow(page)
  await press(page, 'add', 'Enter')
  for (const left of ['4 tries', '3 tries', '2 tries', '1 try']) {
    await press(page, '9999', 'Enter')
    await alert(`Wrong PIN. ${left} left before a 5-minute lock.`)
  }
  await expectUsableInEveryWindow(page)
  await press(page, '9999', 'Enter')
  await page.getByText(/^Unlocks in (5:00|4:5\d)$/).waitFor()
  await expectUsableInEveryWindow(page)
  await press(page, 'Escape')
  await page.getByRole('button', { name: /^Kofi Addo.*Locked until \d\d:\d\d$/ }).waitFor()

  await press(page, 'am', 'Enter', '4071', 'Enter')
  await heading('Open the till')
})
